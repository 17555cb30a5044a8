/*
 * Checks in a browser how a page's scroll position follows the address.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('an address scrolls to a state or shows it alone, and Back restores the page’s position', async () => {
  const page = await openScene(import.meta.url, 'Page')
  const scroller = page.locator('[data-scroll-restoration-id]')
  const offset = () => scroller.evaluate(({ scrollTop }) => Math.round(scrollTop))
  const goTo = (address: string) => page.getByLabel('Address').fill(address)
  const lengthOfPage = () => scroller.evaluate(({ scrollHeight }) => scrollHeight)

  await scroller.evaluate((element) => element.scrollTo({ top: 120 }))
  await expect.poll(offset).toBe(120)
  await goTo('?state=second')
  // Each state is 900 pixels tall and the area 400, so centring the second puts the offset at
  // about 900 + 450 - 200 = 1150.
  await expect.poll(offset).toBeGreaterThan(900)
  const whole = await lengthOfPage()
  await goTo('?state=second&alone')
  await page.getByTestId('alone').getByText('second').waitFor()
  expect([await offset(), (await lengthOfPage()) < whole]).toEqual([0, true])
  await goTo('')
  // The scene uses the address as its history step, so the empty address finds the 120 that was
  // stored under it.
  await expect.poll(offset).toBe(120)
  expect(await page.getByText('Nowhere').count()).toBe(0)
})
