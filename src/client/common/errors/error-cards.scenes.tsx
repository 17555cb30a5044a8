/*
 * Provides three scenes that fail on purpose: a screen inside a router, content inside
 * `Contained`, and a shell that takes the whole window with it. The first two share one component,
 * which throws while a flag of this module is set. Clearing the flag through `window.mend` doesn't
 * render anything by itself, so a retry must follow.
 */
import {
  createMemoryHistory,
  createRootRoute,
  createRoute,
  createRouter,
  Link,
  Outlet,
  RouterProvider,
  type AnyRouter,
} from '@tanstack/react-router'
import { LucideProvider } from 'lucide-react'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { ErrorBoundary } from '../../kit/ui/error-boundary.tsx'
import { AppErrorFallback } from './app-error.tsx'
import { Contained } from './contained.tsx'
import { DefaultErrorComponent, NotFoundRouteComponent } from './route-error.tsx'

/**
 * An object rather than state, so that code outside React can change it and the next render reads
 * the new value.
 */
const broken = { isBroken: true }
Object.assign(window, { mend: () => (broken.isBroken = false) })

function Broken() {
  // Throws a list to cover several errors at once: one with a cause, and one that isn't an `Error`
  // at all.
  if (broken.isBroken) throw [new Error('The list is gone', { cause: 'the disk' }), 'and a text']
  return <p>The list</p>
}

/**
 * The navigation is outside the outlet, so it can still be used when a screen fails.
 */
const root = createRootRoute({
  component: () => (
    <div className="grid h-screen grid-cols-[200px_1fr] bg-background text-foreground">
      <nav>
        <Link to="/activity">Broken</Link> <Link to="/nowhere">Nowhere</Link>
      </nav>
      <main className="overflow-auto">
        <Outlet />
      </main>
    </div>
  ),
})
/**
 * “/nowhere” is linked above but deliberately absent here, which brings up the not-found
 * component.
 */
const routeTree = root.addChildren([
  createRoute({ getParentRoute: () => root, path: '/', component: () => <p>Home</p> }),
  createRoute({ getParentRoute: () => root, path: '/start', component: () => <p>The start</p> }),
  createRoute({ getParentRoute: () => root, path: '/activity', component: Broken }),
])
/**
 * The history lives in memory and starts at “/start”, which differs from “/” so that going back
 * can be told apart from going home.
 */
const router: AnyRouter = createRouter({
  routeTree,
  history: createMemoryHistory({ initialEntries: ['/start'] }),
  defaultErrorComponent: DefaultErrorComponent,
  defaultNotFoundComponent: NotFoundRouteComponent,
})

export const Screens = () => (
  <LucideProvider {...ICON_CONTEXT_VALUE}>
    <RouterProvider router={router} />
  </LucideProvider>
)

/**
 * The paragraph is outside `Contained` and must survive the failure.
 */
export const SmallRoom = () => (
  <>
    <p>The window</p>
    <Contained>
      <Broken />
    </Contained>
  </>
)

/**
 * Ignores the flag, so `mend` has no effect on it.
 */
function FailingShell(): never {
  throw new Error('The shell is gone')
}

export const WholeWindow = () => (
  <ErrorBoundary fallback={(error) => <AppErrorFallback error={error} />}>
    <FailingShell />
  </ErrorBoundary>
)
