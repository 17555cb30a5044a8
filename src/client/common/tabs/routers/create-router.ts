import type { QueryClient } from '@tanstack/react-query'
import { createRootRoute, createRouter as createTanstackRouter, type AnyRoute, type RouterHistory } from '@tanstack/react-router'
import { DefaultErrorComponent, NotFoundRouteComponent } from '../../errors/route-error.tsx'
import { captureComponentError } from '../../base/capture.ts'
import { createQueryClient } from '../../base/rpc/query-client.ts'

let routeTree: AnyRoute = createRootRoute()

/** Names the screens to which routers lead. They lie above the tabs, which they use themselves. */
export function provideRoutes(routes: AnyRoute): void {
  routeTree = routes
}

/** Creates all routers of the app. Without a history, the router uses the page's address. */
export function createRouter({ history, queryClient = createQueryClient() }: { history?: RouterHistory; queryClient?: QueryClient } = {}) {
  const router = createTanstackRouter({
    context: { queryClient },
    defaultErrorComponent: DefaultErrorComponent,
    defaultNotFoundComponent: NotFoundRouteComponent,
    defaultOnCatch: captureComponentError,
    defaultPreload: false,
    history,
    routeTree,
  })
  return { queryClient, router }
}
export type AppRouter = ReturnType<typeof createRouter>['router']
