import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { lostUnasked } from '../../base/at-stake.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { PAGE_IS_LEFT_TO_PERSON, personsPages } from '../../guests/persons-pages.ts'
import type { Acts } from './acts.ts'
import { getChatState, updateChatState } from './chat-state.ts'
import type { ChatPageTab, ChatTabs, ClosedTab, OpenedTab } from './contracts.ts'
import type { UseMarks } from './use-marks.ts'

/** The most tabs that a chat's agents may leave open out of the person's sight. */
export const CHAT_HIDDEN_TAB_CAP = 20

const holdsEntries = async (targetId: string) => (await lostUnasked({ kind: 'page', id: targetId })).length > 0

/** Whether the person sees a tab's page, how long it has been hidden, and when it unloads. */
export type TabLifetime = { drawn: boolean; hiddenForMs?: number | undefined; unloadsInMs: number | null }

type ClosingServices = Pick<ChatTabs, 'askWindow' | 'chatPageTabs' | 'isWorkedInNow'> & {
  acts: Acts
  marks: UseMarks
  /** Called when the tab is gone and nothing shows its page any more. */
  closePage: (targetId: string) => void
  /** Undefined for a tab whose page is unloaded. */
  lifetimeOf: (targetId: string) => TabLifetime | undefined
  /** What the tab's page shows now, if it has one. */
  pageOf: (targetId: string) => Promise<{ title?: string | undefined; url?: string | undefined }>
}

/**
 * Closes tabs that agents opened and left. A tab is removed from the chat's state, and its agent told, only once the window has closed it.
 * If no window answers, the tab stays and is checked again next time.
 */
