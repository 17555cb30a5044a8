import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { listChildTasks } from '../../agent/tasks/child-tasks.ts'
import { captureFor } from '../../base/capture-exception.ts'
import type { BrowserTarget, BrowserViewManager } from '../../base/browser-view-manager.ts'
import type { NewWindow } from '../../guests/new-windows.ts'
import { createActivity, type Activity } from './activity.ts'
import { createActs } from './acts.ts'
import { getChatState } from './chat-state.ts'
import { createClosing, type TabLifetime } from './closing.ts'
import type { ChatTabs, TabHolder } from './contracts.ts'
import { createUseMarks } from './use-marks.ts'
import { createWindowRequests, type WindowRequestsServices } from './window-requests.ts'

type ChatTabsServices = WindowRequestsServices & {
  activity?: Activity
  /** The open workspace's browser pages. */
  browser: () => Pick<BrowserViewManager, 'closeTarget' | 'getTargetUrl' | 'listTargets' | 'personInputAt'>
  /** Null or undefined for a tab whose page is unloaded. */
  tabLifetime?: (targetId: string) => TabLifetime | null | undefined
}

const report = captureFor('chat-tabs')

/**
 * Keeps track of the page tabs of chats, which a chat's own session and all its tasks drive. The window owns the tabs, the browser manager
 * their pages. There is one per process.
 */
export function createChatTabs({ activity = createActivity(), browser, tabLifetime, ...asking }: ChatTabsServices): ChatTabs {
  const acts = createActs({ personInputAt: (targetId) => browser().personInputAt(targetId) })
  const marks = createUseMarks(report)
  const window = createWindowRequests(asking)

  /** The session that is working in the tab: its turn is running, and this is the tab it last acted in. */
  const workerIn = (targetId: string) =>
    acts
      .actsIn(targetId)
      .find(({ chatId, sessionId }) => chatAgents().isWorking(chatId, sessionId) && acts.tabsActedInBy(sessionId)[0] === targetId)
  const isWorkedInNow = (targetId: string) => workerIn(targetId) !== undefined

  async function tabHolders(chatId: ChatId): Promise<Map<string, TabHolder>> {
    const tasks = await listChildTasks(chatId, (sessionId) => chatAgents().isWorking(chatId, sessionId))
    const tabs = tasks.length ? ((await window.chatPageTabs(chatId)) ?? []) : []
    return new Map(
      tabs.flatMap(({ id }) => {
        const holder = acts
          .actsIn(id)
          .map(({ sessionId }) => tasks.find((task) => task.id === sessionId))
          .find((task) => task !== undefined)
        return holder ? [[id, { id: holder.handle, session: holder.id, title: holder.title }] as const] : []
      }),
    )
  }

  const closing = createClosing({
    ...window,
    acts,
    closePage: (targetId) => browser().closeTarget(targetId),
    marks,
    isWorkedInNow,
    lifetimeOf: (targetId) => tabLifetime?.(targetId) ?? undefined,
    async pageOf(targetId) {
      const page = (await browser().listTargets()).find(({ id }) => id === targetId)
      return { title: page && ownTitleOf(page), url: browser().getTargetUrl(targetId) }
    },
  })

  /** Like `workerIn`, but nobody once the person has used the page since. */
  function driverOf(targetId: string) {
    const worker = workerIn(targetId)
    return worker && (browser().personInputAt(targetId) ?? 0) <= worker.at ? worker : undefined
  }
  function tellDriverOf(targetId: string, news: string): void {
    const driver = driverOf(targetId)
    if (driver) acts.notePageNews(driver.sessionId, news)
  }

  function takePopup({ from, isThere, tabId, url }: NewWindow): boolean {
    const driver = driverOf(from)
    if (!driver) return false
    const { chatId, sessionId } = driver
    // The opening page loads it, but the visit still counts as the agent's.
    activity.noteBrowserAgentActivity(tabId)
    acts.noteOwedPopup(sessionId, { from, tabId, url })
    async function note() {
      // Until the tab is there, a window's list of tabs may lack it.
      await isThere.catch(() => {}) // The tab itself shows the error.
      await closing.noteOpenedTab(chatId, tabId, sessionId)
      acts.announceTabs({ chatId, sessionId })
      await closing.closeTabsOverCap(chatId)
    }
    note().catch(report)
    return true
  }

  return {
    ...acts,
    ...activity,
    ...window,
    ...closing,
    getChatState,
    isWorkedInNow,
    async noteLeftOut(chatId) {
      for (const tabId of await window.withheldTabs(chatId)) acts.forgetTab(tabId)
      acts.announceTabs({ chatId })
    },
    notePersonUsedTab: marks.notePersonUsedTab,
    tabHolders,
    takePopup,
    tellDriverOf,
  }
}

/** The title that the page set itself. */
export const ownTitleOf = ({ title }: Pick<BrowserTarget, 'title'>): string | undefined => (title === 'about:blank' ? undefined : title)
