import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { publisher } from '../base/publisher.ts'
import { keepInAgentFolders, leavesAgentFolders } from './agent-folders.ts'
import { bindSession } from './guest-binders.ts'
import { createBrowserViewManager } from './view-manager.ts'

test.each([
  ['a page beside it', 'file:///work/chat/two.html', false],
  ['a folder of a like name', 'file:///work/chat-2/two.html', true],
  ['a way out by dots', 'file:///work/chat/%2e%2e/keys.html', true],
  ['what no path can be told from', 'file:///work/chat/%E0', true],
  ['where the person sent it', 'file:///home/me/notes.html', false],
  ['the web', 'https://site.test/', false],
])('a page that an agent holds goes to %s', (_what, address, isRefused) => {
  const entry = { agentFileRoots: ['/work/chat'], askedAddress: 'file:///home/me/notes.html' }
  expect([leavesAgentFolders(entry, address), leavesAgentFolders({ agentFileRoots: null }, address)]).toEqual([isRefused, false])
})

test('a page that leaves the agent’s folders is stopped, and its window told', async () => {
  const desktop = createMemoryDesktop()
  const browser = createBrowserViewManager({ desktop: () => desktop, partition: () => 'persist:test', logger: silentLogger })
  const told = vi.fn<(refused: { targetId: string }) => void>()
  onTestFinished(publisher.subscribe('browser.navigation-refused', told))
  onTestFinished(bindSession((session) => keepInAgentFolders(session, silentLogger)))
  const window = await desktop.windows.open({ bootValues: {} })
  browser.bindHost(window.id)
  const created = browser.createTarget('a')
  await browser.attachGuest(window.id, browser.targetsOf(window.id)[0]!)
  await created
  browser.setAgentFileRoots('a', ['/work/chat'])
  const guest = browser.entries()[0]!.guestContents!
  const asked = { guest, address: 'file:///etc/passwd', kind: 'mainFrame' } as const
  expect((await desktop.capabilities.partitions.open('persist:test').request(asked)).verdict).toBe('block')
  expect(told).toHaveBeenCalledWith({ targetId: 'a' })
})
