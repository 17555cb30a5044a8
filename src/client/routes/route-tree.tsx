/*
 * Builds the route tree: a root with the query client in its context, a layout route without a
 * path of its own, and below that the home redirect and one route for each key of SCREENS. A
 * matched screen is drawn inside the layout's Tab, and that inside the root's Outlet.
 */
import type { QueryClient } from '@tanstack/react-query'
import { createRootRouteWithContext, createRoute, HeadContent, Outlet, redirect } from '@tanstack/react-router'
import { INBOX_HREF } from '../../shared/screen-routes.ts'
import { SCREENS, type ScreenName } from '../../shared/screens/screens.ts'
import { Spinner } from '../components/ui/spinner.tsx'
import { useIsActiveTab } from '../hooks/active-tab.ts'
import { api } from '../lib/bridge-api.ts'
import { useDrawnByWindow } from './drawn-by-window.ts'
import { EmptyScreen } from './empty-screen.tsx'
import { WINDOW_SCREENS } from './screens/window-screens.tsx'

/** A window of tabs is named by its strip; any other takes its name from what it shows. */
function RootComponent() {
  // Each tab has a router of its own, so without this check several of them would write to the one
  // document head.
  const isActive = useIsActiveTab()
  return (
    <>
      {api?.windowType !== 'app' && isActive && <HeadContent />}
      <Outlet />
    </>
  )
}

const PendingComponent = () => (
  <div className="grid size-full place-items-center text-muted-foreground">
    <Spinner className="size-8" />
  </div>
)

const rootRoute = createRootRouteWithContext<{ queryClient: QueryClient }>()({
  component: RootComponent,
  pendingComponent: PendingComponent,
})

/** The screens of the app's windows. */
const appRoute = createRoute({
  getParentRoute: () => rootRoute,
  id: '_app',
  component: function AppRoute() {
    // Where no provider gives a value, Tab falls back to Outlet and the screen is drawn without
    // anything around it.
    const { Tab = Outlet } = useDrawnByWindow() ?? {}
    return <Tab />
  },
})

const homeRoute = createRoute({
  getParentRoute: () => appRoute,
  path: '/',
  // Throwing here redirects before anything of this route is drawn. `replace` keeps `/` out of the
  // history, where going back to it would only redirect again.
  beforeLoad: () => {
    throw redirect({ href: INBOX_HREF, replace: true })
  },
})

const screenRoutes = (Object.keys(SCREENS) as ScreenName[]).map((name) => {
  // A screen without a component of its own shows the empty screen of its place; with no place
  // either, it draws nothing.
  const { place, Screen = () => place && <EmptyScreen place={place} /> } = WINDOW_SCREENS[name]
  // With `under`, a path such as `/files` becomes `/files/$`, whose last part takes the rest of
  // the address, slashes included.
  const { path, under } = SCREENS[name] as { path: string; under?: boolean }
  return createRoute({ getParentRoute: () => appRoute, path: under ? `${path}/$` : path, component: Screen })
})

export const routeTree = rootRoute.addChildren([appRoute.addChildren([homeRoute, ...screenRoutes])])
