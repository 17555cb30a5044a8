/*
 * Checks in a real browser that a chat of 240 turns can be scrolled, searched, selected and
 * resized although only a few of its turns are drawn at a time. Most tests go to a distant turn,
 * measure where some words are, change something, wait for the page to settle and measure again.
 * Tests that send or remove messages open a chat without the shared scene, because the others rely
 * on its messages being unchanged. Positions are in pixels, and small tolerances allow for
 * rounding.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { MOST_DRAWN } from '../transcript/turn/drawn-span.ts'
import { find, goTo, openLongChat, step, topOf } from '../../../../../tests/browser/long-chat.ts'
import { sharedScene } from '../../../../../tests/browser/open-scene.ts'

const SCENES = ['LongChat', 'LongZoomedChat', 'LongUnevenChat']

test.each(SCENES)('in a %s, scrolling far up and down again moves no row, shows no gap and draws few turns', async (scene) => {
  const { viewport } = await openLongChat(scene)
  const seen = await viewport.evaluate(async (view) => {
    // The timeout starts in the frame's callback and ends after it, so what the page changes in
    // that frame is there when the test measures.
    const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    const inView = (selector: string) =>
      Array.from(view.querySelectorAll(selector)).find((row) => {
        // A row that only touches an edge of the view is not in view.
        const [box, around] = [row.getBoundingClientRect(), view.getBoundingClientRect()]
        return box.bottom > around.top && box.top < around.bottom
      })
    const worst = { moved: 0, gaps: 0, drawn: 0 }
    const go = async (by: number, words: string) => {
      while (!view.textContent.includes(words)) {
        // A wheel event made by a script doesn't scroll. It only tells the page that the reader is
        // scrolling, and the next line does the moving.
        view.dispatchEvent(new WheelEvent('wheel', { deltaY: by }))
        view.scrollTop += by
        const row = inView('[data-turn-body]')
        // Measured after the scroll, so that only later movement counts. A row at 120 that is at
        // 122 two frames later has moved by 2, which is too much.
        const top = row?.getBoundingClientRect().top ?? 0
        await frame()
        if (inView('[data-turn-gap]')) worst.gaps++
        await frame()
        if (row) worst.moved = Math.max(worst.moved, Math.abs(row.getBoundingClientRect().top - top))
        worst.drawn = Math.max(worst.drawn, view.querySelectorAll('[data-message-id]').length)
      }
    }
    // Each call goes on until the words are drawn, so the way up has to pass turn 150 before the
    // way down begins.
    await go(-300, 'Answer 150.')
    await go(300, 'Answer 230.')
    return worst
  })
  expect(seen.moved).toBeLessThan(1.5)
  expect(seen.gaps).toBe(0)
  expect(seen.drawn).toBeLessThanOrEqual(MOST_DRAWN + 3)
})

test('from far up, the button and sending a message both lead to the end', async () => {
  const { page } = await openLongChat()
  // True only if the words are completely inside the window. Being drawn is not enough, since
  // turns outside the view can be drawn too.
  const isInView = (words: string) =>
    page.getByText(words).evaluate((element) => {
      const { bottom, top } = element.getBoundingClientRect()
      return top > 0 && bottom < innerHeight
    })
  const goUp = async () => {
    await find(page, 'lighthouse', '1 further up')
    await step(page, 'Enter', '1 of 1')
    await page.keyboard.press('Escape')
    await expect.poll(() => isInView('Lighthouse')).toBe(true)
  }
  await goUp()
  await page.getByRole('button', { name: 'Go to the end' }).click()
  // Once the distant turn is no longer drawn, the view has left it. The pause then lets the
  // scrolling end before the position is measured.
  await expect.poll(() => page.getByText('Lighthouse').count()).toBe(0)
  await page.waitForTimeout(500)
  expect(await isInView('Answer 239.')).toBe(true)

  await goUp()
  // Nothing clicks into the reply box first, so the focus must be there after the search is
  // closed.
  await page.keyboard.type('And the ferry?')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.getByText('Lighthouse').count()).toBe(0)
  await page.waitForTimeout(500)
  expect(await isInView('And the ferry?')).toBe(true)
})

test('the reader’s position stays the same when distant turns are removed from the page', async () => {
  const { page, viewport } = await openLongChat()
  await goTo(page, 100)
  await page.keyboard.press('Escape')
  await page.waitForTimeout(300)
  const before = await topOf(page, 'Answer 100.')
  // Counts only the direct children added to the list, not changes inside a row. A high count
  // would mean that rows were drawn anew instead of kept.
  const added = await viewport.evaluate(async (view) => {
    let count = 0
    new MutationObserver((changes) => changes.forEach(({ addedNodes }) => (count += addedNodes.length))).observe(view.firstElementChild!, {
      childList: true,
    })
    // First removes two messages from the third last drawn one on, then two from the first drawn
    // one on. The second removal is above the reader, where lost height would move their line.
    for (const edge of [-3, 0]) {
      const { messageId } = Array.from(view.querySelectorAll<HTMLElement>('[data-message-id]')).at(edge)!.dataset
      const at = window.session.messages.findIndex(({ id }) => id === messageId)
      window.main.remove(...window.session.messages.slice(at, at + 2).map(({ id }) => id))
      await new Promise((resolve) => setTimeout(resolve, 300))
    }
    return count
  })
  expect(added).toBeLessThan(12)
  // With 0 digits, toBeCloseTo allows a difference of less than half a pixel.
  expect(await topOf(page, 'Answer 100.')).toBeCloseTo(before!, 0)
})

/** For tests that only read. Keep the tests of one chat together. */
const openShared = (scene?: string) => openLongChat(scene, sharedScene)

