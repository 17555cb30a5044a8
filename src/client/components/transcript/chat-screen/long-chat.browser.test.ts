/*
 * Drives a chat of some 240 turns in a real browser and checks what the reader sees while only
 * part of it is drawn. The tests open a scene at its last answer with the keyboard in the reply
 * box, then scroll, search or send. Waits for text in the page come before the measurements,
 * because turns enter and leave the DOM as the view moves. Positions are compared on screen, since
 * text that is attached may still be out of view.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import { MOST_DRAWN } from '../turn/drawn-span.ts'

const SCENES = ['LongChat', 'LongZoomedChat']

async function openLongChat(scene = 'LongChat') {
  const page = await openScene(new URL('chat-screen.browser.test.ts', import.meta.url).href, scene)
  await page.getByText('Answer 239.').waitFor()
  await page.getByRole('textbox', { name: 'Reply' }).click()
  return { page, row: page.getByRole('search'), viewport: page.getByRole('region', { name: 'Messages' }) }
}

async function find(page: Page, words: string, found: string) {
  await page.keyboard.press('Control+f')
  // Selects the words of an earlier search, so that typing replaces them instead of adding to
  // them.
  await page.keyboard.press('Control+a')
  await page.keyboard.type(words)
  await page.getByRole('search').getByText(found).waitFor()
}
async function step(page: Page, key: string, found: string) {
  await page.keyboard.press(key)
  // Without the exact match, "1 of 1" would also be found inside "1 of 11", and the wait could end
  // too early.
  await page.getByRole('search').getByText(found, { exact: true }).waitFor()
}

/** The paragraph of the current match, where that is in view. */
const matchInView = (page: Page) =>
  page.evaluate(() => {
    const [name] = [...CSS.highlights.keys()].filter((key) => key.endsWith('-active'))
    const [range] = Array.from(CSS.highlights.get(name) ?? []) as Range[]
    const view = document.querySelector('[data-slot=message-scroller-viewport]')!.getBoundingClientRect()
    const box = range?.getBoundingClientRect()
    // The match counts only when its full height lies within the viewport. Otherwise the result is
    // undefined, and the polling callers try again.
    return box && box.top >= view.top && box.bottom <= view.bottom ? range.startContainer.textContent : undefined
  })

test.each(SCENES)('in a %s, scrolling far up and down again moves no row, shows no gap and draws few turns', async (scene) => {
  const { viewport } = await openLongChat(scene)
  const seen = await viewport.evaluate(async (view) => {
    // The timeout set inside the animation frame runs after that frame's layout, so the next
    // measurement sees its result.
    const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    const inView = (selector: string) =>
      Array.from(view.querySelectorAll(selector)).find((row) => {
        const [box, around] = [row.getBoundingClientRect(), view.getBoundingClientRect()]
        return box.bottom > around.top && box.top < around.bottom
      })
    const worst = { moved: 0, gaps: 0, drawn: 0 }
    const go = async (by: number, words: string) => {
      // Ends once the words are drawn, even if they are still outside the view.
      while (!view.textContent.includes(words)) {
        view.dispatchEvent(new WheelEvent('wheel', { deltaY: by }))
        // A dispatched wheel event scrolls nothing by itself, so the position is moved by hand.
        view.scrollTop += by
        const row = inView('[data-turn-body]')
        // Measured after the scroll, so the 300 pixels of the step don't count as movement. A row
        // at 120 that stands at 123 two frames later has moved by 3, which is over the limit.
        const top = row?.getBoundingClientRect().top ?? 0
        await frame()
        if (inView('[data-turn-gap]')) worst.gaps++
        await frame()
        if (row) worst.moved = Math.max(worst.moved, Math.abs(row.getBoundingClientRect().top - top))
        worst.drawn = Math.max(worst.drawn, view.querySelectorAll('[data-message-id]').length)
      }
    }
    await go(-300, 'Answer 150.')
    await go(300, 'Answer 230.')
    return worst
  })
  expect(seen.moved).toBeLessThan(1.5)
  expect(seen.gaps).toBe(0)
  expect(seen.drawn).toBeLessThanOrEqual(MOST_DRAWN + 2)
})

test('a reader at the very top stays at their turn when older ones come', async () => {
  const { page, viewport } = await openLongChat()
  await page.getByText('Answer 228.').waitFor({ state: 'attached' })
  await viewport.evaluate((view) => {
    view.dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }))
    view.scrollTop = 0
  })
  // Attached is enough here: the older turns land above what the reader sees.
  await page.getByText('Answer 227.').waitFor({ state: 'attached' })
  await page.waitForTimeout(300)
  // Both boxes are measured from the page, so the difference is the distance from the top of the
  // list: 180 less 60 gives 120, which passes.
  const below = (await page.getByText('Question 228').boundingBox())!.y - (await viewport.boundingBox())!.y
  expect(below).toBeGreaterThan(0)
  expect(below).toBeLessThan(150)
})

test('find goes round the whole chat in both directions, and counts the same wherever the reader is', async () => {
  const { page, row, viewport } = await openLongChat()
  // Answers 20 and 200 to 209.
  await find(page, 'answer 20', '11 further up')
  // From the end, Enter wraps round to the first match. Shift+Enter on the first wraps back to the
  // eleventh, and Enter on that returns to the first.
  for (const [key, place, words] of [
    ['Enter', 1, 'Answer 20.'],
    ['Enter', 2, 'Answer 200.'],
    ['Shift+Enter', 1, 'Answer 20.'],
    ['Shift+Enter', 11, 'Answer 209.'],
    ['Enter', 1, 'Answer 20.'],
  ] as const) {
    await step(page, key, `${place} of 11`)
    await expect.poll(() => matchInView(page)).toContain(words)
  }
  await viewport.evaluate((view) => void (view.scrollTop = view.scrollHeight * 0.83))
  await page.getByText('Answer 201.').waitFor({ state: 'attached' })
  await row.getByText('1 of 11', { exact: true }).waitFor()
  // Enter goes on from the current match, not from where the view was scrolled: after 1 comes 2,
  // though Answer 201 is the third.
  await step(page, 'Enter', '2 of 11')

  await find(page, 'answer 230.', '1 further down')
  await step(page, 'Enter', '1 of 1')
  await expect.poll(() => matchInView(page)).toContain('Answer 230.')
})

test('from far up, the button and a message that is sent both lead to the end', async () => {
  const { page } = await openLongChat()
  const isInView = (words: string) =>
    page.getByText(words).evaluate((element) => {
      const { bottom, top } = element.getBoundingClientRect()
      return top > 0 && bottom < innerHeight
    })
  const goUp = async () => {
    await find(page, 'lighthouse', '1 further up')
    await step(page, 'Enter', '1 of 1')
    // Closing the search has to give the keyboard back to the reply box, because the message is
    // typed right after this.
    await page.keyboard.press('Escape')
    await expect.poll(() => isInView('Lighthouse')).toBe(true)
  }
  await goUp()
  await page.getByRole('button', { name: 'Go to the end' }).click()
  // The far turn leaves the DOM once the view has gone to the end.
  await expect.poll(() => page.getByText('Lighthouse').count()).toBe(0)
  await page.waitForTimeout(500)
  // Checked once after the pause, not polled, so the answer must still be in view when things have
  // settled.
  expect(await isInView('Answer 239.')).toBe(true)

  await goUp()
  await page.keyboard.type('And the ferry?')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.getByText('Lighthouse').count()).toBe(0)
  await page.waitForTimeout(500)
  expect(await isInView('And the ferry?')).toBe(true)
})
