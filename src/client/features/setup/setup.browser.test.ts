/*
 * Runs setup in a real browser, one scene per test, and acts through roles and visible text as a
 * person would. The page's `script` object stands in for the rest of the app: tests use it to
 * change facts and to give the answers that setup waits for. It also logs what setup asked for,
 * and most tests end by comparing that log in full, so a repeated or unexpected request fails
 * them.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'
import type { SetupScript } from './setup.scenes.tsx'

/**
 * Exists only in the browser page, so it can be used only inside `page.evaluate` callbacks.
 */
declare const script: SetupScript

const title = (page: Page) => page.getByRole('heading', { level: 1 })
/**
 * Leaves out the log's first entry. The result is a copy from that moment, so a check on something
 * still under way has to poll.
 */
const asked = (page: Page) => page.evaluate(() => script.asked.slice(1))

test('a sign-in keeps its page while the facts remove the step, and then setup continues once', async () => {
  const page = await openScene(import.meta.url, 'Account')
  await page.getByRole('button', { name: 'Continue with Google' }).click()
  await expect.poll(() => asked(page)).toEqual(['sign in'])
  await page.evaluate(() => script.setFacts({ hasTesselwickAccount: true }))
  // The heading is already there, so checking at once would pass before the page had time to react
  // to the new facts.
  await page.waitForTimeout(100)
  expect(await page.getByRole('heading', { name: 'Add a free Tesselwick account' }).count()).toBe(1)
  // If the main process has left a step, the person can't go back to it.
  await expect.poll(() => page.getByRole('button', { name: 'Back' }).count()).toBe(0)
  await page.evaluate(() => script.signedIn())
  await page.getByRole('heading', { name: 'Pick a theme' }).waitFor()
  // Both the changed facts and the finished sign-in could move setup on. A single `answer account`
  // shows that it happened once.
  expect(await asked(page)).toEqual(['sign in', 'answer account'])
})

test('the pages in the first picture fly into the folder, starting exactly where they were, at any zoom', async () => {
  const page = await openScene(import.meta.url, 'ZoomedFirstLaunch', { size: { width: 1280, height: 900 } })
  await page.getByRole('button', { name: 'Get started' }).waitFor()
  // Lets the first picture's entrance end, as its last page only starts after 380 ms, so that the
  // places are measured at rest.
  await page.waitForTimeout(1200)
  // Everything up to the measurement runs in one call, because a flight lasts 650 ms and would
  // move on during round trips to the test.
  const moved = await page.evaluate(async () => {
    const pieces = () => Array.from(document.querySelectorAll<HTMLElement>('[data-hero-piece]'))
    // Compares centres, because turning or scaling a piece about its centre leaves that point in
    // place.
    const boxes = (from: HTMLElement[]) =>
      Object.fromEntries(
        from.map((piece) => {
          const { height, width, x, y } = piece.getBoundingClientRect()
          return [piece.dataset.heroPiece ?? '', { x: x + width / 2, y: y + height / 2, width }] as const
        }),
      )
    const before = pieces()
    const places = boxes(before)
    Array.from(document.querySelectorAll('button'))
      .find(({ textContent }) => textContent === 'Get started')
      ?.click()
    // The observer is set up in the same task as the click. Its callback runs before the next
    // paint, when the new picture's layout effect has already started the flights.
    await new Promise((resolve) => {
      new MutationObserver((_, observer) => {
        // Other changes to the page don't alter the number of pieces, so they are ignored.
        if (pieces().length === before.length) return
        observer.disconnect()
        resolve(undefined)
      }).observe(document.body, { childList: true, subtree: true })
    })
    const arriving = pieces().filter((piece) => !before.includes(piece))
    for (const piece of arriving)
      for (const flight of piece.getAnimations()) {
        flight.pause()
        // At time 0 a delayed flight still shows its first frame, because it fills backwards. So
        // the later pieces of the stagger are measured at their start too.
        flight.currentTime = 0
      }
    // A rotated piece looks wider than it is. Only the mark isn't rotated.
    const starts = boxes(arriving)
    return {
      off: Object.entries(starts).map(([name, { width, x, y }]) => {
        const from = places[name]
        return Math.max(Math.abs(x - from.x), Math.abs(y - from.y), name === 'mark' ? Math.abs(width - from.width) : 0)
      }),
      twice: before.filter((piece) => starts[piece.dataset.heroPiece ?? ''] && getComputedStyle(piece).visibility !== 'hidden').length,
    }
  })
  // The sheet, chart, page, doc and mark. This also matters for the next check, since the maximum
  // of an empty list is -Infinity and would pass.
  expect(moved.off).toHaveLength(5)
  expect(Math.max(...moved.off)).toBeLessThan(1)
  expect(moved.twice).toBe(0)
})

