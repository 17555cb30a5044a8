import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { onTestFinished } from 'vitest'
import type { ListedTab, WindowTabAnswer, WindowTabRequest } from '../../../src/shared/browser/chat-tabs.ts'
import { publisher } from '../../base/publisher.ts'
import type { TabLifetime } from './closing.ts'
import { createChatTabs } from './chat-tabs.ts'
import { windowTabAsksFor } from './window-requests.ts'

/** The tabs of chats, with a window that does what it is asked. While `isOpen` is false, there is no window. */
export function openChatTabs() {
  const personInput = new Map<string, number>()
  const hiddenForMs = new Map<string, number>()
  const leftOut: string[] = []
  const window = {
    isOpen: true,
    tabs: [] as ListedTab[],
    asks: [] as WindowTabRequest[],
    /** Replaces what the window does. */
    act: undefined as ((ask: WindowTabRequest) => Omit<WindowTabAnswer, 'requestId'> | undefined) | undefined,
    add(tab: Partial<ListedTab> = {}) {
      const added: ListedTab = { id: StoreId.newTabId(), kind: 'page', title: '', url: 'about:blank', ...tab }
      window.tabs.push(added)
      return added.id
    },
  }
  const does = (ask: WindowTabRequest): Omit<WindowTabAnswer, 'requestId'> => {
    const has = 'tabId' in ask && window.tabs.some(({ id }) => id === ask.tabId)
    switch (ask.action) {
      case 'list':
        return { tabs: window.tabs.slice() }
      case 'open':
        return { tabId: window.add({ url: ask.target.kind === 'page' ? (ask.target.url ?? 'about:blank') : ask.target.path }) }
      case 'close':
        window.tabs = window.tabs.filter(({ id }) => id !== ask.tabId)
        return {}
      case 'replace':
      case 'restore':
      case 'show':
        return has ? { tabId: ask.tabId } : { error: 'That tab is no longer open.' }
    }
  }
  const closed = new AbortController()
  onTestFinished(() => closed.abort())
  void (async () => {
    for await (const ask of windowTabAsksFor('w', closed.signal)) {
      if (!window.isOpen) continue
      window.asks.push(ask)
      publisher.publish('window.tabDone', { ...(window.act?.(ask) ?? does(ask)), requestId: ask.requestId })
    }
  })()
  const tabs = createChatTabs({
    browser: () => ({
      closeTarget() {},
      getTargetUrl: (targetId) => window.tabs.find(({ id }) => id === targetId)?.url,
      listTargets: async () => window.tabs.map(({ id, title, url }) => ({ id, title, type: 'page', url })),
      personInputAt: (targetId) => personInput.get(targetId),
    }),
    tabLifetime: (targetId): TabLifetime | undefined => {
      const hidden = hiddenForMs.get(targetId)
      return hidden === undefined ? undefined : { drawn: hidden === 0, hiddenForMs: hidden, unloadsInMs: null }
    },
    leftOutOf: () => leftOut,
    timeoutMs: 50,
  })
  return { hiddenForMs, leftOut, personInput, tabs, window }
}
