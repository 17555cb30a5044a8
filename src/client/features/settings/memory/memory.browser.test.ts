/*
 * Follows a link into a long list and then uses only the keyboard, up to the click on "Undo".
 */
import { expect, test } from 'vitest'
import { hasKeyboard } from '../../../../../tests/browser/has-keyboard.ts'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

test('a link leads to one memory of a thousand, which can be deleted and restored by keyboard', async () => {
  const page = await openScene(import.meta.url, 'Linked')
  await page.getByRole('button', { name: 'The memory in a reply' }).click()
  const more = (name: string) => page.getByRole('button', { name: `More for ${name}`, exact: true })
  await expect
    .poll(() =>
      more('Fact 900').evaluate((button) => {
        // Being in the page isn't enough: the row must also have been scrolled into view.
        const { top } = button.getBoundingClientRect()
        return top > 0 && top < innerHeight
      }),
    )
    .toBe(true)
  await more('Fact 900').focus()
  await page.keyboard.press('Enter')
  await hasKeyboard(page.getByRole('menu'))
  // "Forget" is the last item of the menu.
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await expect.poll(() => more('Fact 900').count()).toBe(0)
  // Either neighbour is right, because `handKeyboardOn` takes the previous row if there is no next
  // one in the group.
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toMatch(/^More for Fact (?:899|901)$/)
  await page.getByRole('button', { name: 'Undo' }).click()
  await more('Fact 900').waitFor()
})