export function createClosing({ acts, askWindow, closePage, chatPageTabs, isWorkedInNow, lifetimeOf, marks, pageOf }: ClosingServices) {
  const inTurnOf = (chatId: ChatId, work: () => Promise<void>) => inTurn(`agents’ tabs of ${chatId}`, work)
  const openedHere = new Set<string>()

  function forget(targetId: string): void {
    acts.forgetTab(targetId)
    marks.forget(targetId)
    openedHere.delete(targetId)
  }

  async function closeInWindow(chatId: ChatId, tabId: string): Promise<boolean> {
    const answer = await askWindow({ action: { action: 'close', tabId }, askedBy: chatId, group: chatId })
    if (!answer || answer.error !== undefined) return false
    closePage(tabId)
    forget(tabId)
    return true
  }

  const strikeOff = (chatId: ChatId, targetIds: ReadonlySet<string>) =>
    updateChatState(chatId, ({ openedTabs }) => {
      const left = openedTabs.filter(({ id }) => !targetIds.has(id))
      return left.length === openedTabs.length ? undefined : { openedTabs: left }
    })

  /**
   * Closes the tabs one by one until a window fails to, and returns those that closed. Tabs that the person used, that were left to them, or that
   * hold what they entered, stay unless the chat goes to the trash: the person was asked about that.
   */
  async function closeEach(chatId: ChatId, tabs: readonly OpenedTab[], { trashed = false } = {}): Promise<Set<string>> {
    const closed = new Set<string>()
    for (const { id } of tabs) {
      if (!trashed && ((await personsPages.isBusy(id)) || (await holdsEntries(id)))) continue
      // Meanwhile the person may have started to use the tab, or its agent may have closed it.
      const now = (await getChatState(chatId)).openedTabs.find((tab) => tab.id === id)
      if (!now || (now.usedByPerson && !trashed)) continue
      if (!(await closeInWindow(chatId, id))) break
      closed.add(id)
    }
    return closed
  }

  /** Pass `opened` as it was before the window listed its tabs, so that tabs opened since don't count as gone. */
  async function closeOpened(
    chatId: ChatId,
    tabs: readonly OpenedTab[],
    { listed, opened, reason }: { listed: readonly ChatPageTab[]; opened: readonly OpenedTab[]; reason: ClosedTab['reason'] },
  ): Promise<void> {
    const there = new Map(listed.map((tab) => [tab.id, tab]))
    const gone = opened.filter(({ id }) => !there.has(id)).map(({ id }) => id)
    const notes = await Promise.all(tabs.map((tab) => closedTab(chatId, tab, { listed: there.get(tab.id), reason })))
    const closed = await closeEach(chatId, tabs)
    gone.forEach(forget)
    if (!closed.size && !gone.length) return
    await updateChatState(chatId, ({ closedTabs, openedTabs }) => {
      const isOwed = ({ id }: ClosedTab) =>
        closed.has(id) && openedTabs.some((tab) => tab.id === id) && !closedTabs.some((tab) => tab.id === id)
      return {
        closedTabs: [...closedTabs, ...notes.filter(isOwed)],
        openedTabs: openedTabs.filter(({ id }) => !closed.has(id) && !gone.includes(id)),
      }
    })
  }

  /** A note on where the tab was, for the session that last worked in it, or else the one that opened it. */
  async function closedTab(
    chatId: ChatId,
    { id, openedIn }: OpenedTab,
    { listed, reason }: { listed: ChatPageTab | undefined; reason: ClosedTab['reason'] },
  ): Promise<ClosedTab> {
    const page = await pageOf(id)
    const title = page.title || listed?.title
    const session = acts.actsIn(id).find((act) => act.chatId === chatId)?.sessionId ?? openedIn
    return {
      id,
      reason,
      ...(session !== sessionOfChat(chatId) && { session }),
      ...(title && { title }),
      url: page.url ?? listed?.url ?? '',
    }
  }

  return {
    async noteOpenedTab(chatId: ChatId, targetId: string, openedIn: OpenedTab['openedIn']): Promise<void> {
      openedHere.add(targetId)
      let isUsed = false
      await updateChatState(chatId, ({ openedTabs }) => {
        isUsed = marks.isPendingUse(targetId) || openedTabs.some(({ id, usedByPerson }) => id === targetId && usedByPerson)
        const opened: OpenedTab = { id: targetId, openedIn, ...(isUsed && { usedByPerson: true }) }
        return { openedTabs: [...openedTabs.filter(({ id }) => id !== targetId), opened] }
      })
      if (isUsed) marks.takePendingUse(targetId)
    },
    forgetOpenedTabs: strikeOff,
    async whyNotClose(chatId: ChatId, targetId: string): Promise<string | undefined> {
      if (!(await getChatState(chatId)).openedTabs.some(({ id }) => id === targetId))
        return 'The user opened this tab, so only they can close it. Leave it open.'
      if (await personsPages.isBusy(targetId)) return PAGE_IS_LEFT_TO_PERSON
      return (await holdsEntries(targetId)) ? 'The user has entered something in this tab that would be lost. Leave it open.' : undefined
    },
    async closeTab(chatId: ChatId, targetId: string): Promise<boolean> {
      if (!(await closeInWindow(chatId, targetId))) return false
      await strikeOff(chatId, new Set([targetId]))
      return true
    },
    async takeClosedTabs(chatId: ChatId, sessionId: OfSession['sessionId']): Promise<ClosedTab[]> {
      const isFor = ({ session }: ClosedTab) => (session ?? sessionOfChat(chatId)) === sessionId
      if (!(await getChatState(chatId)).closedTabs.some(isFor)) return []
      let taken: ClosedTab[] = []
      await updateChatState(chatId, ({ closedTabs }) => {
        taken = closedTabs.filter(isFor)
        return taken.length ? { closedTabs: closedTabs.filter((tab) => !isFor(tab)) } : undefined
      })
      return taken
    },

    closeTabsOverCap: (chatId: ChatId) =>
      inTurnOf(chatId, async () => {
        const { openedTabs: opened } = await getChatState(chatId)
        if (opened.length <= CHAT_HIDDEN_TAB_CAP) return
        const listed = await chatPageTabs(chatId)
        if (!listed) return
        // Unloaded pages close first. Tabs that the person used are never closed to make room.
        const hiddenForMs = (id: string) => lifetimeOf(id)?.hiddenForMs ?? Infinity
        const longestHidden = opened
          .filter(({ id, usedByPerson }) => !usedByPerson && listed.some((tab) => tab.id === id))
          .map((tab) => ({ hiddenForMs: hiddenForMs(tab.id), tab }))
          .toSorted((one, other) => (one.hiddenForMs === other.hiddenForMs ? 0 : other.hiddenForMs - one.hiddenForMs))
          .map(({ tab }) => tab)
        const over = longestHidden.slice(0, Math.max(0, longestHidden.length - CHAT_HIDDEN_TAB_CAP))
        await closeOpened(chatId, over, { listed, opened, reason: 'tabCap' })
      }),

    /** These are mostly popups and blank tabs. A tab in which an agent did something stays, since its next turn may go on there. */
    closeTabsOfTurn: ({ chatId, sessionId }: OfSession) =>
      inTurnOf(chatId, async () => {
        const { openedTabs: opened } = await getChatState(chatId)
        // What was done in a tab before the app restarted isn't known.
        const isLeft = ({ id, openedIn, usedByPerson }: OpenedTab) =>
          openedIn === sessionId && !usedByPerson && openedHere.has(id) && !acts.actsIn(id).length && !lifetimeOf(id)?.drawn
        if (!opened.some(isLeft)) return
        const listed = await chatPageTabs(chatId)
        if (!listed) return
        const left = opened.filter((tab) => isLeft(tab) && !isWorkedInNow(tab.id) && listed.some(({ id }) => id === tab.id))
        await closeOpened(chatId, left, { listed, opened, reason: 'turnEnd' })
      }),

    /** No session is told, since none of the chat's sessions goes on. */
    closeChatTabs: (chatId: ChatId, { trashed }: { trashed: boolean }) =>
      inTurnOf(chatId, async () => {
        const closed = await closeEach(chatId, (await getChatState(chatId)).openedTabs, { trashed })
        if (closed.size) await strikeOff(chatId, closed)
      }),
    forgetTab: forget,
  }
}
