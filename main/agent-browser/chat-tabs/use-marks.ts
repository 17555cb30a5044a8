import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { updateChatState } from './chat-state.ts'

/** The time after a mark that could not be written. */
const USE_MARK_RETRY_MS = 10_000
/** Tabs whose marks are held. One that drops out is looked at once more. */
const KEPT_MARKS = 1000

/**
 * `settled`: the tab is marked, or no agent's. `pending`: the person used it before it was known that an agent opened it, if one did.
 * `writing`: the same, while the chat's state is asked. Otherwise the time before which a failed write is not tried again.
 */
type Mark = 'settled' | 'pending' | 'writing' | { retryAt: number }

export type UseMarks = ReturnType<typeof createUseMarks>

/** Which tabs the person used. Such a tab is never closed by the app, also after a restart. */
export function createUseMarks(report: (error: unknown) => void) {
  const marks = new Map<string, Mark>()
  const mark = (tabId: string, as: Mark) => {
    marks.delete(tabId)
    marks.set(tabId, as)
    for (const oldest of marks.keys()) {
      if (marks.size <= KEPT_MARKS) break
      marks.delete(oldest)
    }
  }

  function notePersonUsedTab(tabId: string, groupOf: (tabId: string) => string | undefined): void {
    const held = marks.get(tabId)
    if (held !== undefined && (typeof held === 'string' || Date.now() < held.retryAt)) return
    const group = groupOf(tabId)
    const chatId = group === undefined ? undefined : resolveChat(group)
    if (group === undefined) return mark(tabId, 'pending')
    if (!chatId) return mark(tabId, 'settled')
    mark(tabId, 'writing')
    let isOpened = false
    void updateChatState(chatId, ({ openedTabs }) => {
      const opened = openedTabs.find(({ id }) => id === tabId)
      isOpened = opened !== undefined
      if (!opened || opened.usedByPerson) return undefined
      return { openedTabs: openedTabs.map((tab) => (tab === opened ? { ...tab, usedByPerson: true } : tab)) }
    }).then(
      () => {
        // Its entry may have come meanwhile, and have taken the mark along.
        if (marks.get(tabId) === 'writing') mark(tabId, isOpened ? 'settled' : 'pending')
      },
      (error: unknown) => {
        mark(tabId, { retryAt: Date.now() + USE_MARK_RETRY_MS })
        report(error)
      },
    )
    return undefined
  }

  return {
    notePersonUsedTab,
    /** Whether the person used the tab already, as its entry is written. */
    isPendingUse: (tabId: string) => marks.get(tabId) === 'pending' || marks.get(tabId) === 'writing',
    /** The entry holds the mark now. */
    takePendingUse: (tabId: string) => mark(tabId, 'settled'),
    forget: (tabId: string) => void marks.delete(tabId),
  }
}
