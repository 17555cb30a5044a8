import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { listChildTasks } from '../../agent/tasks/child-tasks.ts'
import { captureFor } from '../../base/capture-exception.ts'
import type { BrowserViewManager } from '../../base/browser-view-manager.ts'
import { createActivity } from './activity.ts'
import { createActs } from './acts.ts'
import { getChatState } from './chat-state.ts'
import { createClosing, type TabLifetime } from './closing.ts'
import type { ChatTabs, TabHolder } from './contracts.ts'
import { createUseMarks } from './use-marks.ts'
import { createWindowAsks, type WindowAsksServices } from './window-asks.ts'

export type ChatTabsServices = WindowAsksServices & {
  /** The open workspace's pages. */
  browser: () => Pick<BrowserViewManager, 'getTargetUrl' | 'listTargets' | 'personInputAt'>
  /** Nothing for a tab whose page is unloaded. */
  tabLifetime?: (targetId: string) => TabLifetime | null | undefined
}

const report = captureFor('chat-tabs')

/**
 * The main process's book of the page tabs of chats, which a chat's own session and all its tasks drive. The window has the tabs
 * themselves, the browser's manager their pages. One for the process.
 */
export function createChatTabs({ browser, tabLifetime, ...asking }: ChatTabsServices): ChatTabs {
  const acts = createActs({ personInputAt: (targetId) => browser().personInputAt(targetId) })
  const activity = createActivity()
  const marks = createUseMarks(report)
  const window = createWindowAsks(asking)

  const isWorkedInNow = (targetId: string) =>
    acts
      .actsIn(targetId)
      .some(({ chatId, sessionId }) => chatAgents.isWorking(chatId, sessionId) && acts.tabsActedInBy(sessionId)[0] === targetId)

  async function tabHolders(chatId: ChatId): Promise<Map<string, TabHolder>> {
    const tasks = await listChildTasks(chatId, (sessionId) => chatAgents.isWorking(chatId, sessionId))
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
    marks,
    isWorkedInNow,
    lifetimeOf: (targetId) => tabLifetime?.(targetId) ?? undefined,
    async pageOf(targetId) {
      const page = (await browser().listTargets()).find(({ id }) => id === targetId)
      return { title: page?.title, url: browser().getTargetUrl(targetId) }
    },
  })

  return {
    ...acts,
    ...activity,
    ...window,
    ...closing,
    getChatState,
    isWorkedInNow,
    notePersonUsedTab: marks.notePersonUsedTab,
    tabHolders,
  }
}
