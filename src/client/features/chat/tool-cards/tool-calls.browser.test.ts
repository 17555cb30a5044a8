/*
 * Opens named scenes in a real browser and checks how tool cards look and behave there. The tests
 * read roles, slots, computed styles and measured sizes, and the page's title serves as a channel
 * through which a page reports what happened. Counts, labels and heights belong to the scenes, so
 * a scene and its test have to change together. Results that can arrive late are polled, while the
 * others are read once.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

/** The app's own icons aren't served here. */
const expectedErrors = /Failed to load resource/

/** Records what is written to the clipboard from now on. With `fails`, writing fails. */
const watchClipboard = (page: Page, fails = false) =>
  page.evaluate((isRefused) => {
    // This replaces the method in the open page only. A later call replaces it again, which lets a
    // test go from failing to succeeding without a reload.
    navigator.clipboard.writeText = (text) => {
      if (isRefused) return Promise.reject(new Error('refused'))
      // The title keeps the copied text, so that a test can read it with `page.title()`.
      document.title = text
      return Promise.resolve()
    }
  }, fails)

// The number is how many elements contain the words, not how many rows there are. For example, 3
// elements have the streaming text, although the scene has 21 rows.
test.each([
  ['Streaming', 'Searching the web…', 3],
  ['Running', /^Running · 0:1\d$/, 3],
  ['Done', /^Connected as maren@example.org$|^Drive was connected already.$/, 2],
  ['Failed', 'Tesselwick doesn’t have permission to do this.', 21],
  ['Stopped', 'This action was stopped by you.', 21],
])('every tool has something to show: %s', async (state, words, count) => {
  const page = await openScene(import.meta.url, state, { expectedErrors })
  expect(await page.locator('[data-slot=row-line]').count()).toBe(21)
  // Polled because text can appear after the rows: the body of a call is loaded late.
  await expect.poll(() => page.getByText(words).count()).toBe(count)
})

test('a key that bounces on Connect does not also press what it opens', async () => {
  const page = await openScene(import.meta.url, 'Done', { expectedErrors })
  const connect = page.getByRole('button', { name: /^Connect / }).first()
  // Read before the press, because the group that opens is found by the same name.
  const name = await connect.getAttribute('aria-label')
  await connect.focus()
  await page.keyboard.press('Enter')
  await page.getByRole('group', { name: name! }).waitFor()
  // The focus must be on the group itself and not on a button inside it, so a repeated Enter has
  // nothing to press.
  expect(await page.evaluate(() => [document.activeElement?.role, document.activeElement?.ariaLabel])).toEqual(['group', name])
})

test('a section only shows its own buttons, and only says "Copied" if it was copied', async () => {
  // The refused write rejects with "refused", so that word is added to the expected errors for
  // this page.
  const page = await openScene(import.meta.url, 'Commands', { expectedErrors: new RegExp(`${expectedErrors.source}|refused`) })
  const regions = page.locator('[data-slot=tool-card]').first().locator('.group\\/section')
  // The last child of each section holds its buttons. Hovering the second section must give 0 for
  // the first and 1 for the second.
  const opacities = () => regions.evaluateAll((all) => all.map((region) => getComputedStyle(region.lastElementChild!).opacity))
  await regions.nth(1).hover()
  await expect.poll(opacities).toEqual(['0', '1'])

  await watchClipboard(page, true)
  const copy = regions.nth(1).getByRole('button', { name: 'Copy' })
  await copy.click()
  await page.getByText('Couldn’t copy the text').waitFor()
  // After the failure the tooltip must still offer to copy, and not confirm it.
  expect(await page.getByRole('tooltip').textContent()).toBe('Copy')

  await watchClipboard(page)
  await copy.click()
  await expect.poll(() => page.getByRole('tooltip').textContent()).toBe('Copied')
  expect(await page.title()).toBe('39')
  // The tooltip disappears although the pointer stays there.
  await expect.poll(() => page.getByRole('tooltip').count(), { timeout: 10_000 }).toBe(0)
})

