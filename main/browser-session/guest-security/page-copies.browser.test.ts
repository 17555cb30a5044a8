import type { OwnWindow } from '@tesselwick/desktop/chromium/app-window.ts'
import { expect, test, vi } from 'vitest'
import { openGuestPage } from './guest-page.fixture.ts'
import { letPagesCopy } from './page-copies.ts'

const PAGE = `<title>Recipe</title><body style="margin:0"><script>
  const tell = (copying) => copying.then(() => 'copied', String).then((said) => (document.title = said))
  const picture = async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 3, height: 2 })
    // The browser forgets a press after 5 s.
    await new Promise((resolve) => setTimeout(resolve, 5500))
    return new Promise((resolve) => canvas.toBlob(resolve))
  }
  const button = (left, copy) => {
    const made = Object.assign(document.createElement('button'), { onclick: () => tell(copy()) })
    made.style = 'position:absolute;top:0;width:90px;height:90px;left:' + left + 'px'
    document.body.append(made)
  }
  button(0, () => navigator.clipboard.writeText('200 g flour – ½ egg'))
  button(100, () => navigator.clipboard.write([new ClipboardItem({ 'image/png': picture() })]))
  button(200, () => navigator.clipboard.readText())
</script>`

test('the “Copy” buttons of a page work for the person, and for nobody else', async () => {
  const { entry, guest, window } = await openGuestPage('tab', PAGE, letPagesCopy)
  await vi.waitFor(() => expect(guest.state().title).toBe('Recipe'))

  const top = Number(await window.run('slot.getBoundingClientRect().top'))
  const title = async () =>
    ((await guest.command('Runtime.evaluate', { expression: 'document.title' })) as { result: { value: string } }).result.value
  /** Returns what the page says after a press by the person. */
  async function press(x: number) {
    await guest.command('Runtime.evaluate', { expression: `document.title = 'pressed'` })
    return vi.waitFor(async () => {
      // The browser drops clicks on a page that it hasn't drawn yet, so people click again.
      for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased'] as const)
        await (window as OwnWindow).session.send('Input.dispatchMouseEvent', { type, x, y: top + 50, button: 'left', clickCount: 1 })
      await expect.poll(title, { timeout: 5000 }).not.toBe('pressed')
      return title()
    })
  }
  const onClipboard = () => window.run(`navigator.clipboard.read().then(([item]) => item.types.join())`)

  expect(await press(50)).toBe('copied')
  expect(await window.run('navigator.clipboard.readText()')).toBe('200 g flour – ½ egg')
  expect(await press(150)).toBe('copied')
  expect(await onClipboard()).toBe('image/png')
  expect(await press(250)).toContain('Read permission denied')

  // A press by an agent, in a page that the person has used just now.
  const said = async () => {
    const expression = `tell(navigator.clipboard.writeText('by an agent'))`
    const asked = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
    return ((await guest.command('Runtime.evaluate', asked)) as { result: { value: string } }).result.value
  }
  entry.lastAgentCommandAt = Date.now()
  expect(await said()).toContain('NotAllowedError')
  entry.lastAgentCommandAt = 0
  entry.shown = false
  expect(await said()).toContain('NotAllowedError')
  entry.shown = true
  expect(await said()).toBe('copied')

  // The person has gone on to another field, where they may copy something themselves.
  await window.run(`void slot.parentElement.appendChild(document.createElement('input')).focus()`)
  await vi.waitFor(() => expect(guest.state().hasFocus).toBe(false))
  expect(await said()).toContain('NotAllowedError')
})
