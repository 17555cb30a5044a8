import { type ReactNode, useMemo, useState } from 'react'
import type { AppTab } from '../../../../shared/kept-tabs.ts'
import { ActiveTabProvider } from '../../../hooks/active-tab.ts'
import type { AppRouter } from '../../../router/create-router.ts'

type TabScreensProps = {
  tabs: readonly AppTab[]
  selectedId: string | null
  routers: ReadonlyMap<string, AppRouter>
  /** What a tab draws with its router. */
  children: (router: AppRouter) => ReactNode
}

/**
 * The screens of the strip tabs, on top of each other. Those that are not up stay as they were left, with what was typed and scrolled
 * in them, and cost no drawing; those that a launch brought back are drawn when they first come up.
 */
export function TabScreens({ children, routers, selectedId, tabs }: TabScreensProps) {
  const waiting = useRestoredTabsWaiting(tabs, selectedId)
  return (
    <div className="relative size-full">
      {tabs.map(({ id }) => {
        const router = routers.get(id)
        return (
          router &&
          !waiting.has(id) && (
            <TabScreen id={id} isUp={id === selectedId} key={id}>
              {children(router)}
            </TabScreen>
          )
        )
      })}
    </div>
  )
}

function TabScreen({ children, id, isUp }: { children: ReactNode; id: string; isUp: boolean }) {
  const drawn = useMemo(() => ({ id, isActive: isUp }), [id, isUp])
  return (
    <div
      className={isUp ? 'absolute inset-0 overflow-auto' : 'invisible absolute inset-0 overflow-auto [content-visibility:hidden]'}
      data-app-tab-active={isUp || undefined}
      data-tab-screen={id}
      inert={!isUp}
    >
      <ActiveTabProvider value={drawn}>{children}</ActiveTabProvider>
    </div>
  )
}

/** The tabs of the last launch that have not come up yet: they are not drawn before. The set only shrinks. */
function useRestoredTabsWaiting(tabs: readonly { id: string }[], selectedId: string | null): ReadonlySet<string> {
  const [waiting, setWaiting] = useState<ReadonlySet<string>>(() => new Set(tabs.map(({ id }) => id).filter((id) => id !== selectedId)))
  if (selectedId === null || !waiting.has(selectedId)) return waiting
  const left = new Set(waiting)
  left.delete(selectedId)
  // Before this tab is drawn: React begins again with the new set.
  setWaiting(left)
  return left
}