test('the folder is what the person chose: a new one among other files, an old one, or their home if Documents is locked', async () => {
  const page = await openScene(import.meta.url, 'LockedDocuments')
  await page.getByRole('button', { name: 'Get started' }).focus()
  // Holding the key down doesn't skip pages: each needs its own key press.
  for (let repeats = 0; repeats < 10; repeats++) {
    // Pressing a key again without releasing it sends a repeat, as a held key does.
    await page.keyboard.down('Enter')
    await page.waitForTimeout(30)
  }
  await page.keyboard.up('Enter')
  const location = page.getByRole('region', { name: 'Location' })
  await location.getByText('Documents is locked').waitFor()
  await location.getByRole('button', { name: 'Change' }).click()
  // An Enter by reflex doesn't open the folder's other files to agents.
  const make = page.getByRole('alertdialog').getByRole('button', { name: 'Make folder' })
  // The key goes to whatever has focus, so the press has to wait until the dialog has moved focus
  // to this button.
  await expect.poll(() => make.evaluate((button) => button === document.activeElement)).toBe(true)
  await page.keyboard.press('Enter')
  await expect.poll(() => location.textContent()).toContain('Choir')
  await page.evaluate(() => script.setPicked('/disk/Tesselwick'))
  await page.getByRole('button', { name: 'I already have a Tesselwick folder' }).click()
  await location.getByText('Tesselwick folder with 12 chats').waitFor()
  // The answer is set before the click that asks for it. The folder can't be opened this time, so
  // the question about a move or a copy comes up again on the second try.
  await page.evaluate(() => script.setPlaceAnswer({ kind: 'unreachable', reason: 'damaged' }))
  await page.getByRole('button', { name: 'Open folder' }).click()
  await page.getByText('Was “Choir” moved here, or is this a copy?').waitFor()
  await page.getByRole('button', { name: 'I moved it' }).click()
  await page.getByText('is damaged or hasn’t fully synced').waitFor()
  await page.evaluate(() => script.setPlaceAnswer({ kind: 'on-next-launch' }))
  await page.getByRole('button', { name: 'Open folder' }).click()
  await page.getByRole('button', { name: 'It’s a copy' }).click()
  // This app can't restart itself.
  await page.getByRole('button', { name: 'Quit Tesselwick' }).waitFor()
  expect(await asked(page)).toEqual(['place /disk/Tesselwick moved', 'place /disk/Tesselwick'])
})

test('Back and Not now move through the steps, the theme applies at once, and the app appears after the last one', async () => {
  const page = await openScene(import.meta.url, 'WithoutAI', { reducedMotion: true })
  await page.getByText('One is running here, with 4 models').waitFor()
  // The second click must not answer the step that comes next. The log at the end shows this, with
  // one `answer ai` before `back look`.
  await page.getByRole('button', { name: 'Not now' }).dblclick()
  // If a page left without an animation, it would cover the next one until its time is up.
  const isStuck = (leaving: Element[]) => leaving.some((frame) => getComputedStyle(frame).animationName === 'none')
  expect(await page.locator('[data-setup-leaving]').evaluateAll(isStuck)).toBe(false)
  await page.getByRole('heading', { name: 'Pick a theme' }).waitFor()
  await page.getByRole('button', { name: 'Back' }).click()
  await page.getByRole('heading', { name: 'Connect an AI model' }).waitFor()
  await page.getByRole('button', { name: 'Not now' }).click()
  await page.getByRole('radio', { name: 'Light' }).press('ArrowRight')
  await expect.poll(() => page.evaluate(() => document.documentElement.className)).toContain('dark')
  // Playwright waits until a button can receive the click. While setup lies over the app, the
  // click times out and the catch turns that into `covered`.
  expect(
    await page
      .getByRole('button', { name: 'The app' })
      .click({ timeout: 300 })
      .catch(() => 'covered'),
  ).toBe('covered')
  await page.getByRole('button', { name: 'Continue' }).click()
  await page.getByRole('heading', { name: 'One thing is left' }).waitFor()
  await page.getByRole('button', { name: 'Open Tesselwick' }).click()
  await page.getByRole('button', { name: 'The app' }).click()
  await expect.poll(() => title(page).count()).toBe(0)
  expect(await asked(page)).toEqual(['answer ai', 'back look', 'answer ai', 'theme dark', 'finish'])
})

test('notifications are confirmed when the person clicks one', async () => {
  const page = await openScene(import.meta.url, 'Notifications')
  await page.getByRole('button', { name: 'Turn on' }).click()
  await page.getByText('Notifications are on').waitFor()
  await page.getByRole('button', { name: 'Continue' }).click()
  // Turning notifications on isn't in the log. Only Continue answers the step.
  await expect.poll(() => asked(page)).toEqual(['answer notifications'])
})

test('an unusable subscription says why, with every way to continue, and a usable one offers its own models', async () => {
  const page = await openScene(import.meta.url, 'WithoutAI')
  await page.getByRole('button', { name: 'Sign in to an account' }).click()
  const signIn = page.getByRole('button', { name: 'Sign in to ChatGPT' })
  await signIn.click()
  await page.getByRole('heading', { name: 'Finish signing in to ChatGPT' }).waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await signIn.click()
  await page.getByRole('heading', { name: 'Finish signing in to ChatGPT' }).waitFor()
  // Sign in, cancel and sign in again make three entries. Waiting for the third ensures that a
  // sign-in is pending before the script answers it.
  await expect.poll(async () => (await asked(page)).length).toBe(3)
  await page.evaluate(() => script.comeBack({ kind: 'no-plan' }))
  await page.getByRole('heading', { name: 'Your ChatGPT account doesn’t have a paid plan' }).waitFor()
  // `allTextContents` reads once without waiting, so the page change gets time to finish first.
  await page.waitForTimeout(500)
  expect(await page.getByRole('main').getByRole('button').allTextContents()).toEqual([
    'Sign in',
    'Sign in',
    'Use a key instead',
    'Try again',
  ])
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(async () => (await asked(page)).length).toBe(5)
  await page.evaluate(() => script.comeBack({ kind: 'ready' }))
  await page.getByRole('heading', { name: 'Pick your main ChatGPT model' }).waitFor()
  // Each completed attempt logs this pair: once for the account without a plan, and once for the
  // usable one.
  const again = ['sign in to ChatGPT', 'check chatgpt']
  expect(await asked(page)).toEqual(['sign in to ChatGPT', 'cancel ChatGPT', ...again, ...again, 'answer ai'])
})
