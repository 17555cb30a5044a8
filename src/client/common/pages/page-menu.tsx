import { AppWindow, Globe, Link, SquarePlus } from 'lucide-react'
import type { ReactNode } from 'react'
import { useDestinationsFor } from '../files/open/use-gestures-for.ts'
import { ContextMenu, ContextMenuContent, ContextMenuItem, ContextMenuSeparator, ContextMenuTrigger } from '../../kit/ui/context-menu.tsx'

const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

type PageContextMenuProps = {
  /** The row that stands for the page. */
  children: ReactNode
  /** Menu items for the list's own entry. */
  entryItems?: ReactNode
  /** How the list opens a page. */
  onOpen: (url: string) => void
  url: string
}

/** The context menu of a page in a list. It also offers to open the page in the person's other browser. */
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
