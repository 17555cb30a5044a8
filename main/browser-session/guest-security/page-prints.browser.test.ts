import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { presses } from '../../guests/presses.ts'
import { openGuestPage } from './guest-page.fixture.ts'
import { letPagesPrint } from './page-prints.ts'

const PAGE = `<title>Ticket</title><body><script>
  var printed = 0
  const count = (page) => page.addEventListener('beforeprint', () => printed++)
  const addFrame = ({ document }) => document.body.appendChild(document.createElement('iframe')).contentWindow
  count(window)
</script>`
/** Goes on printing from a frame. */
const INSISTS = `<iframe srcdoc="<script>parent.opener.count(window); setInterval(print, 50)<\\/script>"></iframe>`

async function openTicket() {
  const opened = await openGuestPage('printing', PAGE, letPagesPrint)
  onTestFinished(() => ['printing', 'written'].forEach((id) => presses.forget(id)))
  await vi.waitFor(() => expect(opened.guest.state().title).toBe('Ticket'))
  return opened
}
const press = (targetId: string) => presses.note(targetId, { by: 'person', at: Date.now() })
async function run(guest: Guest, expression: string) {
  const said = await guest.command('Runtime.evaluate', { expression, awaitPromise: true, userGesture: true })
  return (said as { result: { value: unknown } }).result.value
}
/** The page calls its new window `written`. */
async function writeWindow({ guest, show }: Pick<Awaited<ReturnType<typeof openTicket>>, 'guest' | 'show'>) {
  const request = new Promise<string>((resolve) => guest.on('opens', (opens) => resolve(opens.request)))
  await run(guest, `var written = open(''); written.document.write('Label'); written.document.close(); count(written)`)
  return (await show('written', await request)).guest
}

test('a page prints once for a press, whichever way it asks for it', async () => {
  const { guest } = await openTicket()
  const printsBy = (script: string) => run(guest, `printed = 0; ${script}; new Promise((next) => setTimeout(() => next(printed), 500))`)
  expect(await printsBy(`document.execCommand('Print')`)).toBe(0)
  press('printing')
  expect(await printsBy(`document.execCommand('print'); document.execCommand('print'); print()`)).toBe(1)
  expect(await printsBy(`open('').document.write(${JSON.stringify(INSISTS)})`)).toBe(0)
  expect(await printsBy(`{ const frame = addFrame(open('')); count(frame); frame.print() }`)).toBe(0)
})

test('the person can print what a page has written into a frame, and into a window while they are there', async () => {
  const { guest, show } = await openTicket()
  press('printing')
  await run(
    guest,
    `{ const frame = addFrame(window); frame.document.write('Label'); frame.document.close(); count(frame); setTimeout(() => frame.print()) }`,
  )
  await vi.waitFor(async () => expect(await run(guest, 'printed')).toBe(1))

  const written = await writeWindow({ guest, show })
  press('written')
  await run(written, 'void setTimeout(() => print())')
  await vi.waitFor(async () => expect(await run(guest, 'printed')).toBe(2))
})

test('a window that a page writes, prints and closes stays until its print dialog has closed', async () => {
  const { guest, show } = await openTicket()
  press('printing')
  const written = await writeWindow({ guest, show })
  presses.passOn('printing', 'written')
  const closes = vi.fn<() => void>()
  written.on('closes', closes)
  expect(await run(guest, `written.print(); written.close(); written.closed`)).toBe(false)
  await vi.waitFor(() => expect(closes).toHaveBeenCalled())
  expect(await run(guest, 'printed')).toBe(1)
})
