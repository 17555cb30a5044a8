import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { z } from 'zod'
import { LEFT_OUT_KEY, memberKey, memberOfKey } from '../../../src/shared/kept-files.ts'
import { chatOfHref } from '../../../src/shared/screen-routes.ts'
import { chatOfGroup } from '../../../src/shared/tab-groups.ts'
import type { AgentBrowserServices } from '../../agent-browser/room.ts'
import { keptState } from '../kept-state/kept-state.ts'
import { getAppWindows, hasAppWindows } from '../windows/current-windows.ts'

/** Whether an agent that may use the tab is working. */
export function isChatOfTabWorking(tabId: string): boolean {
  const chat = chatOfGroup(keptState.keptTabGroupOf(tabId) ?? '')
  return chat !== undefined && chatAgents().isWorking(chat)
}

const LeftOutSchema = z.array(z.string()).catch([])

export const servicesForAgentBrowser: Omit<AgentBrowserServices, 'activity'> = {
  groupOfTab: keptState.keptTabGroupOf,
  leftOutOf: (chatId) => LeftOutSchema.parse(keptState.getKeptState('layout', memberKey(LEFT_OUT_KEY, chatId))),
  onLeftOut: (listener) =>
    keptState.onSharedChange((_file, key) => {
      const chat = chatOfGroup(memberOfKey(LEFT_OUT_KEY, key) ?? '')
      if (chat !== undefined) listener(chat)
    }),
  /**
   * Prefers a window that shows the chat, then one that has it in a tab. Otherwise the front window is used, since any window can act on
   * the tabs.
   */
  windowForChat(chatId) {
    const windows = hasAppWindows() ? getAppWindows() : undefined
    const open = windows?.list() ?? []
    const isUp = open.find((window) => chatOfHref(windows?.hrefUpIn(window) ?? '') === chatId)
    const hasTab = open.find((window) =>
      keptState.keptTabsOf(windows?.idOf(window) ?? '').tabs.some(({ pathname }) => chatOfHref(pathname) === chatId),
    )
    return (isUp ?? hasTab ?? open[0])?.id
  },
}
