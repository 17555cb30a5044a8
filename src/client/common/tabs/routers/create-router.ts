import type { QueryClient } from '@tanstack/react-query'
import { createRouter as createTanstackRouter, type RouterHistory } from '@tanstack/react-router'
import { DefaultErrorComponent, NotFoundRouteComponent } from '../../errors/route-error.tsx'
import { captureComponentError } from '../../base/capture.ts'
import { routeTree } from '../../../screens/route-tree.tsx'
import { createQueryClient } from '../../base/rpc/query-client.ts'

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
