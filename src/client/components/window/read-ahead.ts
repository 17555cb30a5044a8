import { QueryObserver } from '@tanstack/react-query'
import { getDefaultStore } from 'jotai'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { rpcClient } from '../../rpc/client.ts'
import { sharedQueryClient } from '../../rpc/query-client.ts'
import { transcriptFeedOptions } from '../transcript/feed-query-hooks.tsx'
import { appTabsAtom } from './app-tabs/app-tabs-atom.ts'
import { ensureTabRouter } from './tab-routers/use-tab-routers.ts'

/** By then the chat's screen reads the feed itself, or the person has gone elsewhere. A feed ends with its last reader. */
const FEED_HELD_MS = 5000

/**
 * Settles when the chat that the window opens on can be drawn in one go. Left to the screens, each would ask only once the one around
 * it stands, and the window would be laid out three times. It never fails: the screens ask again, and say what went wrong.
 */
export async function readAhead(): Promise<void> {
  const { selectedId, tabs } = getDefaultStore().get(appTabsAtom)
  const tab = tabs.find(({ id }) => id === selectedId)
  const screen = tab && matchScreen(tab.pathname)
  if (!tab || screen?.kind !== 'chat') return
  await Promise.allSettled([readChat(screen.chat), Promise.try(() => ensureTabRouter(tab).load())])
}

async function readChat(id: ChatId): Promise<void> {
  const { sessionId } = await sharedQueryClient.fetchQuery(rpcClient.workspace.chats.session.queryOptions({ input: { id }, retry: false }))
  if (!sessionId) return
  await new Promise<void>((resolve) => {
    const feed = new QueryObserver(sharedQueryClient, transcriptFeedOptions({ id, sessionId }))
    const stop = feed.subscribe(({ isPending }) => isPending || resolve())
    setTimeout(stop, FEED_HELD_MS)
  })
}