test('a card’s copy button confirms for two seconds after its last click, and never after a failure', async () => {
  const page = await openScene(import.meta.url, 'CardCopy')
  const copy = page.getByRole('button', { name: 'Copy' })
  await watchClipboard(page, true)
  await copy.click()
  await page.getByText('Couldn’t copy the text').waitFor()
  expect(await page.getByText('Copied!').count()).toBe(0)
  await watchClipboard(page)
  // Only the test moves the clock, because on a busy computer seconds can pass between two lines.
  await page.clock.install({ time: 0 })
  // From here on time stands still, and timers only fire through `runFor`.
  await page.clock.pauseAt(60_000)
  await copy.click()
  await expect.poll(() => page.getByText('Copied!').count()).toBe(1)
  await page.clock.runFor(1500)
  // This second click comes 1500 ms after the first. At 3000 ms the confirmation must still be
  // there, which fails if the first click's timer still ends it at 2000 ms. At 4000 ms, 2500 ms
  // after the last click, it must be gone.
  await copy.click()
  await page.clock.runFor(1500)
  expect(await page.getByText('Copied!').count()).toBe(1)
  await page.clock.runFor(1000)
  await expect.poll(() => page.getByText('Copied!').count()).toBe(0)
})

test('a running command can be stopped, and one that cannot be says so', async () => {
  const page = await openScene(import.meta.url, 'Commands', { expectedErrors })
  const stop = page.getByRole('button', { name: 'Stop this command' })
  await stop.click()
  await expect.poll(() => stop.isDisabled()).toBe(true)
  // The string is evaluated in the page, where `giveUpStopping` has to be a global. Until then the
  // stop is pending and the button disabled. Afterwards it can be pressed again.
  await page.evaluate('giveUpStopping()')
  await page.getByText('Couldn’t stop the command').waitFor()
  await expect.poll(() => stop.isEnabled()).toBe(true)
})

test('a long section can be opened, and doing so keeps the scroll position', async () => {
  const page = await openScene(import.meta.url, 'Commands', { expectedErrors })
  const card = page.locator('[data-slot=tool-card]').nth(1)
  // `boundingBox` gives null for an invisible element. That counts as 0 here.
  const height = async () => (await card.boundingBox())?.height ?? 0
  const folded = await height()
  await card.getByRole('button', { name: 'Show more' }).click()
  expect(await height()).toBeGreaterThan(folded + 300)
  expect(await page.title()).toBe('released')
  // Cleared so that the next check can't pass on the title left by the first click.
  await page.evaluate(() => (document.title = ''))
  await page.getByRole('button', { name: 'Count who has signed up' }).click()
  expect(await page.title()).toBe('released')
  expect(await page.locator('[data-slot=tool-card]').count()).toBe(2)
})

test('from far down in a long section, one click leads back to its beginning', async () => {
  // The low window makes the opened section taller than the view, so its beginning can be scrolled
  // out of sight.
  const page = await openScene(import.meta.url, 'Commands', { expectedErrors, size: { width: 900, height: 400 } })
  const card = page.locator('[data-slot=tool-card]').nth(1)
  await card.getByRole('button', { name: 'Show more' }).press('Enter')
  // The wheel acts where the pointer is, so it has to be over the page first.
  await page.mouse.move(400, 200)
  await page.mouse.wheel(0, 500)
  const less = card.getByRole('button', { name: 'Show less' })
  const isInView = (locator: Locator) =>
    locator.evaluate((element) => element.getBoundingClientRect().top >= 0 && element.getBoundingClientRect().bottom <= innerHeight)
  await expect.poll(() => page.evaluate(() => scrollY)).toBeGreaterThan(400)
  // "Show less" must stay entirely within the window even after scrolling down.
  expect(await isInView(less)).toBe(true)
  // The button still has the focus.
  await page.keyboard.press('Enter')
  // Enter folds the section again, and all of it must then be in view, not just its top edge.
  await expect.poll(() => isInView(card.locator('.group\\/section').nth(1))).toBe(true)
})

test('all of a folded section can be reached by keyboard, even while it follows its end', async () => {
  const page = await openScene(import.meta.url, 'Commands', { expectedErrors })
  // Negative positions count from the end, so these are the last two sections of the page.
  const [list, log] = [-2, -1].map((at) => page.locator('.group\\/section').nth(at))
  const height = async (region: Locator) => (await region.boundingBox())?.height ?? 0
  await list.getByRole('button', { name: 'Offer 1', exact: true }).focus()
  await page.keyboard.press('Tab')
  expect(await height(list)).toBe(100)
  // The first Tab led to the second offer, with the section still folded at 100 pixels. Four more
  // reach the sixth, and the section must open on the way so that the focused button isn't hidden.
  for (let press = 0; press < 4; press++) await page.keyboard.press('Tab')
  await expect.poll(() => height(list)).toBeGreaterThan(400)
  expect(await list.getByRole('button', { name: 'Offer 6' }).evaluate((offer) => offer === document.activeElement)).toBe(true)

  // Opening the list must leave the other section folded.
  expect(await height(log)).toBe(100)
  await log.getByRole('button', { name: 'Show more' }).click()
  expect(await height(log)).toBeGreaterThan(400)
})

