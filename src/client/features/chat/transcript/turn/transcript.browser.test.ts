/*
 * Opens the transcript's scenes in a real browser and checks what a person would see there. A
 * scene is driven through functions that it puts on `window`, such as `play` and `write`, and read
 * through its page text, its recorded frames or its counters. Clicks whose effect lies outside the
 * transcript are read from the page's title, where the scenes write them.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'
import { MOST_DRAWN } from './drawn-span.ts'

const open = (name: string, options: Parameters<typeof openScene>[2] = {}) => openScene(import.meta.url, name, options)

test('a reply appears in complete words and rows, and nothing appears below it before its end', async () => {
  const page = await open('Streaming')
  await page.evaluate(() => window.play())
  await page.getByText('It is in the budget.').waitFor()
  const seen = await page.evaluate(() => window.framesSeen)
  // Frames from before the reply's first word are left out. Line breaks and the gaps between table
  // cells become single spaces, so that frames can be compared word by word.
  const typed = seen.filter((frame) => frame.includes('Here')).map((frame) => frame.replaceAll(/\s+/g, ' ').trim())
  const whole = typed.at(-1)!
  const end = 'holds until January.'
  // Cuts the last frame right after the reply's closing words, because the step and the second
  // answer follow them there.
  const wholeWords = whole.slice(0, whole.indexOf(end) + end.length).split(' ')
  const while_ = typed.filter((frame) => !frame.includes(end))
  let before = 0
  for (const frame of while_) {
    // A frame must equal the same number of whole words. “Here is what it co” has five, and the
    // first five are “Here is what it comes”, so a half word fails.
    expect(wholeWords.slice(0, frame.split(' ').length).join(' ')).toBe(frame)
    expect(frame.length).toBeGreaterThanOrEqual(before)
    before = frame.length
    // A table row appears with all its cells, and never as Markdown source.
    expect(frame).not.toMatch(/\||Hostel$|Entry$|seats$/)
  }
  // The number of frames depends on the computer. A busy one draws a dozen.
  expect(new Set(while_).size).toBeGreaterThan(5)
  // The frames without the closing words come first. If there are 40 of them, the step may appear
  // at index 40 at the earliest. A step that never appears gives -1 and fails too.
  expect(typed.findIndex((frame) => frame.includes('Put it into the budget'))).toBeGreaterThan(while_.length - 1)
})

test('a provider that falls silent inside a word is named below the text, and the half word isn’t shown', async () => {
  const page = await open('FallenSilent')
  await page.evaluate(() => window.play())
  await page.getByText('Waiting for OpenAI').waitFor()
  const said = await page.locator('[data-slot=turn-body]').innerText()
  // The scene dates the silence 10 seconds back, so the clock starts near 0:10. The open last
  // digit leaves a slow computer almost 10 seconds. “lo”, the start of a word, must be missing
  // before the notice.
  expect(said.replaceAll(/\s+/g, ' ')).toMatch(/^It can be Waiting for OpenAI 0:1\d/)
})

test('the work of a finished turn folds, and what is below it stays in place', async () => {
  const page = await open('Streaming')
  await page.evaluate(() => window.play())
  const words = page.getByText('It is in the budget.')
  await words.waitFor()
  const worked = page.locator('[data-transcript-row^="worked:"]')
  await worked.waitFor()
  const top = async () => (await words.boundingBox())?.y ?? 0
  const first = await top()
  // Leaves time for a late movement, which a comparison right after the fold would miss.
  await page.waitForTimeout(600)
  expect(Math.abs((await top()) - first)).toBeLessThan(2)
  expect(await page.getByText('Put it into the budget').count()).toBe(0)
  await worked.getByRole('button').click()
  await page.getByText('Put it into the budget').waitFor()
})

test('an answer that another one has overtaken stays in sight when its question folds away', async () => {
  const page = await open('Overtaken')
  await page.getByText('They are red.').waitFor()
  await page.getByText('Another answer: Blue').waitFor()
  expect(await page.getByText('Which color?').count()).toBe(0)
  await page.getByRole('button', { name: /^Worked/ }).click()
  // Once the work is unfolded, the separate line for the overtaken answer must go away again.
  await page.getByText('Another answer: Blue').waitFor({ state: 'detached' })
})

test('a working turn leaves no blank space below it if its lines get wider, for example after a zoom', async () => {
  const page = await open('Long')
  await page.getByText('Answer 299.').waitFor()
  // About 960 characters, enough to wrap at both widths that follow.
  await page.evaluate(() => window.write(` ${'And more words. '.repeat(60)}The last of them. `))
  await page.getByText('The last of them.').waitFor()
  // The distance between the bottom of the last turn and the bottom of its last child. A height
  // kept from narrower lines would show up here.
  const blank = () =>
    page
      .locator('[data-turn-body]')
      .last()
      .evaluate((turn) => turn.getBoundingClientRect().bottom - turn.lastElementChild!.getBoundingClientRect().bottom)
  expect(await blank()).toBeLessThan(1)
  // Narrow comes first, because the text is then at its tallest. Widening it afterwards takes
  // lines away, which is when a gap could remain.
  await page.setViewportSize({ width: 400, height: 700 })
  await expect.poll(blank).toBeLessThan(1)
  await page.setViewportSize({ width: 1200, height: 700 })
  await expect.poll(blank).toBeLessThan(1)
})

test('more text in the last of 300 turns only redraws that turn', async () => {
  const page = await open('Long')
  await page.getByText('Answer 299.').waitFor()
  const drawn = () => page.evaluate(() => ({ ...window.drawn }))
  const before = await drawn()
  await page.evaluate(() => window.write(' And one more thing. '))
  await page.getByText('one more thing.').waitFor()
  const after = await drawn()
  const turns = Object.keys(before).toSorted()
  // Turns that are far from the view were never drawn.
  expect(turns.length).toBeGreaterThan(3)
  // Rows that scroll in and out could add to the counters, so the number of turns ever drawn is
  // limited as well.
  expect(Object.keys(after).length).toBeLessThanOrEqual(MOST_DRAWN)
  // Leaves out the last id, whose turn has grown. This needs ids that sort in the order in which
  // they were made.
  expect(turns.slice(0, -1).filter((id) => after[id] !== before[id])).toEqual([])
})

test('a failed request is explained in words, with a way to continue', async () => {
  // The files that the reply hands over aren't served.
  const page = await open('Failed', { expectedErrors: /404/ })
  // One of them is on another computer, which its card names.
  await page.locator('[data-slot=unreachable-file]').getByText('On Maren’s laptop').first().waitFor()
  const failure = page.locator('[data-slot=message-error]')
  await failure.getByText('Your account is out of usage for now').waitFor()
  await failure.getByText('Your credit balance is too low').waitFor()
  // Compares the whole list, so an additional button or another order fails too.
  expect(await failure.getByRole('button').allTextContents()).toEqual(['Change model', 'Try again', 'Open provider settings', 'Details'])
  await failure.getByRole('button', { name: 'Try again' }).click()
  expect(await page.title()).toBe('again')
  await failure.getByRole('button', { name: 'Details' }).click()
  await failure.getByText('429', { exact: true }).waitFor()
  // The file changes of both turns can be undone.
  expect(await page.getByTitle('Undo 1').count()).toBe(2)
})

test.each(['LostConnection', 'ClosedWithoutConnection'])('a reply that waits for the connection says so (%s)', async (scene) => {
  const page = await open(scene)
  await page.getByText('You’re offline. Tesselwick will try again when you’re back online.').waitFor()
  // `count` doesn't wait. It is only meaningful because the offline notice is already visible at
  // this point.
  expect(await page.getByRole('button', { name: /^(?:Try again|Go on)$/ }).count()).toBe(0)
  await page.getByRole('button', { name: 'Don’t try again' }).waitFor()
})

test('days follow the calendar, even if one of them had 25 hours', async () => {
  const page = await open('Days')
  const session = await page.context().newCDPSession(page)
  // Sets the time zone of the page only. The dates below carry their own offsets, so the computer
  // that runs the test doesn't matter.
  await session.send('Emulation.setTimezoneOverride', { timezoneId: 'Europe/Berlin' })
  // Clocks were set back on Sunday, 25 October 2026.
  const now = Date.parse('2026-10-26T12:00:00+01:00')
  const label = (date: string) => page.evaluate(([at, from]) => window.dayWords(at, from), [Date.parse(date), now])
  expect(await label('2026-10-26T00:10:00+01:00')).toBe('Today')
  // This is 36.5 hours before `now`, and the day between the two midnights had 25 hours. Dividing
  // by 24 hours could miscount it.
  expect(await label('2026-10-25T00:30:00+02:00')).toBe('Yesterday')
  expect(await label('2026-10-24T23:30:00+02:00')).toBe('Saturday')
  expect(await label('2026-10-20T00:30:00+02:00')).toBe('Tuesday')
  // Six days back still gets a weekday. Seven days back is a Monday like `now` itself, so the date
  // is needed to tell them apart.
  expect(await label('2026-10-19T12:00:00+02:00')).toBe('Mon, Oct 19')
  expect(await label('2026-10-27T01:00:00+01:00')).toBe('Tue, Oct 27')
  expect(await label('2025-10-19T12:00:00+02:00')).toBe('Sun, Oct 19, 2025')
})

test('a chat shows what the person allowed, which chats were changed and that another model continues', async () => {
  const page = await open('Notes')
  await page.getByText('Switched from').waitFor()
  await page.getByText('Continued on this computer').waitFor()
  // A line in a right-to-left language ends on the left.
  const leftOf = (at: number) =>
    page.getByText('תודה!', { exact: true }).evaluate((line, from) => {
      // Measures a single character. Index 4 is the exclamation mark and index 0 the first letter,
      // so the mark must be further left.
      const letter = document.createRange()
      letter.setStart(line.lastChild!, from)
      letter.setEnd(line.lastChild!, from + 1)
      return letter.getBoundingClientRect().left
    }, at)
  expect(await leftOf(4)).toBeLessThan(await leftOf(0))
  const card = page.locator('[data-slot=chat-changes]')
  // The scene notes seven changes: five are listed at first, and the button reveals the other two.
  expect(await card.getByRole('listitem').count()).toBe(5)
  await card.getByRole('button', { name: 'Show 2 more' }).click()
  expect(await card.getByRole('listitem').last().textContent()).toBe('Tour, day 7Renamed from “Tour”')
  // The permission answer is part of the folded work, so the first fold has to be opened before
  // its line can be found.
  await page.locator('[data-transcript-row^="worked:"]').first().getByRole('button').click()
  await page.getByText('You allowed “Tour 2027” from now on.').waitFor()
  await page.getByRole('button', { name: 'GPT 5' }).first().hover()
  await page.getByText('Model ID:').waitFor()
})
