/*
 * Runs the `Asked` scene in a browser and reads the answers from its output element. The first two
 * tests cover the order of questions and their keys. The others ask as a page would, and check
 * that typing and clicking already under way give no answer, while a deliberate click on a button
 * still does.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('the app’s questions appear one after another, Return gives the named answer, and Escape the harmless one, which is never highlighted', async () => {
  const page = await openScene(import.meta.url, 'Asked')
  const title = () => page.getByRole('alertdialog').getByRole('heading').textContent()
  await page.getByRole('button', { name: 'Ask' }).click()
  expect(await title()).toBe('First?')
  // Polled, because the dialog loads late and takes the focus after it is drawn.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Cancel')
  const looks = page.getByRole('alertdialog').getByRole('button')
  // The buttons are Cancel and Quit. Cancel is what Escape answers, so it has the outline although
  // it is the default button.
  expect(await looks.evaluateAll((buttons) => buttons.map(({ dataset }) => dataset.variant))).toEqual(['outline', 'default'])
  await page.keyboard.press('Enter')
  await expect.poll(title).toBe('Second?')
  await page.keyboard.press('Escape')
  await expect.poll(() => page.locator('output').textContent()).toBe('First? Cancel, Second? Cancel')
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0)
})

test('a question that arrives while another is open does not change that', async () => {
  const page = await openScene(import.meta.url, 'Asked')
  await page.evaluate(`ask('Open the link?', 'Always')`)
  await page.getByRole('checkbox').click()
  await page.evaluate(`ask('Quit?')`)
  // Gives the second question time to appear, in case it would replace the first.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 100)))
  await page.getByRole('button', { name: 'Cancel' }).click()
  // The scene joins the values of the answer, so { button: 'Cancel', isChecked: true } reads
  // 'Cancel,true'.
  await expect.poll(() => page.locator('output').textContent()).toBe('Open the link? Cancel,true')
})

test('the Enter that ends a sentence begun before a page’s question does not answer it', async () => {
  const page = await openScene(import.meta.url, 'Asked')
  const pressed = await page.evaluate(async () => {
    // Returns false if a listener prevented the key, and true if it was let through. A dispatched
    // key clicks no button by itself, so this result is what the test compares.
    const press = (key: string) =>
      document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    const type = async () => {
      for (let letters = 0; letters < 16; letters++) {
        press('a')
        await new Promise((next) => setTimeout(next, 50))
      }
    }
    ;(globalThis as unknown as { ask: (...question: unknown[]) => void }).ask('Open Harbour?', undefined, true)
    // Typing must begin inside the dialog, so wait until it has the focus.
    while (!document.querySelector('[role=alertdialog]')?.contains(document.activeElement)) await new Promise(requestAnimationFrame)
    // Sixteen letters with 50 ms after each take at least 800 ms. That is longer than the 600 ms
    // pause below, so the time since the question opened is not enough to let Enter through.
    await type()
    const atOnce = press('Enter')
    await new Promise((next) => setTimeout(next, 600))
    return [atOnce, press('Enter')]
  })
  expect(pressed).toEqual([false, true])
})

test('typing does not answer a question from a page', async () => {
  const page = await openScene(import.meta.url, 'Asked')
  await page.evaluate(`ask('Open Harbour?', undefined, true)`)
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Open Harbour?')
  await page.keyboard.press('Escape')
  // Typing begins after a pause, with the focus still on the heading, where neither a space nor
  // Enter presses a button.
  await page.waitForTimeout(600)
  await page.keyboard.type('to the harbour ')
  await page.keyboard.press('Enter')
  expect(await page.locator('output').textContent()).toBe('')
  await page.getByRole('button', { name: 'Quit' }).click()
  await expect.poll(() => page.locator('output').textContent()).toBe('Open Harbour? Quit')
})

test('whoever clicks on and on through a question from a page does not answer it', async () => {
  const page = await openScene(import.meta.url, 'Asked')
  await page.evaluate(async () => {
    ;(globalThis as unknown as { ask: (...question: unknown[]) => void }).ask('Open Harbour?', undefined, true)
    let button: Element | undefined
    // The last button is Quit, the one that must not be pressed by accident. It does not exist
    // until the dialog has loaded.
    while (!(button = [...document.querySelectorAll('[role=alertdialog] button')].at(-1))) await new Promise(requestAnimationFrame)
    const shownAt = performance.now()
    for (let clicks = 0; clicks < 8; clicks++)
      for (const type of ['pointerdown', 'click']) {
        const event = new PointerEvent(type, { bubbles: true, cancelable: true, detail: 1 })
        // The events claim to be 300 ms apart, from 0 to 2100 ms after the question was shown,
        // without the test having to wait that long.
        button.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: shownAt + clicks * 300 }))
      }
  })
  expect(await page.locator('output').textContent()).toBe('')
  await page.getByRole('button', { name: 'Quit' }).click()
  await expect.poll(() => page.locator('output').textContent()).toBe('Open Harbour? Quit')
})
