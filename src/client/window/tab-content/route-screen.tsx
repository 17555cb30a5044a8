import { Outlet, useRouter, useRouterState } from '@tanstack/react-router'
import { useAtomValue } from 'jotai'
import { matchScreen, tasksOfHref } from '../../../shared/screen-routes.ts'
import { ENDS_ABOVE_BARS } from '../../common/tabs/bare.tsx'
import { cn } from '../../kit/tools/cn.ts'
import { useTabId } from '../../kit/hooks/active-tab.ts'
import { getRouterHistory } from '../../common/tabs/routers/create-tab-router.ts'
import type { AppRouter } from '../../common/tabs/routers/create-router.ts'
import { screenLocation, screenPresentation } from '../../common/screen-names/window-screens.tsx'
import type { TabSteps } from '../../kit/ui/nav-controls.tsx'
import { useAppsBySlug } from '../../features/apps/apps-by-slug.ts'
import { useWindow } from '../../common/tabs/context.ts'
import { TabLocationRow } from '../location-row/tab-location-row.tsx'
import { RowSlotsProvider, useRowSlots } from '../../common/tabs/row-slots.ts'
import { surfaceLocation, tabSurfaceAtom } from '../../common/tabs/tab-surface.ts'
import type { GuestHistory } from '../../common/tabs/tab-steps.ts'
import { useTaskTitles } from '../../features/chat/tasks/task-titles.ts'

const WITH_ROW: ReadonlySet<string> = new Set(['activity', 'app', 'apps', 'browser', 'computer', 'extensions'])

/** A screen with a route of its own. Screens of Files, the web and tasks are below a row that shows their address. */
export function RouteScreen({ href }: { href: string }) {
  const { refs, slots } = useRowSlots()
  const surface = useAtomValue(tabSurfaceAtom)[useTabId() ?? '']
  const steps = useStripSteps(surface?.pageHistory)
  const { history } = useRouter()
  const { openPage } = useWindow()
  const names = { appsBySlug: useAppsBySlug(), taskTitles: useTaskTitles() }
  const { kind } = matchScreen(href)
  const screen = (
    // Files end above the bars by themselves, because their columns go down to the edge.
    <div className={cn('min-h-0 flex-1', kind !== 'computer' && ENDS_ABOVE_BARS)}>
      <Outlet />
    </div>
  )
  if (!WITH_ROW.has(kind) && !tasksOfHref(href)) return <div className="flex h-full min-h-0 flex-col">{screen}</div>
  return (
    <div className="flex h-full min-h-0 flex-col overflow-clip bg-background">
      <TabLocationRow
        {...screenPresentation(href, names)}
        href={href}
        location={surfaceLocation(screenLocation(href, names), surface ?? {})}
        slots={refs}
        steps={steps}
        onSite={(url) => slots.site?.open(url, openPage)}
        onVisit={(address) => history.push(address)}
      />
      <RowSlotsProvider value={slots}>{screen}</RowSlotsProvider>
    </div>
  )
}

/** Back and forward for the caller's strip tab. Steps through the history of a page in it first. */
export function useStripSteps(page?: GuestHistory): TabSteps {
  const router = useRouter() as unknown as AppRouter
  // Re-render with each step.
  useRouterState({ select: ({ location }) => location.state.__TSR_index })
  const { entries, index } = getRouterHistory(router)
  return {
    canGoBack: page?.canGoBack || index > 0,
    canGoForward: page?.canGoForward || index < entries.length - 1,
    go(to) {
      if (to === 'back' ? page?.canGoBack : page?.canGoForward) page?.go(to)
      else if (to === 'back') router.history.back()
      else router.history.forward()
    },
  }
}
