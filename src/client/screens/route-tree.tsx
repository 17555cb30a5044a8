/*
 * Builds the client's route tree: a root, one layout route without a path, and under it a redirect
 * from `/` and a route for each name in `SCREENS`. The screen routes are derived, not written out:
 * the path comes from `SCREENS`, the content from `CONTENTS` and the place from `WINDOW_SCREENS`.
 * A screen without content of its own falls back to a placeholder for its place.
 */
import type { QueryClient } from '@tanstack/react-query'
import { createRootRouteWithContext, createRoute, HeadContent, Outlet, redirect } from '@tanstack/react-router'
import { INBOX_HREF } from '../../shared/screen-routes.ts'
import { SCREENS, type ScreenName } from '../../shared/screens/screens.ts'
import { Spinner } from '../kit/ui/spinner.tsx'
import { useIsActiveTab } from '../kit/hooks/active-tab.ts'
import { api } from '../common/base/bridge-api.ts'
import { useDrawnByWindow } from '../common/tabs/drawn-by-window.ts'
import { WINDOW_SCREENS } from '../common/screen-names/window-screens.tsx'
import { PLACES } from '../common/screen-names/place-icon.tsx'
import { CONTENTS } from './contents.tsx'
import type { Place } from '../common/screen-names/places.ts'

/** In an app window, the tab strip sets the window's title. Elsewhere, the content does. */
function RootComponent() {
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

/**
 * The first call only fixes the type of the context, and the second takes the options. Whoever
 * creates the router must supply the `queryClient`.
 */
const rootRoute = createRootRouteWithContext<{ queryClient: QueryClient }>()({
  component: RootComponent,
  pendingComponent: PendingComponent,
})

/** The screens of the app's windows. */
const appRoute = createRoute({
  getParentRoute: () => rootRoute,
  id: '_app',
  // The route has an `id` and no path, so it wraps the screens without adding to their addresses.
  component: function AppRoute() {
    // `Outlet` draws the matched child route. It is used both when the hook returns nothing and
    // when its result has no `Tab`.
    const { Tab = Outlet } = useDrawnByWindow() ?? {}
    return <Tab />
  },
})

const homeRoute = createRoute({
  getParentRoute: () => appRoute,
  path: '/',
  // A redirect is thrown, so the home route never renders. `replace` keeps `/` out of the history,
  // where going back to it would only redirect again.
  beforeLoad: () => {
    throw redirect({ href: INBOX_HREF, replace: true })
  },
})

const screenRoutes = (Object.keys(SCREENS) as ScreenName[]).map((name) => {
  const { place } = WINDOW_SCREENS[name]
  // With neither content nor a place, the screen draws nothing.
  const Screen = CONTENTS[name] ?? (() => place && <EmptyScreen place={place} />)
  // With `under`, the path also takes whatever follows it: `/a` becomes `/a/$`, which matches
  // `/a/b/c` too.
  const { path, under } = SCREENS[name] as { path: string; under?: boolean }
  return createRoute({ getParentRoute: () => appRoute, path: under ? `${path}/$` : path, component: Screen })
})

export const routeTree = rootRoute.addChildren([appRoute.addChildren([homeRoute, ...screenRoutes])])

const WORDS: Record<Place, string> = {
  chat: 'Your chats will be here.',
  files: 'Your files will be here.',
  browser: 'The pages you open will be here.',
  apps: 'The apps you connect will be here.',
}

/** The content of an empty place, which says what will be in it. */
function EmptyScreen({ place }: { place: Place }) {
  // The `!` relies on `PLACES` having an entry for every `Place`. Without one, reading `icon`
  // would throw.
  const Icon = PLACES.find(({ id }) => id === place)!.icon
  return (
    <div className="grid size-full place-items-center">
      <div className="grid justify-items-center gap-3 text-center text-muted-foreground">
        <div className="grid size-11 place-items-center rounded-xl bg-card inset-ring inset-ring-border shadow-md-soft">
          <Icon size={20} />
        </div>
        <p className="text-base">{WORDS[place]}</p>
      </div>
    </div>
  )
}