/** Presses the shortcut for copying, and returns the clipboard's text. */
async function copied(page: Page): Promise<string> {
  await page.evaluate(() => {
    document.body.dataset.copied = ''
    // Keeps the first text that isn't empty, as the page may copy through the event or through the
    // clipboard's write.
    const note = (text = '') => void (document.body.dataset.copied ||= text)
    // If the page has handled the event, its own text counts, otherwise the browser's selection.
    // The listener is on the window, which a bubbling event reaches last.
    const onCopy = (event: ClipboardEvent) =>
      note(event.defaultPrevented ? event.clipboardData?.getData('text/plain') : getSelection()?.toString())
    addEventListener('copy', onCopy, { once: true })
    navigator.clipboard.write = async ([item]) => note(await (await item.getType('text/plain')).text())
  })
  await page.keyboard.press('Control+c')
  // An empty copy never ends this wait, so it fails the test here.
  await expect.poll(() => page.locator('body').getAttribute('data-copied')).not.toBe('')
  return (await page.locator('body').getAttribute('data-copied')) ?? ''
}
const turnsIn = (text: string) => Array.from(text.matchAll(/Answer (\d+)\./g), ([, turn]) => Number(turn))
/**
 * Includes both ends: 100 to 102 gives 102 - 100 + 1 = 3 turns.
 */
const turnsFrom = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, place) => first + place)

test('a reader at the very top stays at their turn when older ones are loaded', async () => {
  const { page, viewport } = await openShared()
  await page.getByText('Answer 228.').waitFor({ state: 'attached' })
  await viewport.evaluate((view) => {
    view.dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }))
    view.scrollTop = 0
  })
  await page.getByText('Answer 227.').waitFor({ state: 'attached' })
  await page.waitForTimeout(300)
  // Measured from the top of the transcript. A negative value would mean that the turn went out
  // above, a large one that the older turns pushed it down.
  const below = (await page.getByText('Question 228').boundingBox())!.y - (await viewport.boundingBox())!.y
  expect(below).toBeGreaterThan(0)
  expect(below).toBeLessThan(150)
})

test('a selection stays while the reader is far from it, and can be extended and copied completely', async () => {
  const { page, viewport } = await openShared()
  await goTo(page, 100)
  await page.keyboard.press('Escape')
  // A double click near the start of the line selects its first word, which becomes the fixed end
  // of the later selection.
  await page.getByText('Answer 100.').dblclick({ position: { x: 10, y: 10 } })
  await viewport.evaluate((view) => void (view.scrollTop += 15_000))
  await page.waitForTimeout(300)
  expect(await copied(page)).toBe('Answer')
  // A click with Shift moves only the far end of the selection. Its start is in a turn that the
  // reader has left by 15,000 pixels.
  await page.keyboard.down('Shift')
  await page.mouse.click(600, 300)
  await page.keyboard.up('Shift')
  const text = await copied(page)
  const turns = turnsIn(text)
  expect(turns.length).toBeGreaterThan(45)
  // The turns must follow one another without a gap: 50 of them have to be 100 to 149.
  expect(turns).toEqual(turnsFrom(100, 99 + turns.length))
  expect(text).toMatch(/^Answer 100\. It goes on [^\n]+\n\nQuestion 101\n\nAnswer 101\./)
  expect(await viewport.locator('[data-message-id]').count()).toBeLessThanOrEqual(MOST_DRAWN + 4)
})

