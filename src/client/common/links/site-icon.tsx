/*
 * Draws the icon of the site that a link leads to, either bare before the link's words or as a
 * bordered image with an optional tooltip. Both image components reduce the address to a host
 * name, derive the icon's URL from the host and the theme, and pass that URL to the hook that
 * follows the loading. An image that fails marks its host as iconless. The components read that
 * mark with a hook before they draw, so that one then renders nothing and the other its fallback.
 */
import { useContext, type ReactNode } from 'react'
import { getSiteIconUrl } from '../../../shared/app-files.ts'
import { useImageArrival } from '../../kit/hooks/use-image-arrival.ts'
import { cn } from '../../kit/tools/cn.ts'
import { ThemeProviderContext } from '../base/theme-provider.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/ui/tooltip.tsx'
import { markIconlessThisSession, useIsIconlessThisSession, useSiteIconChanges } from './iconless-sites.ts'
import { LinkServicesContext } from './link-services.ts'
import { isNamelessHost } from './nameless-host.ts'

const hostOf = (text: string) => URL.parse(text)?.hostname || text
/**
 * The app stores site icons itself, so no site learns that it was mentioned. The fragment changes with the icon, so that it is loaded
 * again.
 */
function useFaviconUrl(host: string): string {
  const changes = useSiteIconChanges(host)
  // Without a theme from the context, the light icon is requested. The fragment isn't sent to the
  // server, so it changes the image's address but not what is asked for.
  return `${getSiteIconUrl(host, useContext(ThemeProviderContext)?.resolvedTheme ?? 'light')}${changes ? `#${changes}` : ''}`
}

/** The icon before a link. Renders nothing for a site without one. */
export function SiteIcon({ className, href }: { className?: string; href: string }) {
  const host = hostOf(href)
  const source = useFaviconUrl(host)
  const arrival = useImageArrival(source, 'icon')
  const { hideSiteIcons } = useContext(LinkServicesContext)
  // This stands after the other hooks because React needs the same hooks in the same order on each
  // render. For the same reason the hook comes before `||`: after a true `hideSiteIcons` it would
  // be skipped.
  if (useIsIconlessThisSession(host) || hideSiteIcons) return null
  return (
    <img
      alt=""
      className={cn('favicon inline-block select-none size-4 rounded-[3px] align-[-0.2em]', arrival.className, className)}
      onError={() => markIconlessThisSession(host)}
      onLoad={arrival.onLoad}
      ref={arrival.attach}
      src={source}
    />
  )
}

type FaviconProps = {
  className?: string
  /**
   * Takes the place of the letter tile for a host without an icon. Null counts as missing here and
   * gives the tile.
   */
  fallback?: ReactNode
  /**
   * `standIn` is only drawn if this is false.
   */
  hasTooltip?: boolean
  /** Shown in the same place until the icon has loaded. */
  standIn?: ReactNode
  url: string
}

export function Favicon({ className, fallback, hasTooltip = true, standIn, url }: FaviconProps) {
  const host = hostOf(url)
  const source = useFaviconUrl(host)
  const arrival = useImageArrival(source, 'icon')
  if (useIsIconlessThisSession(host)) return fallback ?? <FaviconFallback className={className} label={host} />
  const icon = (
    <img
      alt={`Favicon for ${host}`}
      className={cn('favicon size-4 select-none rounded-[3px] border border-border', arrival.className, className)}
      onError={() => markIconlessThisSession(host)}
      onLoad={arrival.onLoad}
      ref={arrival.attach}
      src={source}
    />
  )
  if (!hasTooltip)
    return (
      <>
        {arrival.isPending && standIn}
        {icon}
      </>
    )
  return (
    <Tooltip>
      <TooltipTrigger asChild>{icon}</TooltipTrigger>
      <TooltipContent>{host}</TooltipContent>
    </Tooltip>
  )
}

/** A muted tile for a site without an icon. It shows the first letter, or a globe for a host without a name. */
export function FaviconFallback({ className, label }: { className?: string; label: string }) {
  const host = hostOf(label).replace(/^www\./, '')
  return (
    <svg aria-label={`Favicon for ${host}`} className={cn('size-4 shrink-0 text-foreground', className)} role="img" viewBox="0 0 16 16">
      <rect fill="currentColor" fillOpacity={0.1} height={16} rx={3} width={16} />
      {isNamelessHost(host) ? (
        <g fill="none" stroke="currentColor" strokeOpacity={0.6} strokeWidth={1.1}>
          <circle cx={8} cy={8} r={4.75} />
          <ellipse cx={8} cy={8} rx={2} ry={4.75} />
          <path d="M3.25 8h9.5" />
        </g>
      ) : (
        <text
          className="font-semibold select-none"
          dominantBaseline="central"
          fill="currentColor"
          fillOpacity={0.6}
          fontSize={9.5}
          textAnchor="middle"
          x={8}
          y={8.5}
        >
          {String.fromCodePoint(host.trim().codePointAt(0) ?? 32).toUpperCase()}
        </text>
      )}
    </svg>
  )
}
