// How long a letter takes from the key to the screen, in a long message with links, paths and lists.
process.env.NODE_ENV = 'production'
import { chromium, type Page } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { measure, median } from '../../../../tests/bench/measure.ts'

/**
 * Static imports run before the first statement; this one waits, so the module loads with
 * `NODE_ENV` already set.
 */
const { default: serveScenes } = await import('../../../../tests/browser/serve-scenes.ts')
let scenes = { address: '', browser: '' }
/**
 * `provide` fills `scenes`, so this must finish before the browser's address is read below.
 */
const stop = await serveScenes({ provide: (_: string, value: typeof scenes) => (scenes = value) } as unknown as TestProject)
const browser = await chromium.connect(scenes.browser)
const file = 'src/client/components/composer/composer.scenes.tsx'
const LINES = Array.from(
  { length: 60 },
  (_, line) => `${line + 1}. Compare /home/ann/Tour ${line}/budget.xlsx with https://hostel.test/rooms/${line} and say what changed`,
)

async function open(name: string): Promise<Page> {
  const page = await browser.newPage()
  await page.goto(`${scenes.address}/scene?${new URLSearchParams({ file, name, theme: 'light' })}`)
  const field = page.getByRole('textbox', { name: 'Message' })
  await field.click()
  // The long text goes in before the key listener exists, so these presses leave no times behind.
  for (const line of LINES) {
    await page.keyboard.insertText(line)
    await page.keyboard.press('Shift+Enter')
  }
  await page.evaluate(() => {
    const times: number[] = []
    Object.assign(window, { times })
    const painted = new MessageChannel()
    let pressed = 0
    painted.port1.addEventListener('message', () => times.push(performance.now() - pressed))
    painted.port1.start()
    // The message comes once the frame with the letter has been handed over.
    const drawn = () => painted.port2.postMessage(null)
    const onKey = (event: KeyboardEvent) => {
      // The event's own time shares a clock with `performance.now()`, so a wait before this
      // handler counts too.
      pressed = event.timeStamp
      requestAnimationFrame(drawn)
    }
    // Capturing on the document runs this ahead of the field's own key handlers.
    document.addEventListener('keydown', onKey, true)
  })
  return page
}

async function type(page: Page): Promise<number> {
  // A page in the background may get no animation frames, and both pages share one browser.
  await page.bringToFront()
  await page.keyboard.type('the price of each room ', { delay: 23 })
  // `splice(0)` empties the list as it reads it, so a run's median covers only its own 23 key
  // presses. The words stay in the field, which grows with each run.
  return median(await page.evaluate(() => (window as unknown as { times: number[] }).times.splice(0)))
}

try {
  const ours = await open('Reply')
  const floor = await open('PlainField')
  await measure({
    name: 'a key press to its drawn letter in a message of 60 lines, against a plain field',
    ours: () => type(ours),
    floor: () => type(floor),
    atMost: 2,
    runs: 5,
  })
} finally {
  // Also reached when a page fails to open or the measurement throws, so browser and server don't
  // outlive the run.
  await browser.close()
  await stop()
}
