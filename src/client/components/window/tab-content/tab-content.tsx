import { Outlet, useRouterState } from '@tanstack/react-router'
import { matchScreen } from '../../../../shared/screen-routes.ts'
import { siteGroupOf } from '../../../../shared/tab-groups.ts'
import { ChatOfSession } from './chat-of-session.tsx'
import { ChatView } from './chat-view.tsx'
import { useGroupTab } from './group-tab.ts'
import { RouteScreen } from './route-screen.tsx'
import { SiteView } from './site-view.tsx'

/** What a tab draws, by its address. The window's frame is drawn once for all of them. */
export function TabContent() {
  const href = useRouterState({ select: ({ location }) => location.href })
  // The group's view has the row over such a tab.
  if (useGroupTab()) return <Outlet />
  const screen = matchScreen(href)
  switch (screen.kind) {
    case 'chat':
      return <ChatView chat={screen.chat} />
    case 'chatLink':
      return <ChatView />
    // Its box stays the same one when what is written there gets a draft's address.
    case 'newTab':
      return <ChatView isNewTab />
    case 'inbox':
      return <ChatView draft={screen.draft} />
    case 'chatOfSession':
      return <ChatOfSession sessionId={screen.session} />
    case 'site':
      return <SiteView group={siteGroupOf(screen.id)} />
    default:
      return <RouteScreen href={href} />
  }
}
