// How much highlighting, syncing and saving a long file slows down each key press.
process.env.NODE_ENV = 'production'
import { chromium } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { measure } from '../../../../../tests/bench/measure.ts'

/**
 * Static imports would run before the assignment to `NODE_ENV` above, so this module is loaded
 * afterwards.
 */
const { default: serveScenes } = await import('../../../../../tests/browser/serve-scenes.ts')
let scenes = { address: '', browser: '' }
const stop = await serveScenes({ provide: (_: string, value: typeof scenes) => (scenes = value) } as unknown as TestProject)
const browser = await chromium.connect(scenes.browser)
const file = 'src/client/features/documents/code-editor/code-editor.bench-scenes.tsx'
const open = async (name: string) => {
  const page = await browser.newPage()
  await page.goto(`${scenes.address}/scene?${new URLSearchParams({ file, name, theme: 'light' })}`)
  await page.locator('.cm-line').first().waitFor()
  // Both scenes stay open in one browser. A page in the background may get no animation frames,
  // and `type` waits for one after each key.
  return async () => {
    await page.bringToFront()
    return (await page.evaluate('type()')) as number
  }
}

try {
  await measure({
    name: 'sixty key presses to their letters in 5 MB of code, against the editor’s library alone',
    ours: await open('LiveFile'),
    floor: await open('BareEditor'),
    atMost: 2.5,
    runs: 3,
  })
} finally {
  await browser.close()
  await stop()
}
