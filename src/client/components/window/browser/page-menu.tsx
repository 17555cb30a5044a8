import { AppWindow, Globe, Link, SquarePlus } from 'lucide-react'
import type { ReactNode } from 'react'
import { useDestinationsFor } from '../../../hooks/open-files/use-gestures-for.ts'
import { ContextMenu, ContextMenuContent, ContextMenuItem, ContextMenuSeparator, ContextMenuTrigger } from '../../ui/context-menu.tsx'

const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

type PageContextMenuProps = {
  /** The row of the page. */
  children: ReactNode
  /** What the list lets be done to its own entry, as menu items. */
  entryItems?: ReactNode
  /** The list's own way of opening a page. */
  onOpen: (url: string) => void
  url: string
}

/** The menu of a right click on a page that a list keeps. The person's other browser is offered where the page is open. */
export function PageContextMenu({ children, entryItems, onOpen, url }: PageContextMenuProps) {
  return (
    <ContextMenu>
      <ContextMenuTrigger asChild>{children}</ContextMenuTrigger>
      <ContextMenuContent className="min-w-48">
        <ContextMenuItem onSelect={() => onOpen(url)}>
          <Globe {...MARK} />
          Open
        </ContextMenuItem>
        <Elsewhere url={url} />
        {entryItems && (
          <>
            <ContextMenuSeparator />
            {entryItems}
          </>
        )}
      </ContextMenuContent>
    </ContextMenu>
  )
}

function Elsewhere({ url }: { url: string }) {
  const destinations = useDestinationsFor()({ kind: 'page', url })
  const runOf = (wanted: string) => destinations.find(({ id }) => id === wanted)?.run
  const [newTab, newWindow, copy] = ['openNewTab', 'openNewWindow', 'copy'].map(runOf)
  return (
    <>
      {newTab && (
        <ContextMenuItem onSelect={newTab}>
          <SquarePlus {...MARK} />
          Open in new tab
        </ContextMenuItem>
      )}
      {newWindow && (
        <ContextMenuItem onSelect={newWindow}>
          <AppWindow {...MARK} />
          Open in new window
        </ContextMenuItem>
      )}
      {copy && (
        <ContextMenuItem onSelect={copy}>
          <Link {...MARK} />
          Copy link
        </ContextMenuItem>
      )}
    </>
  )
}
