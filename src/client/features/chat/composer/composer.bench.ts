// How long a letter takes from the key press to the screen, in long messages with links, paths and lists.
process.env.NODE_ENV = 'production'
import { chromium, type Page } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { measure, median } from '../../../../../tests/bench/measure.ts'

const { default: serveScenes } = await import('../../../../../tests/browser/serve-scenes.ts')
let scenes = { address: '', browser: '' }
const stop = await serveScenes({ provide: (_: string, value: typeof scenes) => (scenes = value) } as unknown as TestProject)
const browser = await chromium.connect(scenes.browser)
const file = 'src/client/features/chat/composer/composer.scenes.tsx'
const LINES = Array.from(
  { length: 60 },
  (_, line) => `${line + 1}. Compare /home/ann/Tour ${line}/budget.xlsx with https://hostel.test/rooms/${line} and say what changed`,
)
const ADDRESSES = Array.from({ length: 600 }, (_, room) => `https://hostel.test/rooms/${room} `).join('')

async function open(name: string, lines: string[]): Promise<Page> {
  const page = await browser.newPage()
  await page.goto(`${scenes.address}/scene?${new URLSearchParams({ file, name, theme: 'light' })}`)
  const field = page.getByRole('textbox', { name: 'Message' })
  await field.click()
  for (const line of lines) {
    await page.keyboard.press('Shift+Enter')
    if (line) await page.keyboard.insertText(line)
  }
  await page.evaluate(() => {
    const times: number[] = []
    Object.assign(window, { times })
    const painted = new MessageChannel()
    let pressed = 0
    painted.port1.addEventListener('message', () => times.push(performance.now() - pressed))
    painted.port1.start()
    // The message arrives after the frame with the letter has been drawn.
    const drawn = () => painted.port2.postMessage(null)
    const onKey = (event: KeyboardEvent) => {
      pressed = event.timeStamp
      requestAnimationFrame(drawn)
    }
    document.addEventListener('keydown', onKey, true)
  })
  return page
}

async function type(page: Page): Promise<number> {
  await page.bringToFront()
  await page.keyboard.type('the price of each room ', { delay: 23 })
  return median(await page.evaluate(() => (window as unknown as { times: number[] }).times.splice(0)))
}

async function measureTyping(where: string, lines: string[], atMost: number): Promise<void> {
  const ours = await open('Reply', lines)
  const floor = await open('PlainField', lines)
  await measure({
    name: `a key press to its drawn letter in ${where}, against a plain field`,
    ours: () => type(ours),
    floor: () => type(floor),
    atMost,
    runs: 5,
  })
}

try {
  // Types on a separate line below them.
  await measureTyping('a message of 60 lines', [...LINES, ''], 2)
  await measureTyping('a line of 600 addresses', [ADDRESSES], 4)
} finally {
  await browser.close()
  await stop()
}
