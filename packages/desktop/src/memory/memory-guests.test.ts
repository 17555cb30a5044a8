/*
 * Runs each shared guest case against a fresh in-memory desktop with one window, handing the case
 * four functions through which it opens, addresses, crashes and asks guests.
 */
import { expect, test } from 'vitest'
import { guestCases, LOST, PAGES } from '../testing/guest-cases.ts'
import { createMemoryDesktop } from './memory-desktop.ts'

const ORIGIN = 'https://site.test'

test.for(guestCases)('in memory, %s', async ([, play]) => {
  const { windows, capabilities } = createMemoryDesktop()
  const { guests } = capabilities
  const window = await windows.open({ bootValues: {} })
  guests.onLoad((address) => PAGES[address.slice(ORIGIN.length)] ?? LOST)
  const played = play({
    open: () => guests.claim(window, 'tab'),
    addressOf: (path) => ORIGIN + path,
    crash: (guest) => guests.of(guest.id)?.crash(),
    ask: async (guest, dialog) => (await guests.of(guest.id)?.ask(dialog))?.text,
  })
  await expect(played).resolves.toBeUndefined()
})
