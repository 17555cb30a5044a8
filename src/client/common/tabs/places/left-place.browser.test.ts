import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

test('a tab returns to where each of its texts was left, also once their lines break elsewhere, unless there is news', async () => {
  const page = await openScene(import.meta.url, 'Places')
  const show = (tab: string, thing: string, more = {}) =>
    page.evaluate((shown) => (window as unknown as { show(shown: object): void }).show(shown), { tab, thing, ...more })
  const scroller = page.locator('[data-text]')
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
  await show('letter', { isLate: true })
  await page.evaluate(() => (window as unknown as { load(): void }).load())
  await scroller.evaluate((element) => element.scrollTo(0, 300))
  await page.waitForTimeout(200)
  expect(await scroller.evaluate((element) => element.scrollTop)).toBe(300)
})
