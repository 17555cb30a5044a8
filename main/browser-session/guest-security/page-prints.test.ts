import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { bindGuest } from '../../guests/bind-guest.ts'
import { createEntry } from '../../guests/guest-entry.ts'
import { presses } from '../../guests/presses.ts'
import { letPagesPrint } from './page-prints.ts'

test('a page opens the print dialog once for each press by the person, and only in sight', async () => {
  const desktop = createMemoryDesktop()
  const session = desktop.capabilities.partitions.open('pages')
  letPagesPrint(session)
  const [script] = session.scripts
  const guest = await desktop.capabilities.guests.claim(await desktop.windows.open({ bootValues: {} }), 'page')
  const entry = createEntry('printing')
  bindGuest(entry, guest, silentLogger)
  onTestFinished(() => presses.forget('printing'))
  script.say(guest, { kind: 'started' })
  const press = () => guest.tell('input', { kind: 'press', at: Date.now() })
  let id = 0
  const asks = async () => {
    script.say(guest, { kind: 'asks', id: ++id })
    return vi.waitFor(() => {
      const answer = script.sent.map(({ value }) => value as { id?: number; isAllowed?: boolean }).find((one) => one.id === id)
      return answer?.isAllowed ?? Promise.reject(new Error('No answer yet'))
    }, 3000)
  }
  entry.shown = true
  expect(await asks()).toBe(false)
  press()
  expect(script.sent.at(-1)?.value).toEqual({ pressedAt: expect.any(Number) })
  expect([await asks(), await asks()]).toEqual([true, false])
  press()
  // It has printed at once, right after the press.
  script.say(guest, { kind: 'printed' })
  expect(await asks()).toBe(false)
  press()
  entry.shown = false
  expect(await asks()).toBe(false)
  presses.note('printing', { by: 'agent', at: Date.now() })
  entry.shown = true
  expect(await asks()).toBe(false)
})
