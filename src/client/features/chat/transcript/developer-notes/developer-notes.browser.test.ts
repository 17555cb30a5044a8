/*
 * Checks in a real browser what CSS and pointer events decide, which can't be read from the markup
 * alone. One test compares the visible lines of stacks at fixed heights. The next goes through one
 * chat in order, and each step relies on the state that the step before left: rows folded, notes
 * shown again, card closed. The last needs no page, because it only calculates where a pointer's
 * path leads.
 */
import { expect, test } from 'vitest'
import { sharedScene } from '../../../../../../tests/browser/open-scene.ts'
import { isHeadingFor } from './use-note-card.ts'

test('a stack shows the notes for which there is space, failures always, and the number of others', async () => {
  const page = await sharedScene(import.meta.url, 'Rooms')
  // Lines that don't fit are still in the DOM, so only visible ones count. A note has its label in
  // aria-label, while a count has just its text.
  const shown = (key: string) =>
    page.locator(`[data-key="${key}"] [data-dn=line]`).evaluateAll((lines) =>
      lines
        .filter((line) => line.checkVisibility())
        .map((line) => line.ariaLabel ?? line.textContent)
        .join(' '),
    )
  // With 5 notes and room for 3 lines, the notes that need 2 and 3 lines appear, and the count
  // made for 3 lines says 5 - 3 + 1 = 3, which gives "1 2 +3".
  for (const [key, lines] of [
    ['5 notes, room 3', '1 2 +3'],
    ['5 notes, room 1', '+5'],
    ['5 notes, room 1, error', 'error'],
    ['5 notes, room 2, error', 'error +4'],
    ['4 notes, room 3', '1 2 +2'],
    ['4 notes, room 9', '1 2 3 4'],
    ['2 notes, room 1', '+2'],
    ['2 notes, room 2, error', 'error 1'],
    ['7 notes, room 9', '1 2 3 +4'],
  ]) {
    expect([key, await shown(key)]).toEqual([key, lines])
  }
})

test('notes are next to their rows, follow a fold, and open to show what the agent was told', async () => {
  const page = await sharedScene(import.meta.url, 'BesideAChat', { expectedErrors: /Failed to load resource/ })
  const slider = page.getByRole('slider', { name: 'Frame' })
  await slider.fill((await slider.getAttribute('max')) ?? '')
  const viewport = page.locator('[data-slot=message-scroller-viewport]')
  const worked = page.locator('[data-transcript-row^="worked:"]').first()
  await page.locator('[data-transcript-row^="worked:"]').nth(1).waitFor()
  // Waits until both turns have folded.
  const restingHeight = async () => {
    let last = 0
    // The left side is read before the assignment, so this compares the previous height with the
    // new one. It takes two equal readings in a row to pass.
    const rests = async () => last === (last = await viewport.evaluate((element) => element.scrollHeight))
    await expect.poll(rests, { interval: 300 }).toBe(true)
    return last
  }
  const withNotes = await restingHeight()
  await page.evaluate(() => window.showNotes(false))
  await expect.poll(() => page.locator('[data-dn=stack]').count()).toBe(0)
  // Stacks are positioned absolutely, so hiding them must not change the height of the chat.
  expect(await restingHeight()).toBe(withNotes)
  await page.evaluate(() => window.showNotes(true))

  const topOf = (selector: string) =>
    page
      .locator(selector)
      .first()
      .evaluate((element) => element.getBoundingClientRect().top)
  const fold = '[data-key^="fold:worked:"]'
  await worked.scrollIntoViewIfNeeded()
  const isBeside = async (stack: string, row: string) => {
    const away = (await topOf(stack)) - (await topOf(row))
    return away >= 0 && away < 30
  }
  await expect.poll(() => isBeside(fold, '[data-transcript-row^="worked:"]')).toBe(true)
  await worked.getByRole('button').first().click()
  // The stack of an opened fold is still in the DOM but far above the viewport, so its position is
  // checked and not its presence.
  await expect.poll(() => topOf(fold)).toBeLessThan(-9000)
  const inner = await worked.locator('[data-transcript-row]').first().getAttribute('data-transcript-row')
  await expect.poll(() => isBeside(`[data-key="left:${inner}"]`, `[data-transcript-row="${inner}"]`)).toBe(true)

  // A count for 4 lines exists only in stacks of 5 or more notes.
  const message = page.locator('[data-dn=stack][data-side=right]').filter({ has: page.locator('[data-count-at="4"]') })
  await message.scrollIntoViewIfNeeded()
  const card = page.locator('[data-dn=card]')
  await message.locator('[data-note]').first().hover()
  await card.getByText('Date change').waitFor()
  await card.getByText('This wasn’t sent to the model.').waitFor()
  await page.mouse.move(5, 5)
  await expect.poll(() => card.count()).toBe(0)

  await message.locator('[data-count-at]:visible').click()
  await card.getByText('5 notes').waitFor()
  await card.getByRole('button', { name: 'budget' }).click()
  await card.getByText('71 % of the room is used.').waitFor()
  // It was clicked, so it stays.
  await page.mouse.move(5, 5)
  // This is longer than the 250 ms after which an unpinned card closes. Polling would pass at
  // once, as the card is still there.
  await page.waitForTimeout(400)
  expect(await card.count()).toBe(1)
  await page.keyboard.press('Escape')
  await expect.poll(() => card.count()).toBe(0)
})

const card = { left: 100, right: 300, top: 100, bottom: 200 }
test.each([
  ['from the left', { x: 40, y: 150, byX: 5, byY: 0 }, true],
  ['away from it', { x: 40, y: 150, byX: -5, byY: 0 }, false],
  ['past its foot', { x: 40, y: 150, byX: 5, byY: 20 }, false],
  ['from the right, slanting', { x: 340, y: 60, byX: -4, byY: 6 }, true],
  ['down beside it', { x: 40, y: 50, byX: 0, byY: 9 }, false],
  ['at rest', { x: 40, y: 150, byX: 0, byY: 0 }, false],
])('a pointer that moves %s is on its way to a card: %s', (_, movement, isOnTheWay) => {
  // The slanting pointer has 40 pixels to go at 4 per step, so it arrives at 60 + 6 * 10 = 120,
  // within the card. The one past the foot arrives at 150 + 20 * 12 = 390, too low even with the
  // slack of 24.
  expect(isHeadingFor(movement, card)).toBe(isOnTheWay)
})
