import { expect, onTestFinished, test, vi } from 'vitest'
import { presses } from '../../guests/presses.ts'
import { openGuestPage } from './guest-page.fixture.ts'
import { letPagesPrint } from './page-prints.ts'

const PAGE = `<title>Ticket</title><script>
  let printed = 0
  addEventListener('beforeprint', () => printed++)
</script>`

test('a page prints once for a press, whichever way it asks for it', async () => {
  onTestFinished(() => presses.forget('printing'))
  const { guest } = await openGuestPage('printing', PAGE, letPagesPrint)
  await vi.waitFor(() => expect(guest.state().title).toBe('Ticket'))
  const run = async (expression: string) =>
    ((await guest.command('Runtime.evaluate', { expression, awaitPromise: true })) as { result: { value: unknown } }).result.value
  const printsBy = (script: string) => run(`printed = 0; ${script}; new Promise((next) => setTimeout(() => next(printed), 500))`)

  expect(await printsBy(`document.execCommand('Print')`)).toBe(0)
  presses.note('printing', { by: 'person', at: Date.now() })
  expect(await printsBy(`document.execCommand('print'); document.execCommand('print'); print()`)).toBe(1)
})
