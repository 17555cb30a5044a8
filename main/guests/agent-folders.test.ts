import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { publisher } from '../base/publisher.ts'
import { keepInAgentFolders, leavesAgentFolders } from './agent-folders.ts'
import { sessionBinders } from './guest-binders.ts'
import { createBrowserViewManager } from './view-manager.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'agent-folders-'))
afterAll(() => rmSync(folder, { recursive: true }))
const at = (name: string) => path.join(folder, name)
for (const name of ['chat', 'chat-2']) mkdirSync(at(name))
for (const name of ['chat/two.html', 'chat-2/two.html', 'keys.html', 'notes.html']) writeFileSync(at(name), '')
symlinkSync(at('keys.html'), at('chat/link.html'))
symlinkSync(at('chat'), at('same'))

test.each([
  ['a page beside it', 'chat/two.html', false],
  ['a page that is not there', 'chat/none.html', false],
  ['a folder of a like name', 'chat-2/two.html', true],
  ['a way out by dots', 'chat/%2e%2e/keys.html', true],
  ['a way out by a link', 'chat/link.html', true],
  ['its folder by another name', 'same/two.html', false],
  ['what no path can be told from', 'chat/%E0', true],
  ['where the person sent it', 'notes.html', false],
])('a page that an agent holds goes to %s', async (_what, name, isRefused) => {
  const address = `file://${folder}/${name}`
  const entry = { agentFileRoots: [at('chat')], askedAddress: `file://${folder}/notes.html` }
  expect([await leavesAgentFolders(entry, address), await leavesAgentFolders({ agentFileRoots: null }, address)]).toEqual([
    isRefused,
    false,
  ])
})

test('a page that leaves the agent’s folders is stopped, and its window told', async () => {
  const desktop = createMemoryDesktop()
  const browser = createBrowserViewManager({ desktop: () => desktop, partition: () => 'persist:test', logger: silentLogger })
  const told = vi.fn<(refused: { targetId: string }) => void>()
  onTestFinished(publisher.subscribe('browser.navigation-refused', told))
  onTestFinished(sessionBinders.from([(session) => keepInAgentFolders(session, silentLogger)]).give())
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
