/*
 * Checks find in chats of 240 turns, where much of the text isn't drawn until the reader or a
 * match gets near it. The helpers type words, await the count and step through matches. The tests
 * then compare the painted match, the scroll position or the place of a known line. Expected
 * counts follow from the numbers in the scenes' turns. Pages are shared between tests, so a test
 * can start on a page that an earlier one has used.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { find, goTo, openLongChat, step, topOf } from '../../../../../tests/browser/long-chat.ts'
import { sharedScene } from '../../../../../tests/browser/open-scene.ts'

/** Most tests only read, so they share a page. Keep the tests of one chat together. */
const openChat = (scene?: string) => openLongChat(scene, sharedScene)

/** The paragraph with the current match, if it is in view. */
const matchInView = (page: Page) =>
  page.evaluate(() => {
    // The current match is a CSS highlight, not an element, so it is found by the end of its name
    // in the registry. A match that is partly outside the view gives undefined, and a poll then
    // keeps trying.
    const [name] = [...CSS.highlights.keys()].filter((key) => key.endsWith('-active'))
    const [range] = Array.from(CSS.highlights.get(name) ?? []) as Range[]
    const view = document.querySelector('[data-slot=message-scroller-viewport]')!.getBoundingClientRect()
    const box = range?.getBoundingClientRect()
    return box && box.top >= view.top && box.bottom <= view.bottom ? range.startContainer.textContent : undefined
  })

test('at the end of a chat, find opens and closes without moving the text', async () => {
  const { page, row } = await openChat()
  const before = await topOf(page, 'Answer 239.')
  // Goes through opening and closing twice, so that a small shift that adds up would show too. The
  // line may move by less than half a pixel.
  for (const shown of [1, 0, 1, 0]) {
    await page.keyboard.press(shown ? 'Control+f' : 'Escape')
    await expect.poll(() => row.count()).toBe(shown)
    await page.waitForTimeout(100)
    expect(await topOf(page, 'Answer 239.')).toBeCloseTo(before!, 0)
  }
})

test('find goes through the whole chat in both directions, with the same count wherever the reader is', async () => {
  const { page, row, viewport } = await openChat()
  // Answers 20 and 200 to 209.
  await find(page, 'answer 20', '11 further up')
  for (const [key, place, words] of [
    ['Enter', 1, 'Answer 20.'],
    ['Enter', 2, 'Answer 200.'],
    ['Shift+Enter', 1, 'Answer 20.'],
    ['Shift+Enter', 11, 'Answer 209.'],
    ['Enter', 1, 'Answer 20.'],
  ] as const) {
    // Starting at the end, the first Enter wraps to the first match. Shift+Enter from 1 wraps back
    // to 11, and Enter from 11 to 1.
    await step(page, key, `${place} of 11`)
    await expect.poll(() => matchInView(page)).toContain(words)
  }
  // Turn 200 of 240 lies at about 0.83 of the height. Scrolling there by hand must keep the
  // current match at 1, so the next Enter goes to 2.
  await viewport.evaluate((view) => void (view.scrollTop = view.scrollHeight * 0.83))
  await page.getByText('Answer 201.').waitFor({ state: 'attached' })
  await row.getByText('1 of 11', { exact: true }).waitFor()
  await step(page, 'Enter', '2 of 11')

  await find(page, 'answer 230.', '1 further down')
  await step(page, 'Enter', '1 of 1')
  await expect.poll(() => matchInView(page)).toContain('Answer 230.')
})

