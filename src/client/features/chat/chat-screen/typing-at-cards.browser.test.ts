/*
 * Checks in the browser where keystrokes go while a question or a request for a folder waits: into
 * the reply box, into the card's own text field, or to an answer. Each test puts up cards with
 * `main.asks`, which replaces the whole list, then presses keys and reads `main.answers` or the
 * text that arrived. The fixed waits are part of the cases: a card must have stood long enough to
 * be read before a key may answer it, so shortening them changes what is tested.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { answerByNumber, openChat } from '../../../../../tests/browser/open-chat.ts'

// What the person types while a card waits for an answer.

/** Types as a fast typist does, with uneven pauses. */
async function typeFast(page: Page, words: string) {
  // Space and Enter are pressed by their key names. The pauses repeat every five keys and add up
  // to 285 ms, with one long gap of 150 ms, so code that tells typing from a choice by its speed
  // meets both short and long gaps.
  for (const [at, letter] of Array.from(words).entries()) {
    await page.keyboard.press(letter === ' ' ? 'Space' : letter === '\n' ? 'Enter' : letter)
    await page.waitForTimeout([10, 60, 25, 150, 40][at % 5])
  }
}

test('what is typed into the reply box never answers a card, however slowly', async () => {
  const { box, page } = await openChat()
  await page.evaluate(() => window.main.asks([window.question('a', 1)]))
  await page.getByText('Where do we sing first?').waitFor()
  await page.keyboard.press('1')
  // The pause leaves the "1" standing alone, as a chosen number would. The focus is in the reply
  // box, so it stays text.
  await page.waitForTimeout(700)
  await page.keyboard.type(' moment')
  expect(await box.innerText()).toBe('1 moment')
  expect(await page.evaluate(() => window.main.answers)).toEqual([])
})

test('a message answers only a question that could be read before it was begun', async () => {
  const { page } = await openChat()
  // The line break at the end is typed as Enter, which sends the message.
  const send = (words: string) => page.keyboard.type(`${words}\n`)
  // Waits until that many messages have arrived before reading them. `toEqual` ignores undefined
  // fields, so a message without a question matches `{ read: [] }`.
  const creates = async (count: number) => {
    await expect.poll(() => page.evaluate(() => window.main.creates.length)).toBe(count)
    return page.evaluate(() => window.main.creates.map(({ read, viewing }) => ({ read, question: viewing?.question })))
  }
  // Begun before the cards come, so this message can't be a reply to them, however long they stand
  // before it is finished.
  await page.keyboard.type('yes, ')
  await page.evaluate(() => window.main.asks([window.question('a', 1), window.question('b', 1)]))
  await page.getByText('Where do we sing first?').waitFor()
  await page.waitForTimeout(1500)
  await send('alphabetically')
  await send('that is fine')
  expect(await creates(2)).toEqual([{ read: [] }, { read: [] }])
  await page.waitForTimeout(1500)
  await send('2')
  // After a further pause both questions count as read, and the message carries the one in front.
  // The "2" goes out as words and chooses nothing.
  expect((await creates(3)).at(-1)).toMatchObject({ read: ['a', 'b'], question: { text: 'Where do we sing first?' } })

  // A folder's card is in front of the question.
  await page.evaluate(() => window.main.asks([window.ask('Sheet music'), window.question('c', 1)]))
  await page.getByRole('group', { name: 'Sheet music' }).waitFor()
  await page.waitForTimeout(1500)
  await send('all of them')
  // The new question is hidden behind the folder's card, so its id is not added and no question
  // goes along. The two read earlier stay listed though their cards are gone.
  expect((await creates(4)).at(-1)).toEqual({ read: ['a', 'b'] })
})

test('words typed blindly on a card never choose an answer, and are all there', async () => {
  const { box, page } = await openChat()
  const card = page.locator('[data-slot=question-card]')
  const own = card.getByRole('textbox', { name: 'Your own answer' })
  const answers = () => page.evaluate(() => window.main.answers)
  const focusCard = () => page.locator('[data-card-home]').focus()
  await page.evaluate(() => window.main.asks([window.question('a', 3)]))
  await card.getByText('Where do we sing first?').waitFor()
  await focusCard()
  // On a focused button, a space or Enter would press it. Here both are dropped and the words
  // after them go to the person's own answer.
  await typeFast(page, ' \nno, keep them')
  expect(await own.inputValue()).toBe('no, keep them')
  // Nobody has read the question yet when this sentence ends.
  await typeFast(page, '\n')
  await page.waitForTimeout(700)
  // Still the first question after the wait, so that Enter didn't send the answer.
  await card.getByText('Where do we sing first?').waitFor()
  // A key that bounces doesn't send an empty answer to the next question, where the next words go at once.
  await typeFast(page, '\n\n')
  // Starts with digits that could each name an answer, yet all of it must arrive as text.
  await typeFast(page, '12 of them')
  await card.getByText('Which songs are in the first half?').waitFor()
  expect(await own.inputValue()).toBe('12 of them')
  await page.waitForTimeout(700)
  expect(await card.locator('[aria-pressed=true]').count()).toBe(0)
  await page.keyboard.press('Enter')
  // An arrow leads to an answer, which Enter chooses.
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Which coach do we take?')
  // Gives the third question time to be read, so that the Enter below counts.
  await page.waitForTimeout(600)
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  // The three replies go out as one answer, in the order of the questions, with typed words under
  // `picked` just like a chosen option.
  await expect
    .poll(answers)
    .toEqual([{ id: 'a', answer: { replies: [{ picked: ['no, keep them'] }, { picked: ['12 of them'] }, { picked: ['49 seats'] }] } }])

  await page.evaluate(() => window.main.asks([window.ask('Sheet music')]))
  await page.getByRole('group', { name: 'Can Tesselwick use this folder? Sheet music Documents › Choir' }).waitFor()
  // The answered one fades out.
  await card.waitFor({ state: 'detached' })
  await focusCard()
  await typeFast(page, ' \n3 are missing')
  // On a folder's card the words end up in the reply box, including the "3" that would decline if
  // it stood alone.
  expect(await box.innerText()).toBe('3 are missing')
  await page.waitForTimeout(700)
  // The one answer is that to the questions before; the folder's card got none.
  expect(await answers()).toHaveLength(1)
})

