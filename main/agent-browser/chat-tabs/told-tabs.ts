import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { PermissionAskRecord } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { ContextPartMaker } from '../../agent/contracts.ts'
import type { TaskTab } from '../../agent/tasks/services.ts'
import type { BrowserViewManager } from '../../base/browser-view-manager.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { ownTitleOf } from './chat-tabs.ts'
import type { TabLifetime } from './closing.ts'
import type { ChatTabs } from './contracts.ts'
import { agentSpellingOfFileUrls } from './file-url-spelling.ts'

type ToldTabsServices = {
  browser: () => BrowserViewManager
  chatTabs: Pick<ChatTabs, 'chatPageTabs' | 'getChatState' | 'tabHolders' | 'tabsActedInBy' | 'takeClosedTabs' | 'withheldTabs'>
  lifetimeOf: (targetId: string) => TabLifetime | null | undefined
}

type ToldTab = DataParts['browserStatus']['tabs'][number]
const FIVE_MINUTES_MS = 300_000

/** What the agent is told of its chat's tabs, with addresses spelled as the chat does. */
export function createToldTabs({ browser, chatTabs, lifetimeOf }: ToldTabsServices) {
  const spellingOf = async (of: { chatId: ChatId; sessionId?: OfSession['sessionId'] }) => {
    const layout = await sessionLayout(of)
    return (address: string) => agentSpellingOfFileUrls(address, layout)
  }
  /** Spells an address as the chat itself does, also for a task. */
  const chatSpellingOfUrl = async (address: string, chatId: ChatId): Promise<string> => {
    const sessionId = sessionOfChat(chatId)
    return (await spellingOf({ chatId, ...(sessionId && { sessionId }) }))(address)
  }

  /** Rounded, so that a tab in which little changes reads the same the next time. */
  async function standingOf(targetId: string): Promise<Partial<ToldTab>> {
    const lifetime = lifetimeOf(targetId)
    const cost = await browser().guestCost(targetId)
    const cpuPercent = Math.round(cost?.cpuPercent ?? 0)
    return {
      ...(lifetime && { onScreen: lifetime.drawn }),
      ...(browser().isGuestAsleep(targetId) && { asleep: true }),
      ...(cost && { memoryMb: Math.max(10, Math.round(cost.memoryBytes / 10_000_000) * 10) }),
      ...(cpuPercent >= 1 && { cpuPercent }),
      ...(cost?.sharedWith.length && { sharedWith: cost.sharedWith }),
      ...(lifetime?.unloadsInMs != null && { unloadsInMin: Math.max(1, Math.ceil(lifetime.unloadsInMs / FIVE_MINUTES_MS)) * 5 }),
    }
  }

  /** The chat's tabs, or null if the workspace runs without windows and each session has a browser of its own. */
  async function chatTabsStatus(chatId: ChatId, spell: (address: string) => string): Promise<ToldTab[] | null> {
    if (browser().hasNoWindow) return null
    const targets = new Map((await browser().listTargets()).map((target) => [target.id, target]))
    if (!targets.size) return []
    const [tabs = [], { openedTabs }] = await Promise.all([chatTabs.chatPageTabs(chatId), chatTabs.getChatState(chatId)])
    const told = tabs.map(async ({ targetId, title: listed, url: kept }) => {
      const isLoaded = browser().getTargetMeta(targetId) !== null
      const live = targets.get(targetId)
      const title = (live && ownTitleOf(live)) ?? listed
      return {
        id: targetId,
        url: spell((live?.url ?? kept) || 'about:blank'),
        ...(title && { title }),
        ...(openedTabs.some(({ id }) => id === targetId) && { openedBy: 'task' as const }),
        ...(isLoaded ? await standingOf(targetId) : { unloaded: true }),
      }
    })
    return Promise.all(told)
  }

  const createBrowserStatusPart: ContextPartMaker = async ({ chatId, sessionId }) => {
    const spell = await spellingOf({ chatId, sessionId })
    const tabs = await chatTabsStatus(chatId, spell)
    if (!tabs) return []
    const closed = (await chatTabs.takeClosedTabs(chatId, sessionId)).map(({ id, reason, title, url }) => ({
      id,
      reason,
      ...(title && { title }),
      url: spell(url),
    }))
    return [{ type: 'data-browserStatus', data: { ...(closed.length > 0 && { closed }), status: 'tabs', tabs } }]
  }

  /** Adds to what the person had on screen the task that is working in each tab. Later requests repeat it unchanged. */
  async function withTabHolders(chatId: ChatId, viewing: ViewContext): Promise<ViewContext> {
    const { page, tabs } = viewing
    if ((!tabs?.length && !page?.tabs?.length) || !resolveChat(chatId)) return viewing
    const holders = await chatTabs.tabHolders(chatId)
    if (!holders.size) return viewing
    const held = <Tab extends { id?: string | undefined }>(tab: Tab) => {
      const holder = tab.id === undefined ? undefined : holders.get(tab.id)
      return holder ? { ...tab, heldBy: { id: holder.id, title: holder.title } } : tab
    }
    return { ...viewing, ...(page?.tabs && { page: { ...page, tabs: page.tabs.map(held) } }), ...(tabs && { tabs: tabs.map(held) }) }
  }

  /** The tabs that the session acted in and that are still open, latest first. */
  async function openTabsOf({ chatId, sessionId }: OfSession): Promise<TaskTab[]> {
    const open = chatTabs.tabsActedInBy(sessionId).filter((targetId) => browser().getTargetMeta(targetId) !== null)
    if (!open.length) return []
    const sessionOfTheChat = sessionOfChat(chatId)
    const spell = await spellingOf({ chatId, ...(sessionOfTheChat && { sessionId: sessionOfTheChat }) })
    return open.map((id) => {
      const url = browser().getTargetUrl(id)
      return { id, ...(url && { url: spell(url) }) }
    })
  }

  /** Updates an ask about a tab with the page that the tab shows now. */
  async function pageNow(chatId: ChatId, { target }: PermissionAskRecord): Promise<PermissionAskRecord['page']> {
    if (target !== undefined && (await chatTabs.withheldTabs(chatId)).has(target)) return undefined
    const live = (await browser().listTargets()).find(({ id }) => id === target)
    const page = live ?? (await chatTabs.chatPageTabs(chatId))?.find(({ id }) => id === target)
    const title = page && ownTitleOf(page)
    return page && { url: await chatSpellingOfUrl(page.url, chatId), ...(title && { title }) }
  }

  return { chatSpellingOfUrl, chatTabsStatus, createBrowserStatusPart, openTabsOf, pageNow, withTabHolders }
}
