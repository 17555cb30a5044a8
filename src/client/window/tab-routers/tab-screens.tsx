import { type ReactNode, useMemo, useState } from 'react'
import type { AppTab } from '../../../shared/kept-tabs.ts'
import { ActiveTabProvider } from '../../kit/hooks/active-tab.ts'
import type { AppRouter } from '../../common/tabs/routers/create-router.ts'
import { cn } from '../../kit/tools/cn.ts'

type TabScreensProps = {
  tabs: readonly AppTab[]
  selectedId: string | null
  routers: ReadonlyMap<string, AppRouter>
  /** Renders a tab's content with its router. */
  children: (router: AppRouter) => ReactNode
}

/**
 * The screens of all strip tabs, on top of each other. Hidden ones keep their text and scroll position, and cost no rendering. Tabs
 * restored at launch are rendered when they are first selected.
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

/**
 * Hidden text can't be clicked, focused or read out. Do it with nothing that is inherited (`invisible`, `inert`), or each element gets its
 * style anew when the tab is selected.
 */
const HIDDEN = '[clip-path:inset(100%)] [content-visibility:hidden]'

function TabScreen({ children, id, isUp }: { children: ReactNode; id: string; isUp: boolean }) {
  const drawn = useMemo(() => ({ id, isActive: isUp }), [id, isUp])
  return (
    <div className={cn('absolute inset-0 overflow-auto', !isUp && HIDDEN)} data-app-tab-active={isUp || undefined} data-tab-screen={id}>
      <ActiveTabProvider value={drawn}>{children}</ActiveTabProvider>
    </div>
  )
}

/** Restored tabs that haven't been selected yet, and so aren't rendered. The set only shrinks. */
function useRestoredTabsWaiting(tabs: readonly { id: string }[], selectedId: string | null): ReadonlySet<string> {
  const [waiting, setWaiting] = useState<ReadonlySet<string>>(() => new Set(tabs.map(({ id }) => id).filter((id) => id !== selectedId)))
  if (selectedId === null || !waiting.has(selectedId)) return waiting
  const left = new Set(waiting)
  left.delete(selectedId)
  // Set during the render, so that React starts again with the new set before it draws this tab.
  setWaiting(left)
  return left
}
