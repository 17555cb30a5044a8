/*
 * Connects the router to the debug screens. The router's location becomes the debug address, which
 * the picker and the pages read from a context, and its path decides which screen is drawn. The
 * frame also hands down three of its own elements, into which a page can draw its header parts or
 * a state shown alone.
 */
import { useRouter, useRouterState } from '@tanstack/react-router'
import { useMemo, useState } from 'react'
import { Button } from '../../kit/ui/button.tsx'
import { DebugAddressContext, debugHref, readDebugSearch, type DebugAddress } from './debug-address.ts'
import { DebugSlotsContext } from './debug-header.tsx'
import { DebugIndex } from './debug-index.tsx'
import { debugAddressAt } from '../../common/screen-names/page-labels.ts'
import { DEBUG_SCREENS } from './page-screens.tsx'
import { DebugPagePicker } from './picker.tsx'

const INDEX = '/debug'

/** The frame around the debug pages. */
export function DebugRoute() {
  const { history } = useRouter()
  const { pathname, searchStr, state } = useRouterState({ select: ({ location }) => location })
  const step = state.__TSR_key
  // Without the memo, each render of the frame would give the context a new object, which counts
  // as a change for all its readers.
  const address = useMemo(
    (): DebugAddress => ({
      pathname,
      search: readDebugSearch(searchStr),
      ...(step !== undefined && { step }),
      // Adds a history entry instead of replacing the current one, so Back returns to the previous
      // place.
      go: (to, search) => history.push(debugHref(to, search)),
    }),
    [history, pathname, searchStr, step],
  )
  // Kept in state, not in refs: the elements exist only after the first drawing, and setting them
  // renders again, so that the slots find their place.
  const [trail, setTrail] = useState<HTMLElement | null>(null)
  const [end, setEnd] = useState<HTMLElement | null>(null)
  const [alone, setAlone] = useState<HTMLElement | null>(null)
  const slots = useMemo(() => ({ alone, end, trail }), [alone, end, trail])
  const page = debugAddressAt(pathname)
  // A path that belongs to no debug page draws the index.
  const Screen = page ? DEBUG_SCREENS[page] : DebugIndex

  return (
    <DebugAddressContext value={address}>
      <DebugSlotsContext value={slots}>
        <div className="relative flex h-full flex-col overflow-clip bg-background">
          <header className="flex h-10 shrink-0 items-center gap-1 border-b border-border px-4">
            {page && (
              <>
                <Button onClick={() => address.go(INDEX)} size="xs" type="button" variant="ghost">
                  Debug pages
                </Button>
                <span aria-hidden className="text-muted-foreground">
                  /
                </span>
              </>
            )}
            <DebugPagePicker />
            <div className="flex min-w-0 flex-1 items-center gap-2" ref={setTrail} />
            <div className="flex shrink-0 items-center gap-2" ref={setEnd} />
          </header>
          <div className="min-h-0 flex-1">
            <Screen key={pathname} />
          </div>
          <div
            className="absolute inset-0 isolate z-10 grid place-items-center overflow-auto bg-background p-8 empty:hidden"
            ref={setAlone}
          />
        </div>
      </DebugSlotsContext>
    </DebugAddressContext>
  )
}
