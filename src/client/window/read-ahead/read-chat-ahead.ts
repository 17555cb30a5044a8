import { QueryObserver } from '@tanstack/react-query'
import { getDefaultStore } from 'jotai'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { api } from '../../common/base/bridge-api.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { sharedQueryClient } from '../../common/base/rpc/query-client.ts'
import { transcriptFeedOptions } from '../../features/chat/transcript/feed-query-hooks.tsx'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'

/** After this time, either the chat's screen reads the feed itself or the person has gone elsewhere. A feed ends with its last reader. */
const FEED_HELD_MS = 5000

/** Resolves once the chat that the window opens with has loaded, if there is one. Never rejects, because the screen loads it again. */
export const chatAhead: Promise<void> = readChatThatIsUp().catch(() => {})

async function readChatThatIsUp(): Promise<void> {
  if (api?.windowType !== 'app') return
  const { selectedId, tabs } = getDefaultStore().get(appTabsAtom)
  const tab = tabs.find(({ id }) => id === selectedId)
  const screen = tab && matchScreen(tab.pathname)
  if (screen?.kind === 'chat') await readChat(screen.chat)
}

async function readChat(id: ChatId): Promise<void> {
  const session = rpcClient.workspace.chats.session.queryOptions({ input: { id }, retry: false })
  const { sessionUp } = api ?? {}
  if (sessionUp?.chatId === id) sharedQueryClient.setQueryData(session.queryKey, { sessionId: sessionUp.sessionId })
  const { sessionId } = await sharedQueryClient.ensureQueryData(session)
  if (!sessionId) return
  await new Promise<void>((resolve) => {
    const feed = new QueryObserver(sharedQueryClient, transcriptFeedOptions({ id, sessionId }))
    const stop = feed.subscribe(({ isPending }) => isPending || resolve())
    setTimeout(stop, FEED_HELD_MS)
  })
}
