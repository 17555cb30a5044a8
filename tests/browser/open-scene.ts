/**
 * Opens a part of the interface in a real browser, where a test can click, type and measure.
 *
 * To test `menu.tsx`, write scenes in `menu.scenes.tsx`. A scene is an exported component:
 *
 *     export const FileMenu = () => <Menu>…</Menu>
 *
 * Write the test in `menu.browser.test.ts`:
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
 * Run it with `vitest run src/client/components/ui/menu.browser.test.ts`. `page` is a Playwright page and closes by itself.
 * Loading a scene takes much longer than most tests. If tests don't change variables in its modules, use `sharedScene`, which draws the
 * scene again in the previous test's page.
 * The app's styles and content security policy apply. An error in the page fails the test.
 */
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Browser, type BrowserContext, type ConsoleMessage, type Page } from 'playwright-core'
import { inject, onTestFinished } from 'vitest'

export type SceneOptions = {
  theme?: 'light' | 'dark'
  /** The page's size in CSS pixels. The default is 1200 by 800. */
  size?: { width: number; height: number }
  reducedMotion?: boolean
  /** A file with scenes other than the test's own, relative to the test's folder. */
  file?: string
  /** The scene's modules read its name, so no other scene can be drawn in its page. */
  isNameRead?: boolean
  /** Errors in the page that the test expects. */
  expectedErrors?: RegExp
}

const root = path.resolve(import.meta.dirname, '../..')
const DRAWN_WITHIN_MS = 25_000
const STAGED = 'html[data-staged] #root > *'
// Wait here until the scenes are built, so that this doesn't count towards a test's time limit.
await fetch(`${inject('scenes').address}/built`)
let browser: Promise<Browser> | undefined
let shared: BrowserContext | undefined
/** Contexts that can't be reused, because a test has replaced the clock or has failed. */
const spoiled = new WeakSet<BrowserContext>()

/** Many scenes share a context, because it keeps compiled scripts. What the previous scene stored is deleted. */
async function contextFor(address: string): Promise<BrowserContext> {
  browser ??= chromium.connect(inject('scenes').browser)
  if (shared && (spoiled.has(shared) || shared.pages().length > 1)) {
    // More scenes in one test act as windows of the same person, so they share the context.
    if (!spoiled.has(shared)) return shared
    await shared.close()
    shared = undefined
  }
  if (!shared) {
    const made = await (await browser).newContext()
    // The oldest browser with which the app starts doesn't have these.
    await made.addInitScript(() => {
      for (const { prototype } of [Map, WeakMap])
        for (const name of ['getOrInsert', 'getOrInsertComputed']) Reflect.deleteProperty(prototype, name)
    })
    for (const name of ['fastForward', 'install', 'pauseAt', 'resume', 'runFor', 'setFixedTime', 'setSystemTime'] as const) {
      const own = made.clock[name].bind(made.clock) as (...given: unknown[]) => Promise<void>
      Object.assign(made.clock, {
        [name](...given: unknown[]) {
          spoiled.add(made)
          return own(...given)
        },
      })
    }
    shared = made
    await (await made.newPage()).goto(`${address}/resting`)
    return made
  }
  await shared.clearPermissions()
  return shared
}

/** The page that `sharedScene` keeps between tests, until another scene is opened. */
let kept: { key: string; page: Page; isInUse: boolean } | undefined

/**
 * Like `openScene`, but reuses the previous test's page if that was shared too and showed a scene of the same file. Components are drawn
 * again, and stored data is deleted, but variables in modules stay as the previous test left them.
 */
export async function sharedScene(testFile: string, name: string, options: SceneOptions = {}): Promise<Page> {
  const key = JSON.stringify([testFile, options.file, options.theme, options.isNameRead && name])
  if (kept?.key === key && !kept.isInUse && !kept.page.isClosed() && !spoiled.has(kept.page.context())) {
    const { page } = kept
    await fit(page, options)
    watch(page, options, true)
    await page.mouse.move(0, 0)
    await page.evaluate((next) => {
      getSelection()?.removeAllRanges()
      localStorage.clear()
      sessionStorage.clear()
      window.stageAgain(next)
    }, name)
    await page.waitForSelector(STAGED, { state: 'attached' })
    kept.isInUse = true
    return page
  }
  const page = await open(testFile, name, options, true)
  kept = { key, page, isInUse: true }
  return page
}

export const openScene = (testFile: string, name: string, options: SceneOptions = {}): Promise<Page> => open(testFile, name, options, false)

async function fit(page: Page, options: SceneOptions) {
  await page.setViewportSize(options.size ?? { width: 1200, height: 800 })
  await page.emulateMedia({
    colorScheme: options.theme ?? 'light',
    reducedMotion: options.reducedMotion ? 'reduce' : 'no-preference',
  })
}

/** Fails the test if its page has errors. Closes the page afterwards, unless the next test may reuse it. */
function watch(page: Page, options: SceneOptions, isShared: boolean): string[] {
  const errors: string[] = []
  const onError = (error: Error) => void errors.push(error.stack ?? error.message)
  const onConsole = (message: ConsoleMessage) => {
    if (message.type() === 'error') errors.push(message.text())
  }
  page.on('pageerror', onError)
  page.on('console', onConsole)
  onTestFinished(async ({ task }) => {
    const surprising = errors.filter((error) => !options.expectedErrors?.test(error))
    if (task.result?.state === 'fail') spoiled.add(page.context())
    if (isShared && kept?.page === page && task.result?.state !== 'fail' && !surprising.length) {
      kept.isInUse = false
      page.off('pageerror', onError)
      page.off('console', onConsole)
    } else await page.close()
    if (surprising.length) throw new Error(`The page reported:\n${surprising.join('\n')}`)
  })
  return errors
}

async function open(testFile: string, name: string, options: SceneOptions, isShared: boolean): Promise<Page> {
  if (kept && !kept.isInUse) {
    await kept.page.close()
    kept = undefined
  }
  const { address } = inject('scenes')
  const context = await contextFor(address)
  // A page opened by another one starts in the same process. Playwright's own way would start a new process that the scene then leaves.
  const [page] = await Promise.all([context.waitForEvent('page'), context.pages()[0].evaluate(() => void window.open('', '', 'noopener'))])
  await fit(page, options)
  page.setDefaultTimeout(20_000)
  // The first scene of a run may have to wait until its scripts are built.
  page.setDefaultNavigationTimeout(DRAWN_WITHIN_MS)
  const errors = watch(page, options, isShared)

  const test = fileURLToPath(testFile)
  const file = options.file ? path.resolve(path.dirname(test), options.file) : test.replace(/\.browser\.test\.tsx?$/, '.scenes.tsx')
  const query = new URLSearchParams({
    file: path.relative(root, file).split(path.sep).join('/'),
    name,
    theme: options.theme ?? 'light',
  })
  if (context.pages().length === 2) {
    const storage = await context.newCDPSession(page)
    await storage.send('Storage.clearDataForOrigin', { origin: address, storageTypes: 'cookies,local_storage,indexeddb,cache_storage' })
    await storage.detach()
  }
  const answer = await page.goto(`${address}/scene?${query}`, { timeout: 0 })
  if (!answer?.ok()) throw new Error(`The scenes could not be built.\n${await answer?.text()}`)
  await page.waitForSelector(STAGED, { state: 'attached', timeout: DRAWN_WITHIN_MS }).catch((error: unknown) => {
    throw new Error(`The scene "${name}" was not drawn.\n${errors.join('\n')}`, { cause: error })
  })
  return page
}
