// How long it takes from typing a letter into the search until the list shows the results, among ten thousand chats.
process.env.NODE_ENV = 'production'
import { chromium, type Page } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { measure, median } from '../../../../../tests/bench/measure.ts'

/**
 * This is imported dynamically so that it loads after `NODE_ENV` is set. A static import would be
 * hoisted above that assignment.
 */
const { default: serveScenes } = await import('../../../../../tests/browser/serve-scenes.ts')
let scenes = { address: '', browser: '' }
const stop = await serveScenes({ provide: (_: string, value: typeof scenes) => (scenes = value) } as unknown as TestProject)
const browser = await chromium.connect(scenes.browser)
const file = 'src/client/features/chat/list/chat-list.scenes.tsx'

async function open(name: string): Promise<Page> {
  const page = await browser.newPage()
  await page.goto(`${scenes.address}/scene?${new URLSearchParams({ file, name, theme: 'light' })}`)
  await page.getByRole('button', { name: 'Search chats' }).click()
  await page.getByRole('combobox', { name: 'Search chats' }).waitFor()
  // Times are taken inside the page, so the trip between Playwright and the browser isn't counted.
  await page.evaluate(() => {
    const times: number[] = []
    Object.assign(window, { times })
    let pressed = 0
    document.addEventListener('keydown', (event) => (pressed = event.timeStamp), true)
    const changed = () => {
      // Only the first change after a key counts. For a key at 1000 ms and changes at 1012 and
      // 1020, 12 is recorded, and the second finds `pressed` at 0.
      if (pressed) times.push(performance.now() - pressed)
      pressed = 0
    }
    const aside = document.querySelector('aside')
    if (aside) new MutationObserver(changed).observe(aside, { attributeFilter: ['aria-setsize'], childList: true, subtree: true })
  })
  return page
}

/** Each letter reduces the number of chats. */
async function search(page: Page): Promise<number> {
  await page.bringToFront()
  await page.keyboard.type('number 9876', { delay: 60 })
  // `splice(0)` returns the times and empties the list, so each run starts without those of the
  // last.
  const took = median(await page.evaluate(() => (window as unknown as { times: number[] }).times.splice(0)))
  await page.getByRole('combobox', { name: 'Search chats' }).fill('')
  // Clearing the field changes the list too, so whatever that recorded is thrown away.
  await page.evaluate(() => (window as unknown as { times: number[] }).times.splice(0))
  return took
}

try {
  const many = await open('ManyChats')
  const few = await open('FewChats')
  await measure({
    name: 'a letter of a search to its result in a list of 10,000 chats, against one of 100',
    ours: () => search(many),
    floor: () => search(few),
    atMost: 2,
    runs: 5,
  })
} finally {
  // Runs after a failed measurement too, so that neither the browser nor the server is left
  // running.
  await browser.close()
  await stop()
}
