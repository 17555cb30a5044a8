import type { QueryClient } from '@tanstack/react-query'
import { createRootRouteWithContext, createRoute, HeadContent, Outlet, redirect } from '@tanstack/react-router'
import { INBOX_HREF, SCREEN_ROUTES } from '../../shared/screen-routes.ts'
import { Spinner } from '../components/ui/spinner.tsx'
import { api } from '../lib/bridge-api.ts'
import { useIsActiveTab } from '../hooks/active-tab.ts'
import { ChatView } from '../components/window/tab-content/chat-view.tsx'
import { TabContent } from '../components/window/tab-content/tab-content.tsx'
import { EmptyScreen } from './empty-screen.tsx'

/** A window of tabs is named by its strip; any other takes its name from what it shows. */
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

const rootRoute = createRootRouteWithContext<{ queryClient: QueryClient }>()({
  component: RootComponent,
  pendingComponent: PendingComponent,
})

/** The screens of the app's windows. */
const appRoute = createRoute({ getParentRoute: () => rootRoute, id: '_app', component: TabContent })

const screen = (path: string, component: () => React.ReactNode) => createRoute({ getParentRoute: () => appRoute, path, component })
const { app, apps, browser, chat, computer, inbox, newTab, site } = SCREEN_ROUTES

const homeRoute = createRoute({
  getParentRoute: () => appRoute,
  path: '/',
  beforeLoad: () => {
    throw redirect({ href: INBOX_HREF, replace: true })
  },
})

/** Each capability puts its screen in the place of the empty one. */
export const routeTree = rootRoute.addChildren([
  appRoute.addChildren([
    homeRoute,
    // The tab's own content draws chats, as it does pages.
    screen(inbox, () => null),
    screen(chat, () => null),
    screen(newTab, () => <ChatView />),
    screen(computer, () => <EmptyScreen place="files" />),
    screen(browser, () => <EmptyScreen place="browser" />),
    screen(site, () => null),
    screen(apps, () => <EmptyScreen place="apps" />),
    screen(app, () => <EmptyScreen place="apps" />),
  ]),
])
