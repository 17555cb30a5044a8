import { createTestHome, heard, serveSite, startTestDesktop } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { bindGuest } from '../../guests/bind-guest.ts'
import { createEntry } from '../../guests/guest-entry.ts'
import { presses } from '../../guests/presses.ts'
import { letPagesPrint } from './page-prints.ts'

const PAGE = `<title>Ticket</title><script>
  let printed = 0
  addEventListener('beforeprint', () => printed++)
</script>`

test('a page prints once for a press, whichever way it asks for it', async () => {
  const home = await createTestHome()
  const desktop = await startTestDesktop(home)
  const site = await serveSite((_request, response) => response.end(PAGE))
  onTestFinished(async () => {
    presses.forget('printing')
    await desktop.stop()
    site.stop()
    await home.remove()
  })
  const window = await desktop.windows.open({ bootValues: {} })
  await heard(window, 'ready')
  letPagesPrint(desktop.capabilities.partitions!.open('pages'))
  const make = `(() => {
    const { element } = createGuestElement({ id: 'page', partition: 'pages' })
    element.style = 'display:block;width:300px;height:200px'
    slot.append(element)
  })()`
  const [guest] = await Promise.all([desktop.capabilities.guests!.claim(window, 'page'), window.run(make)])
  const entry = createEntry('printing')
  entry.shown = true
  bindGuest(entry, guest, silentLogger)
  await guest.load(`http://localhost:${site.port}/`)
  await vi.waitFor(() => expect(guest.state().title).toBe('Ticket'))
  const run = async (expression: string) =>
    ((await guest.command('Runtime.evaluate', { expression, awaitPromise: true })) as { result: { value: unknown } }).result.value
  const printsBy = (script: string) => run(`printed = 0; ${script}; new Promise((next) => setTimeout(() => next(printed), 500))`)

  expect(await printsBy(`document.execCommand('Print')`)).toBe(0)
  presses.note('printing', { by: 'person', at: Date.now() })
  expect(await printsBy(`document.execCommand('print'); document.execCommand('print'); print()`)).toBe(1)
})
