import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { nextUlid } from '@tesselwick/workspace/lib/ids/mint.ts'
import { StoreId, type TabId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { heldFeed } from '@tesselwick/shared/held-feed.ts'
import type { WindowTabAnswer, WindowTabRequest } from '../../../src/shared/browser/chat-tabs.ts'
import { publisher } from '../../base/publisher.ts'
import { getChatState } from './chat-state.ts'
import type { ChatPageTab, ChatTabs, ShowRequest } from './contracts.ts'

/** Long enough for a busy window to open a tab and answer. Without a window, every ask takes this long. */
const WINDOW_TAB_TIMEOUT_MS = 5000

export type WindowRequestsServices = {
  /** The window that has the chat open, or else the one in front. */
  windowForChat?: ((chatId: string | undefined) => string | undefined) | undefined
  /** The tabs beside a chat that the person left out of it. */
  leftOutOf?: ((chatId: string) => readonly string[]) | undefined
  /** The timeout of asks that don't set their own. */
  timeoutMs?: number | undefined
}

const LEFT_OUT = 'The user left this tab out of the chat. You can use it once they add it to a message again.'

/** Asks that no window has picked up yet. A window that starts to listen late still gets them. */
const waiting = new Set<WindowTabRequest>()

export function createWindowRequests({ leftOutOf, windowForChat, timeoutMs: waitMs = WINDOW_TAB_TIMEOUT_MS }: WindowRequestsServices) {
  async function withheldTabs(group: string): Promise<ReadonlySet<string>> {
    const chatId = resolveChat(group)
    const leftOut = new Set(chatId && leftOutOf?.(chatId))
    if (!chatId || !leftOut.size) return leftOut
    const { openedTabs } = await getChatState(chatId)
    return leftOut.difference(new Set(openedTabs.map(({ id }) => id)))
  }

  /** Every ask of an agent comes through here, so this is where tabs are withheld from it. */
  async function askWindow(ask: ShowRequest): Promise<WindowTabAnswer | undefined> {
    const { action, group } = ask
    if (group === undefined) return sendAsk(ask)
    if ('tabId' in action && (await withheldTabs(group)).has(action.tabId)) return { requestId: nextUlid(), error: LEFT_OUT }
    const answer = await sendAsk(ask)
    if (!answer?.tabs) return answer
    const withheld = await withheldTabs(group)
    return { ...answer, tabs: answer.tabs.filter(({ id }) => !withheld.has(id)) }
  }

  async function sendAsk({ action, askedBy, group, timeoutMs = waitMs }: ShowRequest): Promise<WindowTabAnswer | undefined> {
    const window = windowForChat?.(group)
    const ask: WindowTabRequest = {
      ...action,
      id: askedBy,
      requestId: nextUlid(),
      ...(group !== undefined && { chatId: group }),
      ...(window !== undefined && { window }),
    }
    const answered = Promise.withResolvers<WindowTabAnswer | undefined>()
    // Subscribe before asking: a window may answer at once.
    const stop = publisher.subscribe('window.tabDone', (answer) => {
      if (answer.requestId === ask.requestId) answered.resolve(answer)
    })
    const timer = setTimeout(() => answered.resolve(undefined), timeoutMs)
    waiting.add(ask)
    publisher.publish('window.tab', ask)
    try {
      return await answered.promise
    } finally {
      waiting.delete(ask)
      clearTimeout(timer)
      stop()
    }
  }

  const requestWindowTab: ChatTabs['requestWindowTab'] = async ({ show, url, ...ask }): Promise<TabId | undefined> => {
    const target = { kind: 'page' as const, ...(url !== undefined && { url }) }
    const answer = await askWindow({ ...ask, action: { action: 'open', show, target } })
    return StoreId.TabSchema.safeParse(answer?.tabId).data
  }

  async function chatPageTabs(chatId: string): Promise<ChatPageTab[] | undefined> {
    const answer = await askWindow({ action: { action: 'list' }, askedBy: chatId, group: resolveChat(chatId) ?? chatId })
    return answer?.tabs?.flatMap((tab) => {
      const targetId = tab.kind === 'page' ? StoreId.TabSchema.safeParse(tab.id).data : undefined
      return targetId ? [{ ...tab, targetId }] : []
    })
  }

  return { askWindow, requestWindowTab, chatPageTabs, withheldTabs }
}

/** The asks for one window. An ask that names no window goes to the first that reads it, since two would each open a tab. */
export function windowTabAsksFor(windowId: string | undefined, signal?: AbortSignal): AsyncIterableIterator<WindowTabRequest, void, void> {
  return heldFeed({
    ...(signal && { signal }),
    listen: (wake) => publisher.subscribe('window.tab', wake),
    take() {
      const ask = waiting.values().find(({ window }) => window === undefined || window === windowId)
      if (ask) waiting.delete(ask)
      return ask
    },
  })
}
