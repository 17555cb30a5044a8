import { FileText } from 'lucide-react'
import type { ReactNode } from 'react'
import type { SourceDocumentPart, SourceUrlPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { cn } from '../../../lib/cn.ts'
import { SourceLink } from '../../source-link.tsx'

/** `drop`: a class by which the fact gives way where room is short. */
export type FooterFact = { key: string; node: ReactNode; drop?: string }

const Dot = () => (
  <span aria-hidden className="px-1">
    ·
  </span>
)

/** Facts with dots between them. Each dot belongs to the fact beside it and goes with it. */
export const FactLine = ({ facts }: { facts: readonly FooterFact[] }) => (
  <span className="flex min-w-0 items-center text-xs text-muted-foreground tabular-nums">
    {facts.map(({ drop, key, node }, index) => (
      <span className={cn('flex min-w-0 items-center', drop)} key={key}>
        {index > 1 && <Dot />}
        {node}
        {index === 0 && facts.length > 1 && <Dot />}
      </span>
    ))}
  </span>
)

/** Something that a reply cites. */
export function SourceItem({ part }: { part: SourceDocumentPart | SourceUrlPart }) {
  if (part.type === 'source-url') return <SourceLink title={part.title} url={part.url} />
  const told = [part.filename, part.mediaType].filter(Boolean).join(' • ')
  return (
    <span className="flex min-w-0 items-start gap-2">
      <FileText absoluteStrokeWidth aria-hidden className="mt-0.5 shrink-0 text-muted-foreground" size={14} strokeWidth={1.5} />
      <span className="min-w-0">
        <span className="block truncate font-medium">{part.title}</span>
        {told && <span className="block truncate text-xs text-muted-foreground">{told}</span>}
      </span>
    </span>
  )
}
