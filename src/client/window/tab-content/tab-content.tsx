import { Outlet, useRouter, useRouterState } from '@tanstack/react-router'
import { useQuery } from '@tanstack/react-query'
import { useEffect, useMemo } from 'react'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { atom, useAtom, useAtomValue } from 'jotai'
import { chatHref, INBOX_HREF, matchScreen } from '../../../shared/screen-routes.ts'
import { siteGroupOf } from '../../../shared/tab-groups.ts'
import { ChatView } from './chat-view.tsx'
import { useGroupTab } from '../../common/tabs/group-tab.ts'
import { RouteScreen, useStripSteps } from './route-screen.tsx'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { putAwaySitesAtom } from '../../common/tabs/app-tabs/sites.ts'
import { selectedTabIn } from '../../common/tabs/model/group-model.ts'
import { useWindowTabActions } from '../../common/tabs/window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../common/tabs/window-tabs/window-tabs-atom.ts'
import { GroupItem } from './group-item.tsx'

/** The content of a tab, chosen by its address. The window's frame is shared by all tabs. */
export function TabContent() {
  const href = useRouterState({ select: ({ location }) => location.href })
  // In a group, the row above the tab is drawn by the group's view.
  if (useGroupTab()) return <Outlet />
  const screen = matchScreen(href)
  switch (screen.kind) {
    case 'chat':
      return <ChatView chat={screen.chat} />
    case 'chatLink':
      return <ChatView />
    // Keep the same component, so that the box stays when its text gets a draft's address.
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

/** Replaces an address that names a chat by one of its sessions with the chat's own address. */
function ChatOfSession({ sessionId }: { sessionId: SessionId }) {
  const { history } = useRouter()
  const { data } = useQuery(rpcClient.workspace.chats.ofSession.queryOptions({ input: { sessionId }, staleTime: Infinity }))
  useEffect(() => {
    if (data) history.replace(data.id ? chatHref(data.id) : INBOX_HREF)
  }, [data, history])
  return <ChatView />
}

/** A page in a strip tab of its own. If the tab was closed and reopened, its pages are restored. */
function SiteView({ group }: { group: string }) {
  const before = useStripSteps()
  // Subscribe only to this group, because all sites of a window are mounted at once.
  const up = useAtomValue(useMemo(() => atom((get) => selectedTabIn(get(windowTabsAtom), group)), [group]))
  const { restoreGroup } = useWindowTabActions()
  const [putAway, setPutAway] = useAtom(putAwaySitesAtom)
  const waiting = up ? undefined : putAway[group]
  useEffect(() => {
    if (!waiting) return
    restoreGroup(group, waiting)
    setPutAway(({ [group]: _restored, ...others }) => others)
  }, [group, restoreGroup, setPutAway, waiting])
  if (up) {
    return (
      <div className="flex h-full flex-col">
        <GroupItem before={before} up={up} />
      </div>
    )
  }
  if (waiting) return null
  return <p className="grid h-full place-items-center text-sm text-muted-foreground">This page is closed.</p>
}
