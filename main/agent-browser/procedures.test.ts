import { call } from '@orpc/server'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'
import { exceptionRecorder, type ExceptionRecorder } from '../base/capture-exception.ts'
import type { ProcedureContext } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { openChatTabs } from './chat-tabs/chat-tabs.fixture.ts'
import { createBrowserProcedures } from './procedures.ts'

const [tab, chatId] = [StoreId.newTabId(), '2026-10-14-plans-x1' as never]

test('a window gets each of an agent’s commands in a tab once', async () => {
  const { tabs } = openChatTabs()
  const procedures = createBrowserProcedures({ browser: () => ({}) as BrowserViewManager, chatTabs: tabs })
  const ended = new AbortController()
  const context = {} as ProcedureContext
  const stream = await call(procedures.browser.events.agentActivity, { targetId: tab }, { context, signal: ended.signal })
  const next = async () => (await stream.next()).value
  expect(await next()).toEqual({ inUse: false, revision: 0 })
  publisher.publish('session.done', { id: chatId, sessionId: StoreId.newSessionId() })
  tabs.noteBrowserAgentActivity(StoreId.newTabId())
  for (const revision of [1, 2]) {
    await new Promise((resolve) => setTimeout(resolve, 5))
    tabs.noteBrowserAgentActivity(tab)
    expect(await next()).toEqual({ inUse: false, lastAt: tabs.lastBrowserAgentActivity(tab), revision })
  }
  ended.abort()
})

test('a tab’s page is created in the asking window, and a page that shows something is not changed', async () => {
  const { tabs } = openChatTabs()
  let shown = 'https://there.test/'
  const pages = {
    createTarget: vi.fn<BrowserViewManager['createTarget']>(async () => {}),
    getTargetMeta: vi.fn<BrowserViewManager['getTargetMeta']>(() => ({ generation: 1 })),
    getTargetUrl: () => shown,
    loadPage: vi.fn<BrowserViewManager['loadPage']>(async (_, url) => void (shown = url)),
    noteRestore: vi.fn<BrowserViewManager['noteRestore']>(),
  }
  const send = vi.fn<(event: object) => void>()
  const { open } = createBrowserProcedures({ browser: () => pages as unknown as BrowserViewManager, chatTabs: tabs }).browser
  const context = { webContentsId: 'w', workspaceRef: { send } } as unknown as ProcedureContext
  await call(open, { restoreUrl: 'https://last.test/', take: 'parked', targetId: tab }, { context })
  expect([pages.createTarget.mock.calls, shown]).toEqual([[[tab, { take: 'parked', windowId: 'w' }]], 'https://there.test/'])
  expect(send).toHaveBeenCalledWith({ type: 'registerBrowserTarget', targetId: tab })
  shown = 'about:blank'
  await call(open, { restoreUrl: 'https://last.test/', targetId: tab }, { context })
  expect([shown, pages.noteRestore.mock.calls]).toEqual(['https://last.test/', [[tab, 'https://last.test/']]])
  // A page that is only previewed doesn't count as visited.
  await call(open, { isGlance: true, targetId: tab, url: 'https://seen.test/' }, { context })
  expect([shown, pages.noteRestore.mock.lastCall]).toEqual(['https://seen.test/', [tab, 'https://seen.test/']])
  // Error reports don't name sites that the person couldn't reach.
  const captured = vi.fn<ExceptionRecorder>()
  onTestFinished(exceptionRecorder.from(captured).give())
  const lost = new Error('lost')
  const away = new Error('https://away.test/: net::ERR_FAILED', { cause: new Error('net::ERR_FAILED') })
  for (const error of [away, lost]) {
    pages.loadPage.mockRejectedValueOnce(error)
    await call(open, { targetId: tab, url: 'https://away.test/' }, { context })
  }
  expect(captured.mock.calls.map(([error]) => error)).toEqual([lost])
  pages.createTarget.mockRejectedValueOnce(new Error('browser attach timed out: x'))
  await expect(call(open, { targetId: tab }, { context })).rejects.toMatchObject({
    code: 'BROWSER_OPEN_FAILED',
    message: 'browser attach timed out: x',
  })
  // The page crashed while it loaded, so the tab has to open another.
  pages.getTargetMeta.mockReturnValue(null)
  await expect(call(open, { targetId: tab }, { context })).rejects.toMatchObject({ code: 'BROWSER_OPEN_FAILED' })
})
