import { expect, test } from 'vitest'
import { guestCases, PAGES } from '../testing/guest-cases.ts'
import { createMemoryDesktop } from './memory-desktop.ts'

const ORIGIN = 'https://site.test'

test.for(guestCases)('in memory, %s', async ([, play]) => {
  const { windows, capabilities } = createMemoryDesktop()
  const { guests } = capabilities
  const window = await windows.open({ bootValues: {} })
  guests.onLoad((address) => PAGES[address.slice(ORIGIN.length)] ?? { error: 'ERR_NAME_NOT_RESOLVED', code: -105 })
  const played = play({
    open: () => guests.claim(window, 'tab'),
    addressOf: (path) => ORIGIN + path,
    crash: (guest) => guests.of(guest.id)?.crash(),
    ask: async (guest, dialog) => (await guests.of(guest.id)?.ask(dialog))?.text,
  })
  await expect(played).resolves.toBeUndefined()
})
