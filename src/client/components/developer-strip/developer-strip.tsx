/*
 * Draws a one-row toolbar of cells and, while it is mounted, publishes the row's height as a CSS
 * variable on the document root. The cells get no data from the strip; what it takes in is the way
 * to the debug pages, and without that the last cell is a plain fact instead of a button. The
 * instance cell asks over RPC for the facts of the running app and becomes a popover once they
 * yield a label.
 */
import { useQuery } from '@tanstack/react-query'
import { Bug } from 'lucide-react'
import { useLayoutEffect } from 'react'
import { rpcClient } from '../../rpc/client.ts'
import { Popover, PopoverTrigger } from '../ui/popover.tsx'
import { CELL_CLASS, Fact, Pairs, StripButton, StripHeading, StripPopover } from './cells.tsx'
import { ChatNotesToggle } from './chat-notes-toggle.tsx'
import { DeveloperErrors } from './developer-errors.tsx'
import { instanceLabel } from './instance-label.ts'
import { ThemeToggle } from './theme-toggle.tsx'

/** What a developer of the app wants at hand in every window. */
export function DeveloperStrip({ onOpenDebugPages }: { onOpenDebugPages?: () => void }) {
  useRoomForStrip()
  return (
    <div
      aria-label="Developer strip"
      className="flex h-6 shrink-0 items-center bg-developer-soft px-1 text-2xs text-developer select-none"
      role="toolbar"
    >
      <Instance />
      <ChatNotesToggle className={CELL_CLASS} />
      <div className="flex-1" />
      <DeveloperErrors />
      <ThemeToggle />
      {onOpenDebugPages ? (
        <StripButton onClick={onOpenDebugPages}>
          <Bug size={13} />
          Debug pages
        </StripButton>
      ) : (
        <Fact label="window" value="setup" />
      )}
    </div>
  )
}

/** Has what lies in the window's lower corner stand above the strip. */
function useRoomForStrip() {
  useLayoutEffect(() => {
    const { style } = document.documentElement
    // Equals the row's `h-6`, so the two have to change together. The layout effect sets it before
    // the browser paints the strip.
    style.setProperty('--developer-strip', '1.5rem')
    return () => void style.removeProperty('--developer-strip')
  }, [])
}

/** Which of several running instances this is. */
function Instance() {
  const { data: facts } = useQuery(rpcClient.debug.instance.queryOptions({ staleTime: Infinity }))
  // Undefined until the facts arrive, and an empty string when nothing sets the instance apart, as
  // with `debugPort` 9222 and no other fact. Both fall to the plain cell.
  const label = facts && instanceLabel(facts)
  if (!label) return <Fact label="Tesselwick" value={facts?.version ?? ''} />
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Fact label="instance" value={label} />
      </PopoverTrigger>
      <StripPopover align="start" className="w-88">
        <StripHeading title="This instance" />
        <div className="p-3">
          <Pairs pairs={facts} />
        </div>
      </StripPopover>
    </Popover>
  )
}