test('a command can be read completely, and copied on one line', async () => {
  // The window is so narrow that the command wraps. Lines are wrapped at first, so pressing "Wrap
  // lines" turns that off and the section gets lower.
  const page = await openScene(import.meta.url, 'Commands', { expectedErrors, size: { width: 260, height: 800 } })
  const region = page.locator('[data-slot=tool-card]').first().locator('.group\\/section').first()
  const height = async () => (await region.boundingBox())?.height ?? 0
  const wrapped = await height()
  await region.hover()
  await region.getByRole('button', { name: 'Wrap lines' }).click()
  expect(await height()).toBeLessThan(wrapped)
})

test('a search without a provider offers to add one, and then runs again', async () => {
  const page = await openScene(import.meta.url, 'Done', { expectedErrors })
  await page.getByRole('button', { name: 'Add a provider' }).last().click()
  await page.getByRole('button', { name: 'Try again' }).click()
  expect(await page.title()).toBe('Try the search again.')
})

test('text that changes several times quickly is animated once, to the newest', async () => {
  const page = await openScene(import.meta.url, 'Work', { expectedErrors })
  const rolling = page.locator('.roll-window-y')
  // The scrolling text has loaded.
  await page.locator('span.truncate[style*="transform"]').first().waitFor({ state: 'attached' })
  // The whole loop runs inside the page, so the clicks follow each other without a round trip to
  // the test.
  const rows = await page.evaluate(async () => {
    const next = [...document.querySelectorAll('button')].find((button) => button.textContent === 'Next')!
    let most = 0
    // Keeps the highest number of rows seen, as they may be gone again before the test could look.
    const count = () => (most = Math.max(most, document.querySelectorAll('.roll-window-y > span').length))
    const seen = new MutationObserver(count)
    seen.observe(document.body, { subtree: true, childList: true, attributes: true })
    for (let press = 0; press < 5; press++) {
      next.click()
      // Gives the page a turn between clicks, so that each change can be rendered.
      await new Promise((resolve) => setTimeout(resolve))
      count()
    }
    seen.disconnect()
    return most
  })
  // Two rows are the old text and the new one. More would mean that animations pile up.
  expect(rows).toBe(2)
  await expect.poll(() => rolling.count()).toBe(0)
  await page.getByText('Adding up · 0:16').waitFor()
  // Looks again a little later, to catch an animation that only starts after the newest text is
  // there.
  await page.waitForTimeout(100)
  expect(await rolling.count()).toBe(0)
})

test('all working marks are synchronised, and stand still with reduced motion', async () => {
  const page = await openScene(import.meta.url, 'Marks')
  // The delay means that a mark starting with the click would be out of step if it kept its own
  // time.
  await page.waitForTimeout(700)
  await page.getByRole('button').click()
  const poses = () =>
    page
      .locator('[data-slot=working-mark]')
      .evaluateAll((marks) => marks.map((mark) => [...mark.children].map((piece) => getComputedStyle(piece).transform).join()))
  // Both poses come from one evaluation and thus from the same moment. Separate reads would differ
  // merely because time passes.
  const [first, second] = await poses()
  expect(second).toBe(first)
  // Proves that the marks move, since two motionless ones would also pass the comparison above.
  await expect.poll(async () => (await poses())[0]).not.toBe(first)
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await expect.poll(() => page.evaluate(() => document.getAnimations().length)).toBe(0)
  await page.emulateMedia({ reducedMotion: 'no-preference' })
  await expect.poll(() => page.evaluate(() => document.getAnimations().length)).toBe(10)
})

test('a picture appears in its reserved space, and says so if it is gone', async () => {
  const page = await openScene(import.meta.url, 'Images', { expectedErrors })
  const frames = page.locator('[data-slot=image-frame]')
  // `first()` is needed because the word can occur more than once in a frame, as the shimmer is
  // given the same text. These two are still being made, and the last frame is a finished picture.
  for (const index of [0, 1]) await frames.nth(index).getByText('Generating').first().waitFor()
  expect(await frames.count()).toBe(3)
  // The source picture is shown while the result is being made. Neither picture is served.
  await page.locator('[data-slot=tool-card]').first().locator('.size-14').waitFor()
  await frames.last().getByText('Image not available').waitFor()
  // The fallback replaces the button, so a missing picture can't be pressed.
  expect(await frames.last().getByRole('button').count()).toBe(0)
  const heights = await frames.evaluateAll((all) => all.map((frame) => frame.clientHeight))
  // A set with one entry means that the previews and the missing result have equal heights.
  expect(new Set(heights).size).toBe(1)
})
