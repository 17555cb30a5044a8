import { Children, isValidElement, useCallback, useContext, useSyncExternalStore, type ComponentProps, type ReactNode } from 'react'
import { tesselwickLinkOf, type AppLink as AppLinkValue } from '@tesselwick/shared/app-links.ts'
import { onDemand } from '../../kit/tools/on-demand.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/ui/tooltip.tsx'
import { AppLinkIcon } from './app-link-icon.tsx'
import { ChipBody, ChipButton } from './chip.tsx'
import { ExternalLink } from './external-link.tsx'
import { LinkDestination } from './link-destination.tsx'
import { LinkServicesContext } from './link-services.ts'
import { MailLink, mailtoAddress } from './mail-link.tsx'
import { useOpenGestures } from '../../kit/tools/open-gestures.ts'
import { SiteIcon } from './site-icon.tsx'

/** Loaded on demand, because it contains the list of all public domain suffixes. */
const useSiteNames = onDemand(() => import('./site-names.ts'))

type InlineLinkProps = ComponentProps<'a'> & { href: string }

/** A link that looks like its destination. Only the address decides how it looks, and the label stays as written. */
export function InlineLink({ children, className, href, ...props }: InlineLinkProps) {
  const address = mailtoAddress(href)
  if (address !== undefined)
    return (
      <MailLink address={address} className={className}>
        {children}
      </MailLink>
    )
  const link = tesselwickLinkOf(href)
  if (link)
    return (
      <AppLink className={className} link={link}>
        {children}
      </AppLink>
    )
  return (
    <WebLink {...props} className={className} href={href}>
      {children}
    </WebLink>
  )
}

function AppLink({ children, className, link }: { children?: ReactNode; className?: string; link: AppLinkValue }) {
  const { onAuxClick, onClick, onContextMenu } = useOpenGestures({ kind: 'screen', href: link.href })
  return (
    <ChipButton className={className} onActivate={onClick} onAuxClick={onAuxClick} onContextMenu={onContextMenu}>
      <ChipBody icon={<AppLinkIcon link={link} />}>{children}</ChipBody>
    </ChipButton>
  )
}

function WebLink({ children, href, ...props }: InlineLinkProps) {
  const title = usePageTitle(labelText(children) === href ? href : undefined)
  const siteNames = useSiteNames(title !== undefined)
  const isPage = /^https?:/i.test(href)
  return (
    <Tooltip disableHoverableContent>
      <TooltipTrigger asChild>
        <ExternalLink {...props} href={href}>
          {isPage ? (
            <ChipBody icon={<SiteIcon className="size-[1em]" href={href} />}>
              {(title && siteNames?.titleLabel(title, href)) ?? children}
            </ChipBody>
          ) : (
            children
          )}
        </ExternalLink>
      </TooltipTrigger>
      <TooltipContent>
        <LinkDestination url={href} />
      </TooltipContent>
    </Tooltip>
  )
}

const labelText = (label: ReactNode): string =>
  Children.toArray(label)
    .map((part) => (isValidElement<{ children?: ReactNode }>(part) ? labelText(part.props.children) : typeof part === 'string' ? part : ''))
    .join('')

function usePageTitle(url: string | undefined): string | undefined {
  const { pageTitles } = useContext(LinkServicesContext)
  const subscribe = useCallback(
    (changed: () => void) => (url === undefined ? undefined : pageTitles?.watch(url, changed)) ?? (() => {}),
    [pageTitles, url],
  )
  return useSyncExternalStore(subscribe, () => (url === undefined ? undefined : pageTitles?.titleOf(url)))
}
