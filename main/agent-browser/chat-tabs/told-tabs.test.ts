import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, test } from 'vitest'
import type { BrowserViewManager, GuestCost } from '../../base/browser-view-manager.ts'
import type { TabLifetime } from './closing.ts'
import type { ChatTabs } from './contracts.ts'
import { createToldTabs } from './told-tabs.ts'

const TAB = StoreId.newTabId()
type Standing = { cost?: Partial<GuestCost>; lifetime?: TabLifetime; isAsleep?: boolean; isLoaded?: boolean }

/** Opens a chat with one tab, which an agent opened. */
async function openTab({ cost, isAsleep = false, isLoaded = true, lifetime }: Standing = {}) {
  await openWorkspace()
  const { chatId, sessionId } = await newChat()
  const browser: Partial<BrowserViewManager> = {
    hasNoWindow: false,
    getTargetMeta: () => (isLoaded ? { generation: 1 } : null),
    guestCost: async () => cost && { cpuPercent: 0, memoryBytes: 0, sharedWith: [], ...cost },
    isGuestAsleep: () => isAsleep,
    listTargets: async () => [{ id: isLoaded ? TAB : 'other', title: 'Now', type: 'page', url: 'https://now.test/' }],
  }
  const page = { id: TAB, kind: 'page', targetId: TAB, title: 'Kept', url: 'https://kept.test/' } as const
  const holder = { id: 't1', session: sessionId, title: 'Compare prices' }
  const chatTabs: Partial<ChatTabs> = {
    chatPageTabs: async () => [page],
    getChatState: async () => ({ closedTabs: [], openedTabs: [{ id: TAB, openedIn: sessionId }] }),
    tabHolders: async () => new Map([[TAB, holder]]),
  }
  const told = createToldTabs({ browser: () => browser as BrowserViewManager, chatTabs: chatTabs as ChatTabs, lifetimeOf: () => lifetime })
  return { browser, chatId, told }
}

const hidden = { drawn: false, hiddenForMs: 1000 }
test.each<[Standing, told: object]>([
  [{ cost: { cpuPercent: 0.4, memoryBytes: 4_900_000 } }, { memoryMb: 10 }],
  [{ cost: { cpuPercent: 0.6, memoryBytes: 25_000_000, sharedWith: ['b'] } }, { cpuPercent: 1, memoryMb: 30, sharedWith: ['b'] }],
  [
    { isAsleep: true, lifetime: { ...hidden, unloadsInMs: 61_000 } },
    { asleep: true, onScreen: false, unloadsInMin: 5 },
  ],
  [{ lifetime: { ...hidden, unloadsInMs: 301_000 } }, { onScreen: false, unloadsInMin: 10 }],
  [
    { isLoaded: false, lifetime: { ...hidden, unloadsInMs: null } },
    { title: 'Kept', unloaded: true, url: 'https://kept.test/' },
  ],
])('the description of a tab uses numbers that rarely change: %j', async (standing, told) => {
  const { chatId, told: tabs } = await openTab(standing)
  expect(await tabs.chatTabsStatus(chatId, (url) => url)).toEqual([
    { id: TAB, openedBy: 'task', title: 'Now', url: 'https://now.test/', ...told },
  ])
})

test('without windows there is no note about tabs, and without pages no window is asked', async () => {
  const { browser, chatId, told } = await openTab()
  browser.listTargets = async () => []
  expect(await told.chatTabsStatus(chatId, (url) => url)).toEqual([])
  Object.assign(browser, { hasNoWindow: true })
  expect(await told.chatTabsStatus(chatId, (url) => url)).toBeNull()
})

test('what the person sees names the task that is working in a tab', async () => {
  const { chatId, told } = await openTab()
  const tab = { id: TAB, title: 'Now', url: 'https://now.test/' }
  const viewing = { screen: 'browser', page: { url: tab.url, tabs: [tab] }, tabs: [{ at: tab.url, title: 'Now' }] } as const
  const heldBy = { id: 't1', title: 'Compare prices' }
  expect(await told.withTabHolders(chatId, { ...viewing, page: { ...viewing.page, tabs: [tab] }, tabs: [...viewing.tabs] })).toEqual({
    ...viewing,
    page: { ...viewing.page, tabs: [{ ...tab, heldBy }] },
  })
})
