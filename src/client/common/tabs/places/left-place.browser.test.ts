/*
 * Drives the `Places` scene in a browser through the `show` and `load` functions on its `window`,
 * and measures from outside which text is where. A text's place is noted when it is removed, so
 * the order of the `show` calls within a test matters.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

test('a tab returns to where each of its texts was left, also once their lines break elsewhere, unless there is news', async () => {
  const page = await openScene(import.meta.url, 'Places')
  const show = (tab: string, thing: string, more = {}) =>
    page.evaluate((shown) => (window as unknown as { show(shown: object): void }).show(shown), { tab, thing, ...more })
  const scroller = page.locator('[data-text]')
  // The index of the first paragraph that reaches below the upper edge, even if only its last line
  // does. A pixel offset wouldn't do, because it changes with the width.
  const atTop = () =>
    scroller.evaluate((element) => {
      const { top } = element.getBoundingClientRect()
      return Array.from(element.querySelectorAll('p')).findIndex((part) => part.getBoundingClientRect().bottom > top)
    })
  const scrollTo = async (place: number) => {
    await scroller.evaluate((element, at) => element.querySelectorAll('p')[at].scrollIntoView(), place)
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  }
  await show('one', 'letter')
  await scrollTo(40)
  await show('one', 'list')
  expect(await atTop()).toBe(0)
  await scrollTo(7)
  await show('one', 'letter')
  await expect.poll(atTop).toBe(40)
  await show('one', 'list', { width: 300 })
  await expect.poll(atTop).toBe(7)

  await show('two', 'letter')
  expect(await atTop()).toBe(0)
  await show('one', 'letter', { hasNews: true })
  // Waits a fixed time, as polling for 0 would succeed at once and miss a late return to paragraph
  // 40.
  await page.waitForTimeout(200)
  expect(await atTop()).toBe(0)
})

test('a link to a place in a text wins over the place where it was left', async () => {
  const page = await openScene(import.meta.url, 'Places')
  const show = (thing: string, more = {}) =>
    page.evaluate((shown) => (window as unknown as { show(shown: object): void }).show(shown), { tab: 'three', thing, ...more })
  const scroller = page.locator('[data-text]')
  await show('letter')
  await scroller.evaluate((element) => element.scrollTo(0, 900))
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  await show('list')
  // Without paragraphs the text can't scroll to 900 yet, so the return is still pending when it
  // loads. The jump to 300 then comes without a key, wheel or pointer event to announce it.
  await show('letter', { isLate: true })
  await page.evaluate(() => (window as unknown as { load(): void }).load())
  await scroller.evaluate((element) => element.scrollTo(0, 300))
  await page.waitForTimeout(200)
  expect(await scroller.evaluate((element) => element.scrollTop)).toBe(300)
})

test('the line that the person reads or writes stays where it is while the width and the zoom change, and on coming back', async () => {
  const page = await openScene(import.meta.url, 'Places')
  const show = (more = {}) =>
    page.evaluate((shown) => (window as unknown as { show(shown: object): void }).show(shown), {
      tab: 'four',
      thing: 'letter',
      isHeld: true,
      ...more,
    })
  const topOf = (place: number) =>
    page.locator('[data-text]').evaluate((element, at) => {
      const range = document.createRange()
      range.selectNodeContents(element.querySelectorAll('p')[at])
      return Math.round(range.getBoundingClientRect().top - element.getBoundingClientRect().top)
    }, place)
  await show()
  await page.locator('[data-text]').hover()
  await page.mouse.wheel(0, 1500)
  await expect.poll(() => topOf(0)).toBeLessThan(-1000)
  await page.waitForTimeout(200)
  const texts = await page.locator('p').count()
  const tops = await Promise.all(Array.from({ length: texts }, (_, place) => topOf(place)))
  // The first paragraph that starts more than 60 pixels down. Another one is above it, so holding
  // the line at the caret differs from holding the first visible line.
  const second = tops.findIndex((top) => top > 60)
  await page
    .locator('p')
    .nth(second)
    .click({ position: { x: 2, y: 4 } })
  // Puts the caret before the first letter, wherever the click set it, so that the held line is
  // the one that `topOf` measures.
  await page.evaluate((at) => getSelection()?.collapse(document.querySelectorAll('p')[at].firstChild, 0), second)
  await page.waitForTimeout(100)
  for (const change of [{ width: 300 }, { width: 500, zoom: 1.5 }, {}]) {
    await show(change)
    await page.waitForTimeout(200)
    // Compares with the position before all changes, so that small shifts can't add up unnoticed
    // from one change to the next.
    expect(Math.abs((await topOf(second)) - tops[second])).toBeLessThanOrEqual(2)
  }
  // Removes the letter, so that its position afterwards depends on the noted place too.
  await show({ thing: 'list' })
  await show()
  await page.waitForTimeout(300)
  expect(Math.abs((await topOf(second)) - tops[second])).toBeLessThanOrEqual(2)
})
