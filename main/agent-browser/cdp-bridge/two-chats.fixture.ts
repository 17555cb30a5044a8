import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { onTestFinished } from 'vitest'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { ListedTab, WindowTabAnswer, WindowTabRequest } from '../../../src/shared/browser/chat-tabs.ts'
import type { BrowserViewManager } from '../../base/browser-view-manager.ts'
import { publisher } from '../../base/publisher.ts'
import { getWorkspaceConfig, hasWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import type { Layout } from '../../shell/contracts.ts'
import { createChatTabs } from '../chat-tabs/chat-tabs.ts'
import { windowTabAsksFor } from '../chat-tabs/window-requests.ts'
import { cdpBridgePath } from './bridge-path.ts'
import { setupCdpWebSocketBridge } from './upgrade.ts'

/** Creates two chats with their agents' bridge to `browser`, and a window that has the chats' tabs. */
export async function startBridge(browser: BrowserViewManager, layoutOf: (of: OfSession) => Promise<Layout>) {
  const disk = hasWorkspaceConfig() ? getWorkspaceConfig() : {}
  await openWorkspace()
  setWorkspaceConfig({ ...disk, ...getWorkspaceConfig() })
  const chatTabs = createChatTabs({ browser: () => browser, timeoutMs: 1000 })
  const tabs = new Map<string, ListedTab[]>()
  const does = (ask: WindowTabRequest): Omit<WindowTabAnswer, 'requestId'> => {
    const own = tabs.get(ask.chatId ?? '') ?? []
    if (ask.action === 'list') return { tabs: own }
    if (ask.action === 'open') {
      const url = ask.target.kind === 'page' ? (ask.target.url ?? 'about:blank') : ask.target.path
      const tab: ListedTab = { id: StoreId.newTabId(), kind: 'page', title: '', url }
      tabs.set(ask.chatId ?? '', [...own, tab])
      return { tabId: tab.id }
    }
    if (!own.some(({ id }) => id === ask.tabId)) return { error: 'That tab is no longer open.' }
    if (ask.action !== 'close') return { tabId: ask.tabId }
    tabs.set(
      ask.chatId ?? '',
      own.filter(({ id }) => id !== ask.tabId),
    )
    return {}
  }
  const closed = new AbortController()
  onTestFinished(() => closed.abort())
  void (async () => {
    for await (const ask of windowTabAsksFor(undefined, closed.signal))
      publisher.publish('window.tabDone', { ...does(ask), requestId: ask.requestId })
  })()

  const server = createServer()
  const end = setupCdpWebSocketBridge(server, { browser: () => browser, tabs: chatTabs, layoutOf })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => {
    end()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  return {
    chatTabs,
    newChat: () => newChat(),
    address: (of: OfSession) => `ws://127.0.0.1:${port}${cdpBridgePath(of)}`,
    tabsOf: ({ chatId }: OfSession) => (tabs.get(chatId) ?? []).map(({ id }) => id),
  }
}
