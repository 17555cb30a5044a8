// How much syncing and saving slow down a key press near the end of a long document, and how quickly another program's text appears.
process.env.NODE_ENV = 'production'
import { chromium } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { measure } from '../../../../../tests/bench/measure.ts'

/**
 * Static imports run before the assignment to `NODE_ENV`, whatever their place. This one runs
 * after it.
 */
const { default: serveScenes } = await import('../../../../../tests/browser/serve-scenes.ts')
let scenes = { address: '', browser: '' }
/**
 * The server passes its addresses to `provide`, which stores them in `scenes` for the lines below.
 */
const stop = await serveScenes({ provide: (_: string, value: typeof scenes) => (scenes = value) } as unknown as TestProject)
const browser = await chromium.connect(scenes.browser)
const file = 'src/client/features/documents/markdown-editor/markdown-editor.bench-scenes.tsx'
const open = async (name: string) => {
  const page = await browser.newPage()
  await page.goto(`${scenes.address}/scene?${new URLSearchParams({ file, name, theme: 'light' })}`)
  await page.locator('.ProseMirror p').first().waitFor({ timeout: 60_000 })
  // The first call chooses the page's function, and the second one runs it and returns its
  // milliseconds.
  return (what: 'type' | 'write') => async () => {
    // A page in the background may get no animation frames, and both functions wait for them.
    await page.bringToFront()
    return (await page.evaluate(`${what}()`)) as number
  }
}

try {
  const [ours, floor] = [await open('LiveFile'), await open('BareEditor')]
  await measure({
    name: 'forty key presses to their letters near the end of 300 KB of Markdown, against the editor’s library alone',
    ours: ours('type'),
    floor: floor('type'),
    atMost: 1,
    runs: 3,
  })
  // The bare editor reads the text only once, so `write` would never end there. Typing serves as
  // the measure instead.
  await measure({
    name: 'a word that another program writes into 300 KB of Markdown, against the forty key presses of the library',
    ours: ours('write'),
    floor: floor('type'),
    atMost: 0.25,
    runs: 3,
  })
} finally {
  await browser.close()
  await stop()
}
