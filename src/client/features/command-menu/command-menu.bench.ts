// How long it takes from typing a letter into the command menu until the results appear, among ten thousand chats.
process.env.NODE_ENV = 'production'
import { chromium } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { measure, median } from '../../../../tests/bench/measure.ts'

/**
 * About 16.7 ms, the time that the median of each run is held against.
 */
const FRAME_MS = 1000 / 60
const { default: serveScenes } = await import('../../../../tests/browser/serve-scenes.ts')
let scenes = { address: '', browser: '' }
/**
 * `provide` is the one member passed here, and it stores the addresses. They are empty strings
 * until this call is done, so connecting has to wait for it.
 */
const stop = await serveScenes({ provide: (_: string, value: typeof scenes) => (scenes = value) } as unknown as TestProject)
const browser = await chromium.connect(scenes.browser)

try {
  const page = await browser.newPage()
  const file = 'src/client/features/command-menu/command-menu.scenes.tsx'
  await page.goto(`${scenes.address}/scene?${new URLSearchParams({ file, name: 'ManyChats', theme: 'light' })}`)
  await page.getByText('10000 chats').waitFor()
  await page.keyboard.press('Control+k')
  const field = page.getByRole('combobox')
  await field.waitFor()
  await page.evaluate(() => {
    const times: number[] = []
    let pressed = 0
    Object.assign(window, { times })
    // Listening in the capture phase starts the clock before the field's own handlers do their
    // work.
    addEventListener('keydown', () => (pressed = performance.now()), true)
    // Setting `pressed` back to 0 means that only the first change after a key counts. The rows
    // that the list adds a frame later give no second time.
    const changed = () => {
      if (pressed) times.push(performance.now() - pressed)
      pressed = 0
    }
    const list = document.querySelector('[role=listbox]')
    if (list) new MutationObserver(changed).observe(list, { childList: true, subtree: true })
  })
  await measure({
    name: 'a letter in the command menu to what it found among 10,000 chats, against one frame',
    async ours() {
      await page.keyboard.type('choir number 9876', { delay: 50 })
      await field.fill('')
      // `splice(0)` hands over the times and empties the array, so that the next run doesn't count
      // them again.
      return median(await page.evaluate(() => (window as unknown as { times: number[] }).times.splice(0)))
    },
    floor: () => FRAME_MS,
    atMost: 1,
    runs: 5,
  })
} finally {
  await browser.close()
  await stop()
}