test('a number answers when the person goes on with Tab or F6, and Escape takes it back', async () => {
  const { box, page } = await openChat()
  const answers = () => page.evaluate(() => window.main.answers)
  const card = page.locator('[data-card-home]')
  const ask = async (name: string) => {
    await page.evaluate((folder) => window.main.asks([window.ask(folder)]), name)
    await page.getByRole('group', { name }).waitFor()
    // A number pressed sooner might be taken as typed blindly, and the test would then check
    // something else.
    await page.waitForTimeout(600)
    await card.focus()
  }
  await ask('Sheet music')
  await page.keyboard.press('1')
  await page.keyboard.press('Escape')
  await page.waitForTimeout(700)
  // The number alone has answered nothing yet, and after Escape the wait brings no late answer.
  // The focus stays on the card, so another number can follow.
  expect(await answers()).toEqual([])
  expect(await card.evaluate((element) => element === document.activeElement)).toBe(true)
  await page.keyboard.press('1')
  await page.keyboard.press('Tab')
  // Read without polling, so the answer must be there as soon as Tab has moved on.
  expect(await answers()).toEqual([{ id: 'ask-Sheet music', answer: 'allowed' }])

  await ask('Programme')
  await page.keyboard.press('3')
  // As F6 does.
  await box.focus()
  expect((await answers())[1]).toEqual({ id: 'ask-Programme', answer: 'declined' })
})

// The "3" picks the own answer when a letter follows, and is left out of the text. When a digit
// follows, it was the start of a number, so "30" is kept whole.
test.each([
  ['3only two', 'only two'],
  ['30 of them', '30 of them'],
])('%j typed on a question whose third answer is the person’s own says %j', async (typed, own) => {
  const { page } = await openChat()
  await page.evaluate(() => window.main.asks([window.question('a', 1)]))
  await page.getByText('Where do we sing first?').waitFor()
  await page.waitForTimeout(600)
  await page.locator('[data-card-home]').focus()
  await typeFast(page, typed)
  expect(await page.getByRole('textbox', { name: 'Your own answer' }).inputValue()).toBe(own)
})

test('two numbers or a held key answer no question that the person has not read', async () => {
  const { page } = await openChat()
  const card = page.locator('[data-slot=question-card]')
  await page.evaluate(() => window.main.asks([window.question('a', 3)]))
  await card.getByText('Where do we sing first?').waitFor()
  await page.waitForTimeout(600)
  await card.focus()
  await answerByNumber(page, '2')
  await card.getByText('Which songs are in the first half?').waitFor()
  // Still held down from the question before, and then a number that comes before the question can be read.
  await page.evaluate(() => document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: '2', repeat: true, bubbles: true })))
  // Comes too early to choose an answer, but isn't lost: it lands as text in the person's own
  // answer.
  await answerByNumber(page, '1')
  expect(await card.locator('[data-choice][aria-pressed=true]').count()).toBe(0)
  expect(await card.getByRole('textbox', { name: 'Your own answer' }).inputValue()).toBe('1')
})

test('cards that come while the person writes in one wait behind it', async () => {
  const { page } = await openChat()
  const own = page.getByRole('textbox', { name: 'Your own answer' })
  await page.evaluate(() => window.main.asks([window.question('a', 1)]))
  await own.click()
  await page.keyboard.type('In the ')
  // The question being written in comes last in the new list and must still stay in front, with
  // its text and focus.
  await page.evaluate(() => window.main.asks([window.ask('Sheet music'), window.question('b', 1), window.question('a', 1)]))
  await page.getByText('1 of 2').waitFor()
  await page.keyboard.type('park')
  expect(await own.inputValue()).toBe('In the park')
  expect(await page.locator('[data-slot=permission-ask]').count()).toBe(0)
  await page.keyboard.press('Enter')
  // Only once the answer is sent does the folder's card appear. The words typed right then must
  // not answer it, so one answer remains.
  await page.locator('[data-slot=permission-ask]').waitFor()
  await page.keyboard.type('and then')
  expect(await page.evaluate(() => window.main.answers)).toEqual([{ id: 'a', answer: { replies: [{ picked: ['In the park'] }] } }])
})
