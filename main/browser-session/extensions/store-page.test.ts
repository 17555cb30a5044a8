/*
 * Runs answerStorePage against an in-memory desktop and sends it, as the injected script would,
 * the same five asks from two pages. The services are stubs that record their calls in `done`, so
 * the test compares what was carried out with what was sent back. Asks are numbered across both
 * pages: 1 to 5 come from the other page and 6 to 10 from the store.
 */
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import type { MemoryGuest } from '@tesselwick/desktop/memory/memory-guest.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { bindGuest } from '../../guests/bind-guest.ts'
import { createEntry } from '../../guests/guest-entry.ts'
import { answerStorePage } from './answer-store-page.ts'

const ID = 'a'.repeat(32)

test('the store’s own buttons add, turn off and remove extensions, but those of other pages do not', async () => {
  const desktop = createMemoryDesktop()
  const window = await desktop.windows.open({ bootValues: {} })
  const done: unknown[] = []
  const note =
    (what: string) =>
    async (...given: unknown[]) =>
      void done.push([what, ...given])
  const session = desktop.capabilities.partitions.open('pages')
  answerStorePage(session, {
    asking: () => ({ confirmInstall: async ({ id, name }) => (await note('add')(id, name), { action: name === 'No' ? 'deny' : 'allow' }) }),
    extensions: () => ({
      listBrowserExtensions: async () => [],
      removeBrowserExtension: note('remove'),
      setBrowserExtensionEnabled: note('turn'),
    }),
  })
  async function openPage(address: string) {
    const guest = (await desktop.capabilities.guests.claim(window, address)) as MemoryGuest
    const entry = createEntry(address, window.id)
    // Bound before it loads, because the answer depends on the address that the guest registry
    // holds for the page.
    bindGuest(entry, guest, silentLogger)
    onTestFinished(() => entry.disposers.forEach((dispose) => dispose()))
    await guest.load(address)
    return guest
  }
  const [script] = session.scripts
  let asks = 0
  const say = (guest: MemoryGuest, name: string, ...given: unknown[]) => script.say(guest, { ask: ++asks, name, given })
  const store = await openPage('https://chromewebstore.google.com/detail/notes')
  // Begins with the store's host name but has another origin, so comparing by prefix would wrongly
  // let it through.
  const other = await openPage('https://chromewebstore.google.com.evil.test/')
  for (const guest of [other, store]) {
    // 'yes' is not `true`, so this turns the extension off.
    say(guest, 'chrome.management.setEnabled', ID, 'yes')
    say(guest, 'chrome.management.uninstall', ID)
    // An id that is not a string gets no answer, so ask 8 is missing below.
    say(guest, 'chrome.management.uninstall', 7)
    say(guest, 'chrome.webstorePrivate.beginInstallWithManifest3', { id: ID, manifest: '{}', localizedName: 'Notes' })
    say(guest, 'chrome.webstorePrivate.beginInstallWithManifest3', { id: ID, manifest: '{}', localizedName: 'No' })
  }
  const sent = () => script.sent.map(({ value }) => value)
  await vi.waitFor(() => expect(sent()).toHaveLength(5))
  expect(done).toEqual([
    ['turn', ID, false],
    ['remove', ID],
    ['add', ID, 'Notes'],
    ['add', ID, 'No'],
  ])
  // Answers may settle in another order than the asks, so the order is left open. The length of
  // five checked above rules out extra messages.
  const expected = [{ ask: 6, answer: true }, { ask: 7, answer: 'success' }, { uninstalled: ID }, { ask: 9, answer: '' }]
  expect(sent()).toEqual(expect.arrayContaining([...expected, { ask: 10, answer: 'user_cancelled' }]))
})
