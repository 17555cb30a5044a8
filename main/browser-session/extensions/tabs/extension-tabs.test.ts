/*
 * Tests two things that happen to tabs because of extensions: opening one that an extension asks
 * for, and reloading open pages after an extension is added. openBrowser builds a memory desktop
 * whose createTarget binds a page, which is how a waiting openTabAsked gets its guest. The reload
 * rules are checked first as a plain function of facts, then through whole pages that answer
 * browser commands.
 */
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import type { MemoryGuest } from '@tesselwick/desktop/memory/memory-guest.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AskedTab } from '../../../../src/shared/browser/asked-tabs.ts'
import { publisher } from '../../../base/publisher.ts'
import { bindGuest } from '../../../guests/bind-guest.ts'
import { createEntry } from '../../../guests/guest-entry.ts'
import { guestBinders } from '../../../guests/guest-binders.ts'
import { ManifestSchema } from '../manifest.ts'
import { createExtensionTabs } from './extension-tabs.ts'
import { keepsOpenTab, reloadOpenTabsFor } from './reload-open-tabs.ts'

/**
 * With `opens` false, createTarget succeeds but no page ever arrives.
 */
async function openBrowser({ opens = true } = {}) {
  const desktop = createMemoryDesktop()
  const window = await desktop.windows.open({ bootValues: {} })
  const pages = new Map<string, MemoryGuest>()
  async function addPage(targetId: string, address?: string) {
    const guest = (await desktop.capabilities.guests.claim(window, targetId)) as MemoryGuest
    const entry = Object.assign(createEntry(targetId, window.id), { shown: false })
    bindGuest(entry, guest, silentLogger)
    onTestFinished(() => entry.disposers.forEach((dispose) => dispose()))
    pages.set(targetId, guest)
    if (address !== undefined) await guest.load(address)
    return { entry, guest }
  }
  // The short timeout lets the test of a tab that never opens finish quickly.
  const tabs = createExtensionTabs({
    browser: () => ({
      async createTarget(targetId) {
        if (opens) await addPage(targetId)
      },
      getTargetMeta: () => null,
      loadPage: async (targetId, address) => pages.get(targetId)?.load(address),
    }),
    timeoutMs: 100,
  })
  // Registered before any page is added, since openTabAsked learns of pages, and of which one is
  // shown, through this binder.
  onTestFinished(guestBinders.from([tabs.registerExtensionTab]).give())
  const published = vi.fn<(asked: AskedTab) => void>()
  onTestFinished(publisher.subscribe('browser.open-in-new-tab', published))
  return { addPage, published, tabs }
}

test('an extension’s tab opens next to the page that the person is looking at, whatever else opens', async () => {
  const { addPage, published, tabs } = await openBrowser()
  const asked = { address: 'https://new.test/', isActive: false }
  await addPage('other')
  // A page exists, but none has been shown yet, so there is no tab to open beside.
  await expect(tabs.openTabAsked(asked)).rejects.toThrow('no tab is shown to open one beside')
  const { entry } = await addPage('up')
  entry.tellShown?.()
  // Another page is added while the tab is still opening. The asked tab must be matched by its id,
  // not by which page arrives first.
  const [guest] = await Promise.all([tabs.openTabAsked(asked), addPage('by the person')])
  // openTabAsked makes up the id itself, so the test reads it from the published event.
  const [{ tabId }] = published.mock.calls[0]
  expect(published).toHaveBeenCalledWith({ background: true, isOpen: true, tabId, targetId: 'up', url: 'https://new.test/' })
  expect([guest.id, guest.state().address]).toEqual([tabId, 'https://new.test/'])
  // Without an address the tab stays on the blank page and nothing is navigated.
  expect((await tabs.openTabAsked({ isActive: true })).state().address).toBe('about:blank')
  await expect(tabs.openTabAsked({ address: 'file:///home/ada/keys', isActive: true })).rejects.toThrow('no tab can show this address')
  // Disposing of the shown page's entry clears the current tab, so the next ask fails as it did at
  // the start.
  entry.disposers.forEach((dispose) => dispose())
  await expect(tabs.openTabAsked(asked)).rejects.toThrow('no tab is shown to open one beside')
})

test('an extension is told that its tab did not open', async () => {
  const { addPage, tabs } = await openBrowser({ opens: false })
  const { entry } = await addPage('up')
  entry.tellShown?.()
  await expect(tabs.openTabAsked({ isActive: true })).rejects.toThrow('the tab an extension asked for did not open')
})

/**
 * Far enough from zero that a last command at 0 counts as long ago: 10,000,000 ms is well over the
 * 60,000 ms limit, while NOW - 1000 is within it.
 */
const NOW = 10_000_000
const AT_REST = {
  address: 'https://a.test/notes',
  lastAgentCommandAt: 0,
  isAudible: false,
  isCapturing: false,
  isFullScreen: false,
  isFromForm: false,
  takesKeys: true,
  isWorkedInNow: false,
}
// Each case after the first changes one fact of a page that may be reloaded, so the expected
// reason can't be hidden by one that is checked earlier.
test.for([
  [{}, undefined],
  [{ address: 'https://b.test/' }, 'the extension does nothing there'],
  [{ address: 'https://a.test/notes?tesselwick-page-edit=1' }, 'it is being edited'],
  [{ lastAgentCommandAt: NOW - 1000 }, 'an agent used it just now'],
  [{ isAudible: true }, 'it plays sound'],
  [{ isCapturing: true }, 'it uses the microphone or the camera'],
  [{ isFullScreen: true }, 'it fills the screen'],
  [{ isFromForm: true }, 'that would send a form again'],
  [{ isWorkedInNow: true }, 'an agent works in it'],
] as const)('for a new extension, a page with %o is not reloaded: %s', ([facts, reason]) => {
  expect(keepsOpenTab({ ...AT_REST, ...facts }, ['https://a.test/*'], NOW)).toBe(reason)
})

test('pages reload for a new extension, except those with the person’s input and those that do not answer', async () => {
  const { addPage } = await openBrowser()
  // What the injected input check returns for each page. 'stuck' never settles, so the time limit
  // of one second decides, and it counts as unsaved input.
  const answers = { idle: async () => false, typed: async () => true, stuck: () => new Promise(() => {}) }
  const guests = await Promise.all(
    Object.entries(answers).map(async ([name, answer]) => {
      // All three pages have the same matching address, so only their answers can make a
      // difference.
      const { guest } = await addPage(name, 'https://a.test/')
      // Plays the browser's side of the check: list the frames, create an isolated world, evaluate
      // in it. The replies need these shapes, because one that can't be parsed counts as unsaved
      // input.
      guest.onCommand((method) => {
        if (method === 'Page.getFrameTree') return { frameTree: { frame: { id: 'main' }, childFrames: [{ frame: { id: 'inner' } }] } }
        if (method === 'Page.createIsolatedWorld') return { executionContextId: 1 }
        return method === 'Runtime.evaluate' ? answer().then((value) => ({ result: { value } })) : {}
      })
      return guest
    }),
  )
  const manifest = { name: 'A', version: '1', manifest_version: 3, content_scripts: [{ matches: ['*://a.test/*'] }] }
  await reloadOpenTabsFor({ id: 'a', name: 'A' }, ManifestSchema.parse(manifest), { isWorkedInNow: () => false })
  const reloads = (guest: MemoryGuest) => guest.done.filter((one) => JSON.stringify(one).includes('Page.reload')).length
  // In the order of `answers`: idle is reloaded once, typed and stuck are left alone.
  expect(guests.map(reloads)).toEqual([1, 0, 0])
})
