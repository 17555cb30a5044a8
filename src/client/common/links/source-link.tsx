import { cn } from '../../kit/tools/cn.ts'
import { ExternalLink } from './external-link.tsx'
import { Favicon } from './site-icon.tsx'

/** Shortens a web address for display. */
export function parseUrlParts(url: string): { hostname: string; pathLabel?: string } {
  const parsed = URL.parse(url)
  if (!parsed?.hostname) return { hostname: url }
  const path = (parsed.pathname + parsed.search).replace(/\/+$/, '')
  return { hostname: parsed.hostname.replace(/^www\./, ''), ...(path && { pathLabel: path }) }
}

/** Some models use the number with which their text cites a source as its title: "3", "[3]", "[^3]". */
const isFootnoteTitle = (title: string) => /^(?:\[\^?\d{1,3}\]|\d{1,3})$/.test(title)

/** The name of a source: its title if that is meaningful, or else its address. */
export function sourceLabel({ title = '', url }: { title?: string; url: string }) {
  const name = title.trim()
  const { hostname, pathLabel = '' } = parseUrlParts(url)
  const marker = isFootnoteTitle(name) ? name : undefined
  const isMeaningful = name.length >= 3 && !marker && name !== url
  return {
    marker,
    primary: isMeaningful ? name : hostname + pathLabel,
    secondary: isMeaningful && name !== hostname ? hostname : undefined,
  }
}

type SourceLinkProps = { className?: string; title?: string; url: string }

/** A source of a reply, as a line. */
export function SourceLink({ className, title, url }: SourceLinkProps) {
  const { marker, primary, secondary } = sourceLabel({ title, url })
  return (
    <span className={cn('flex min-w-0 items-center gap-2', className)}>
      {marker && <span className="shrink-0 font-mono text-xs text-muted-foreground tabular-nums">{marker}</span>}
      <Favicon className="shrink-0" hasTooltip={false} url={url} />
      <ExternalLink className="flex min-w-0 items-baseline gap-1.5 hover:underline" href={url}>
        <span className="truncate">{primary}</span>
        {secondary && <span className="shrink-0 text-xs text-muted-foreground">({secondary})</span>}
      </ExternalLink>
    </span>
  )
}
