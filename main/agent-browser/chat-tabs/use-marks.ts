import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { keepLatest } from '../../../src/shared/keep-latest.ts'
import { updateChatState } from './chat-state.ts'

/** How long to wait before trying again to write a mark. */
const USE_MARK_RETRY_MS = 10_000
/** How many tabs' marks are kept. A tab that drops out is simply checked again. */
const KEPT_MARKS = 1000

/**
 * `settled`: the tab is marked, or no agent opened it. `pending`: the person used it before it was known whether an agent opened it.
 * `writing`: as `pending`, while the chat's state is being updated. `retryAt`: a write failed and isn't tried again before that time.
 */
type Mark = 'settled' | 'pending' | 'writing' | { retryAt: number }

export type UseMarks = ReturnType<typeof createUseMarks>

/** Records which tabs the person used. The app never closes these, even after a restart. */
export function createUseMarks(report: (error: unknown) => void) {
  const marks = new Map<string, Mark>()
  const mark = (tabId: string, as: Mark) => keepLatest(marks, tabId, as, KEPT_MARKS)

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
        // The tab's entry may have been written meanwhile, with the mark in it.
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
    /** Whether the person had already used the tab when its entry is written. */
    isPendingUse: (tabId: string) => marks.get(tabId) === 'pending' || marks.get(tabId) === 'writing',
    /** Call once the entry holds the mark. */
    takePendingUse: (tabId: string) => mark(tabId, 'settled'),
    forget: (tabId: string) => void marks.delete(tabId),
  }
}
