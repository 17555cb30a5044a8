/**
 * Opens a piece of the interface in a real browser, so that a test can click, type and measure as a person would.
 *
 * Beside `menu.tsx` write the scenes, plain exported components, in `menu.scenes.tsx`:
 *
 *     export const FileMenu = () => <Menu>…</Menu>
 *
 * and the test in `menu.browser.test.ts`:
 *
 *     import { expect, test } from 'vitest'
 *     import { openScene } from '../../../../tests/browser/open-scene.ts'
 *
 *     test('the menu opens from the keyboard', async () => {
 *       const page = await openScene(import.meta.url, 'FileMenu')
 *       await page.keyboard.press('Tab')
 *       await page.keyboard.press('Enter')
 *       expect(await page.getByRole('menuitem').allTextContents()).toEqual(['Open', 'Rename'])
 *     })
 *
 * Run it with `vitest run src/client/components/ui/menu.browser.test.ts`. `page` is Playwright's; it closes by itself.
 * The app's styles and its content security policy are in force. An error in the page fails the test.
 */
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Browser, type Page } from 'playwright-core'
import { inject, onTestFinished } from 'vitest'

export type SceneOptions = {
  theme?: 'light' | 'dark'
  /** The page's size in CSS pixels, 1200 by 800 unless given. */
  size?: { width: number; height: number }
  reducedMotion?: boolean
  /** Scenes of another file than the test's own, from the test's folder. */
  file?: string
  /** Errors in the page that belong to the test. */
  expectedErrors?: RegExp
}

const root = path.resolve(import.meta.dirname, '../..')
const DRAWN_WITHIN_MS = 25_000
let browser: Promise<Browser> | undefined

export async function openScene(testFile: string, name: string, options: SceneOptions = {}): Promise<Page> {
  const { address, browser: endpoint } = inject('scenes')
  browser ??= chromium.connect(endpoint)
  const context = await (
    await browser
  ).newContext({
    viewport: options.size ?? { width: 1200, height: 800 },
    colorScheme: options.theme ?? 'light',
    reducedMotion: options.reducedMotion ? 'reduce' : 'no-preference',
  })
  const page = await context.newPage()
  page.setDefaultTimeout(10_000)
  // The first scene of a run has its scripts made as it loads them.
  page.setDefaultNavigationTimeout(DRAWN_WITHIN_MS)
  const errors: string[] = []
  page.on('pageerror', (error) => errors.push(error.stack ?? error.message))
  page.on('console', (message) => {
    if (message.type() === 'error') errors.push(message.text())
  })
  onTestFinished(async () => {
    await context.close()
    const surprising = errors.filter((error) => !options.expectedErrors?.test(error))
    if (surprising.length) throw new Error(`The page reported:\n${surprising.join('\n')}`)
  })

  const test = fileURLToPath(testFile)
  const file = options.file ? path.resolve(path.dirname(test), options.file) : test.replace(/\.browser\.test\.tsx?$/, '.scenes.tsx')
  const query = new URLSearchParams({
    file: path.relative(root, file).split(path.sep).join('/'),
    name,
    theme: options.theme ?? 'light',
  })
  const answer = await page.goto(`${address}/scene?${query}`, { timeout: 0 })
  if (!answer?.ok()) throw new Error(`The scenes could not be built.\n${await answer?.text()}`)
  await page.waitForSelector('html[data-staged] #root > *', { state: 'attached', timeout: DRAWN_WITHIN_MS }).catch((error: unknown) => {
    throw new Error(`The scene "${name}" was not drawn.\n${errors.join('\n')}`, { cause: error })
  })
  return page
}