test('the reader stays at their turn when the window becomes narrower', async () => {
  const { page } = await openShared()
  await goTo(page, 100)
  await page.keyboard.press('Escape')
  await page.getByText('Question 100').evaluate((words) => words.closest('[data-message-id]')!.scrollIntoView())
  await page.waitForTimeout(300)
  const before = await topOf(page, 'Question 100')
  await page.setViewportSize({ width: 500, height: 800 })
  await page.waitForTimeout(300)
  expect(await topOf(page, 'Question 100')).toBeCloseTo(before!, 0)
})

test('when the zoom changes, a reader at the end stays there, and any other at their line', async () => {
  const { page, viewport } = await openShared()
  const zoomTo = async (zoom: number) => {
    // The height makes up for the zoom: at 2.5 it is 40vh, which again fills the window.
    await page
      .locator('[style*="--app-zoom"]')
      .evaluate((root, to) => Object.assign(root.style, { zoom: to, height: `${100 / to}vh` }), zoom)
    await page.waitForTimeout(300)
  }
  // A transcript that has just opened follows its end anyway.
  await page.waitForTimeout(1500)
  await zoomTo(2.5)
  expect(await viewport.evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight)).toBeLessThan(2)

  await goTo(page, 100)
  await page.keyboard.press('Escape')
  const row = page.locator('[data-message-id]', { hasText: 'Question 100' })
  await row.evaluate((element) => element.scrollIntoView())
  await page.waitForTimeout(300)
  const line = row.getByText('Question 100').first()
  // Relative to the transcript, whose own top may move with the zoom.
  const top = async () => (await line.boundingBox())!.y - (await viewport.boundingBox())!.y
  const before = await top()
  await zoomTo(1)
  // Less than a line. The space above the words is smaller now, by an amount that depends on the font.
  expect(Math.abs((await top()) - before)).toBeLessThan(20)
})

test('a message above news that is drawn as the reader comes near does not count as just sent', async () => {
  const { page, viewport } = await openShared('LongUnevenChat')
  await goTo(page, 200)
  await viewport.evaluate((view) => {
    // The mark is never taken off, so even a short time in this mode is noticed at the end.
    const note = () => view.dataset.scrollMode === 'anchor' && document.body.toggleAttribute('data-was-anchored', true)
    new MutationObserver(note).observe(view, { attributes: true })
  })
  // The wheel acts on what is under the mouse. These are real wheel events, 3,750 pixels in all,
  // and need no change of scrollTop.
  await viewport.hover()
  for (let turns = 0; turns < 25; turns++) await page.mouse.wheel(0, 150)
  await page.getByText('Answer 215.').waitFor({ state: 'attached' })
  expect(await page.locator('[data-was-anchored]').count()).toBe(0)
})

test('Home and End go to the ends, past turns that were never drawn', async () => {
  const { page, viewport } = await openShared('LongUnevenChat')
  await goTo(page, 100)
  await viewport.focus()
  // The room left above and below the view, in whole pixels.
  const room = () => viewport.evaluate((view) => [view.scrollTop, view.scrollHeight - view.clientHeight - view.scrollTop].map(Math.round))
  await page.keyboard.press('End')
  await page.waitForTimeout(500)
  expect((await room())[1]).toBe(0)
  expect(await viewport.getAttribute('data-scroll-mode')).toBe('follow')
  await page.keyboard.press('Home')
  await page.waitForTimeout(500)
  expect((await room())[0]).toBe(0)
})

test('the whole chat can be selected and copied in order, including parts that were never loaded or drawn', async () => {
  const { page } = await openShared('LongUnevenChat')
  // The click moves the focus out of the reply box, so that the shortcut selects the chat and not
  // the reply.
  await page.getByText('Answer 239.').click()
  await page.keyboard.press('Control+a')
  const text = await copied(page)
  expect(turnsIn(text)).toEqual(turnsFrom(0, 239))
  expect(text).toMatch(/^Question 0\n\nAnswer 0\.\n\nQuestion 1\n\nAnswer 1\./)
})

test('work that the reader has opened is still open when they return from far away', async () => {
  const { page, viewport } = await openShared('LongUnevenChat')
  const opened = page.locator('[data-transcript-row^="worked:"] > [data-open]')
  await page
    .getByRole('button', { name: /^Worked for/ })
    .last()
    .click()
  await opened.waitFor()
  await goTo(page, 100)
  await page.keyboard.press('Escape')
  // With so few messages drawn near turn 100, the opened work at the end has to be drawn again on
  // return.
  expect(await viewport.locator('[data-message-id]').count()).toBeLessThanOrEqual(MOST_DRAWN + 4)
  await page.getByRole('button', { name: 'Go to the end' }).click()
  await page.waitForTimeout(500)
  expect(await opened.isVisible()).toBe(true)
})