test('a match that is drawn because the reader scrolls towards it does not move the view', async () => {
  const { page, viewport } = await openChat()
  await goTo(page, 100)
  await page.keyboard.press('Escape')
  await find(page, 'answer 125.', '1 further down')
  const moved = await viewport.evaluate(async (view) => {
    while (!view.textContent.includes('Answer 125.')) {
      view.scrollTop += 200
      // Waits for a frame and then for a task after it, so the app can draw what the scroll
      // brought near before the text is looked at again.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    }
    const before = view.scrollTop
    // Time for a late correction of the scroll position, which would show as a difference here.
    await new Promise((resolve) => setTimeout(resolve, 300))
    return view.scrollTop - before
  })
  expect(Math.abs(moved)).toBeLessThan(2)
})

test('Enter right after typing finds what was typed', async () => {
  const { page } = await openChat()
  // Matches 15 and 150 to 159. With the added 5 only 155 is left, and Enter must not step through
  // the 11 earlier matches.
  await find(page, 'answer 15', '11 further up')
  await page.keyboard.type('5')
  await page.keyboard.press('Enter')
  await expect.poll(() => matchInView(page), { timeout: 3000 }).toContain('Answer 155.')
})

test('a jump to the very top stays there while a distant match is drawn', async () => {
  const { page, viewport } = await openChat('LongUnevenChat')
  await find(page, 'answer 11.', '1 further up')
  await step(page, 'Enter', '1 of 1')
  for (const share of [0.5, 0]) {
    // Goes halfway and then to the top, with the match in turn 11 still current. Drawing it
    // changes heights near the top, which must not push the view away from exactly 0.
    await viewport.evaluate((view, part) => void (view.scrollTop = view.scrollHeight * part), share)
    await page.waitForTimeout(300)
  }
  expect(await viewport.evaluate((view) => view.scrollTop)).toBe(0)
})

test('the first step back goes to the last match of a distant turn', async () => {
  const { page, row } = await openChat('LongUnevenChat')
  await find(page, 'fugue', '3 further up')
  await page.keyboard.press('Shift+Enter')
  await row.getByText('of 3').waitFor()
  await page.waitForTimeout(300)
  // The turn holds three matches. Coming from below, the step must land on the third, though the
  // turn had to be drawn before its matches could be placed.
  expect(await row.textContent()).toBe('3 of 3')
})

test('find opens folded work near and far, and keeps the one open in which the reader is', async () => {
  const { page } = await openChat('LongUnevenChat')
  await page.getByText('Answer 228.').waitFor({ state: 'attached' })
  await find(page, 'drawer 235', '1 of 1')
  await expect.poll(() => matchInView(page)).toContain('drawer 235')
  // Drawers 105 to 195, and 15.
  await find(page, 'drawer 1', '11 further up')
  for (const [key, place, words] of [
    ['Shift+Enter', 11, 'drawer 195'],
    ['Enter', 1, 'drawer 15.'],
    ['Enter', 2, 'drawer 105'],
  ] as const) {
    await step(page, key, `${place} of 11`)
    await expect.poll(() => matchInView(page)).toContain(words)
  }
  // Lets the scrolling settle before the line's place is taken. Closing find may fold other work
  // again, and that must not move the line that is being read.
  await page.waitForTimeout(500)
  const before = await topOf(page, 'drawer 105')
  await page.keyboard.press('Escape')
  await page.waitForTimeout(500)
  expect(await topOf(page, 'drawer 105')).toBeCloseTo(before!, 0)
})

test('a step skips turns that only match the syntax of a table', async () => {
  const { page } = await openChat('LongUnevenChat')
  await page.evaluate(() => window.main.wrote(window.session.user('Is 8 | 0 eight?'), window.session.agent('It is.')))
  await page.getByText('It is.').waitFor()
  // Counts the bars in the written text: each of the two tables has 3 in its header and 3 in the
  // row below, so 12, plus the one in the question.
  await find(page, '|', '13 of 13')
  // Drawn tables have no bars, so the step drops both of those turns and the total falls from 13
  // to 1.
  await step(page, 'Enter', '1 of 1')
  expect(await matchInView(page)).toContain('eight')
})

test('long code opens for a match in its hidden part, stays open when find closes, and folds for other words', async () => {
  const { page } = await openChat('LongUnevenChat')
  await page.evaluate(() => {
    const code = Array.from({ length: 90 }, (_, line) => (line === 60 ? 'the giraffe' : `line ${line}`)).join('\n')
    window.main.wrote(window.session.user('Show it'), window.session.agent(`\`\`\`\n${code}\n\`\`\`\n\nThat was all.`))
  })
  await page.getByText('That was all.').waitFor()
  await find(page, 'the giraffe', '1 of 1')
  await expect.poll(() => matchInView(page)).toContain('the giraffe')
  await page.keyboard.press('Escape')
  await page.waitForTimeout(300)
  expect(await page.getByText('the giraffe').isVisible()).toBe(true)
  // The same words are found again after the person has folded the code.
  await page.getByRole('button', { name: 'Show less' }).click()
  await expect.poll(() => page.getByText('the giraffe').count()).toBe(0)
  await find(page, 'the giraffe', '1 of 1')
  await expect.poll(() => matchInView(page)).toContain('the giraffe')
  await find(page, 'that was all', '1 of 1')
  await expect.poll(() => page.getByText('the giraffe').count()).toBe(0)
  // Lines 8 and 80 to 89.
  await find(page, 'line 8', ' of 11')
  await expect.poll(() => matchInView(page)).toContain('line 8')
})

test('a chat that was found by a line opens there, however far up it is', async () => {
  const { page } = await openChat('LongUnevenChat')
  const seek = async (line: string, words: string, shown = line) => {
    // A page function takes a single argument, so both values travel as one pair.
    await page.evaluate((given) => window.seek(...given), [line, words] as const)
    await expect.poll(() => isInView(page, shown)).toBe(true)
  }
  await seek('Answer 20.', 'answer')
  await page.evaluate(() => window.openTab(false))
  await page.getByText('Closed').waitFor()
  // The line is set while the tab is closed, so the chat must pick it up as it opens rather than
  // notice a change.
  await page.evaluate(() => {
    window.seek('Answer 100. A fugue, a fugue', 'fugue')
    window.openTab(true)
  })
  await expect.poll(() => isInView(page, 'Answer 100.')).toBe(true)
  // In folded work, and in a table, whose lines are drawn in another way.
  await seek('Looking in drawer 15.', 'drawer')
  // The line is given as written in the transcript, but the page shows it as separate cells, so a
  // single cell is looked for.
  await seek('| Voice | Seats |', 'seats', 'Seats')
  expect(await page.getByRole('search').count()).toBe(0)
})

/**
 * Looks for a paragraph or table heading that contains the words and lies wholly within the view.
 * Being drawn outside it, or cut off at an edge, doesn't count.
 */
const isInView = (page: Page, words: string) =>
  page.evaluate((wanted) => {
    const view = document.querySelector('[data-slot=message-scroller-viewport]')!.getBoundingClientRect()
    return Array.from(document.querySelectorAll('p, th')).some((each) => {
      const { bottom, top } = each.getBoundingClientRect()
      return each.textContent.includes(wanted) && top >= view.top && bottom <= view.bottom
    })
  }, words)
