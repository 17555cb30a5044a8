/*
 * Runs the chat in a real browser and checks the cards on which an agent asks questions or for
 * permission: the order of answers, focus, small windows, drafts and scrolling. Each test opens a
 * chat of its own and drives it through a fake main process on the page's window object. That
 * takes the whole list of open asks at once, so an empty list folds the card away, and it records
 * the answers sent. Several tests wait 600 ms before a key or click, because a new card ignores
 * input at first.
 */
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { answerByNumber, openChat } from '../../../../../tests/browser/open-chat.ts'

test('questions can be answered in any order, are sent together, and pass the focus on', async () => {
  const { box, page } = await openChat()
  const card = page.locator('[data-slot=question-card]')
  const answers = () => page.evaluate(() => window.main.answers)
  // A new card is marked as disabled until it can have been read, and ignores keys in that time,
  // so each round of typing below waits for the mark to go.
  const isReadable = () => expect.poll(() => card.getAttribute('aria-disabled')).toBeNull()
  await page.evaluate(() => window.main.asks([window.question('a', 3), window.question('b', 1)]))
  await card.getByText('Where do we sing first?').waitFor()
  expect(await page.locator('[data-slot=card-edge]').count()).toBe(1)
  expect(await box.evaluate((element) => element === document.activeElement)).toBe(true)

  await card.getByRole('button', { name: 'Coach' }).click()
  await card.getByRole('button', { name: '49 seats' }).click()
  await card.getByText('Where do we sing first?').waitFor()
  // The third question was answered first. The card has gone back to the first one that is still
  // open, and nothing is sent before all three have a reply.
  expect(await answers()).toEqual([])
  // From here on, everything is done by keyboard.
  await isReadable()
  await answerByNumber(page, '3')
  await page.keyboard.type('In the park')
  await page.keyboard.press('Enter')
  await card.getByText('Which songs are in the first half?').waitFor()
  await isReadable()
  // This question takes several choices, and a key turns its choice on or off: 1 goes on, 2 goes
  // on, 1 goes off again, which leaves only Psalms.
  for (const number of ['1', '2', '1']) await answerByNumber(page, number)
  await card.getByRole('button', { name: 'Send' }).click()
  await expect
    .poll(answers)
    .toEqual([{ id: 'a', answer: { replies: [{ picked: ['In the park'] }, { picked: ['Psalms'] }, { picked: ['49 seats'] }] } }])

  // The next card takes the focus, since the person was working in the card before. When the first
  // card arrived, the focus stayed in the box.
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Where do we sing first?')
  expect(await page.locator('[data-slot=card-edge]').count()).toBe(0)
  await isReadable()
  // A card with a single question is sent with its choice, without Send.
  await page.keyboard.press('2')
  await expect.poll(answers).toHaveLength(2)
  await expect.poll(() => box.evaluate((element) => element === document.activeElement)).toBe(true)
  await expect.poll(() => page.locator('[data-slot=composer-dock]').count()).toBe(0)
})

test('a question in a small window has one scrollbar, its last answer can be reached, and its buttons are visible', async () => {
  const { page } = await openChat('Chat', { size: { width: 640, height: 350 } })
  await page.evaluate(() => window.main.asks([window.question('a', 3), window.question('b', 1)]))
  const docked = page.locator('[data-slot=docked-card]')
  await docked.getByText('Where do we sing first?').waitFor()
  // Counts the parts that really scroll, the card itself included: their content is taller than
  // they are, and their overflow is auto. The 1 pixel allows for rounding.
  const scrolling = () =>
    docked.evaluate(
      (card) =>
        [card, ...card.querySelectorAll('*')].filter(
          (part) => part.scrollHeight > part.clientHeight + 1 && getComputedStyle(part).overflowY === 'auto',
        ).length,
    )
  await expect.poll(scrolling).toBe(1)
  const isInView = async (part: Locator) => {
    const [inner, outer] = [await part.boundingBox(), await docked.boundingBox()]
    return inner!.y >= outer!.y && inner!.y + inner!.height <= outer!.y + outer!.height
  }
  await expect.poll(() => isInView(docked.getByRole('button', { name: 'Skip' }))).toBe(true)
  await docked.getByRole('textbox', { name: 'Your own answer' }).focus()
  await expect.poll(() => isInView(docked.getByRole('textbox', { name: 'Your own answer' }))).toBe(true)

  // However many there are, each can be distinguished.
  await page.evaluate(() => {
    // Fourteen questions crowd the card with headers. The last one must still show its whole name,
    // which is the case when the text isn't wider than its element.
    const card = Array.from({ length: 14 }, (_, at) => ({ header: `Room ${at + 1}`, question: 'Who sleeps here?', choices: [] }))
    window.main.asks([window.question('c', 3, { card })])
  })
  const name = docked.getByRole('button', { name: 'Room 14' }).locator('span')
  await expect.poll(() => name.evaluate((words) => words.scrollWidth <= words.clientWidth)).toBe(true)
})

test('a permission in a small window can be answered without scrolling', async () => {
  const { page } = await openChat('Chat', { size: { width: 450, height: 320 } })
  await page.evaluate(() => window.main.asks([window.ask('Sheet music')]))
  const docked = page.locator('[data-slot=docked-card]')
  // The match is exact, since a name otherwise also matches longer names that contain it. Nothing
  // is scrolled or focused first, so both buttons must be in view as the card opens.
  for (const name of ['Allow', 'Not now']) {
    const isInView = async () => {
      const [inner, outer] = [await docked.getByRole('button', { name, exact: true }).boundingBox(), await docked.boundingBox()]
      return inner && outer && inner.y >= outer.y && inner.y + inner.height <= outer.y + outer.height
    }
    await expect.poll(isInView).toBe(true)
  }
})

test('a long reason scrolls on a permission in a low window, and what is allowed stays in view', async () => {
  const { page } = await openChat('Chat', { size: { width: 640, height: 360 } })
  await page.evaluate(() =>
    window.main.asks([window.ask('Scans', { askers: [{ reason: 'I need the scans for the programme. '.repeat(20) }] })]),
  )
  const docked = page.locator('[data-slot=docked-card]')
  const allowed = docked.getByText('Tesselwick will be able to read, change and move what’s inside.')
  const buttons = docked.getByRole('button', { name: 'Allow', exact: true })
  await expect
    .poll(async () => {
      // From top to bottom the order must be card edge, allowed text, buttons, card edge, without
      // overlap. While one of the boxes is missing the result isn't true, so the poll tries again.
      const [words, answers, card] = [await allowed.boundingBox(), await buttons.boundingBox(), await docked.boundingBox()]
      return (
        words &&
        answers &&
        card &&
        words.y > card.y &&
        words.y + words.height < answers.y &&
        answers.y + answers.height < card.y + card.height
      )
    })
    .toBe(true)
})

test('in an archived chat, questions can be answered and the agent can be stopped', async () => {
  const { page } = await openChat()
  await page.evaluate(() => window.archive())
  await page.getByText('This chat is archived.').waitFor()
  await page.evaluate(() => {
    // The foot of an archived chat shows Stop only when it is given a way to stop, so the agent is
    // set to work first.
    window.main.work(true)
    window.main.asks([window.question('a', 1)])
  })
  await page.getByRole('button', { name: 'The town hall' }).click()
  await expect.poll(() => page.evaluate(() => window.main.answers)).toHaveLength(1)
  await page.getByRole('button', { name: 'Stop' }).click()
  await expect.poll(() => page.evaluate(() => window.main.calls)).toContain('stop')
})

test('a question ignores keys and clicks until it can have been read, also the next one of the same card', async () => {
  const { page } = await openChat()
  const card = page.locator('[data-slot=question-card]')
  await page.evaluate(() => window.main.asks([window.question('a', 2)]))
  await card.getByRole('button', { name: 'Sint-Pieters' }).click()
  await card.getByText('Which songs are in the first half?').waitFor()
  // Both the key and the forced click come right after the next question appears. Force skips
  // Playwright's wait for an element to be ready, so the click really lands too early.
  await page.keyboard.press('Space')
  await card.locator('[data-choice]').nth(1).click({ force: true })
  expect(await card.locator('[data-choice] [data-selected]').count()).toBe(0)
  await card.locator('[data-choice]').nth(1).click()
  await expect.poll(() => card.locator('[data-choice] [data-selected]').count()).toBe(1)
})

test('what is filled in on a card is there when its chat opens again, and opens a later card that asks the same', async () => {
  const { page } = await openChat()
  const card = page.locator('[data-slot=question-card]')
  const own = card.getByRole('textbox', { name: 'Your own answer' })
  await page.evaluate(() => window.main.asks([window.question('a', 2)]))
  await card.getByRole('button', { name: 'Sint-Pieters' }).click()
  await card.getByText('Which songs are in the first half?').waitFor()
  // The first click may come too early to count, so it is repeated after the pause, which puts the
  // caret into the field for the typing.
  await own.click()
  await page.waitForTimeout(600)
  await own.click()
  await page.keyboard.type('Only the new')
  await page.evaluate(() => window.openTab(false))
  // Waiting until the card is gone makes sure that the checks below read a newly drawn card and
  // not the old one.
  await card.waitFor({ state: 'detached' })
  await page.evaluate(() => window.openTab(true))
  await card.getByText('Which songs are in the first half?').waitFor()
  expect(await own.inputValue()).toBe('Only the new')

  // Nor does a note take the keyboard when it comes back.
  await card.getByRole('button', { name: 'Add a note' }).click()
  await page.keyboard.type('By Friday')
  await page.evaluate(() => window.openTab(false))
  await card.waitFor({ state: 'detached' })
  await page.evaluate(() => window.openTab(true))
  const note = card.getByRole('textbox', { name: 'Note' })
  expect(await note.inputValue()).toBe('By Friday')
  expect(await note.evaluate((field) => field === document.activeElement)).toBe(false)

  // A different card with the same first question: its choice is already pressed, but it isn't
  // sent, as the empty list of answers at the end shows.
  await page.evaluate(() => window.main.asks([window.question('b', 1)]))
  await card.getByText('Where do we sing first?').waitFor()
  expect(await card.getByRole('button', { name: 'Sint-Pieters' }).getAttribute('aria-pressed')).toBe('true')
  // Own words replace the only choice.
  await own.fill('In the park')
  await expect.poll(() => card.getByRole('button', { name: 'Sint-Pieters' }).getAttribute('aria-pressed')).toBe('false')
  expect(await page.evaluate(() => window.main.answers)).toEqual([])
})

test('a permission that only another computer can give hides no question', async () => {
  const { page } = await openChat()
  await page.evaluate(() => window.main.asks([window.ask('Scans', { answerable: false, here: false }), window.question('a', 1)]))
  await page.getByText('Where do we sing first?').waitFor()
  // With the question gone, the permission is shown after all, and it can be declined here even
  // though it is marked as not answerable.
  await page.evaluate(() => window.main.asks([window.ask('Scans', { answerable: false, here: false })]))
  const notNow = page.getByRole('button', { name: 'Not now' })
  await notNow.waitFor()
  await page.waitForTimeout(600)
  await notNow.click()
  await expect.poll(() => page.evaluate(() => window.main.answers)).toEqual([{ id: 'ask-Scans', answer: 'declined' }])
})

test('work that waits for a card says so, and a question only appears on its card', async () => {
  const { page } = await openChat()
  const waiting = page.locator('[data-slot=message-scroller-content]').getByText('Waiting for your answer')
  // The function runs in the page and can't see the variables of the test, so the tool and its
  // input are passed along as one argument.
  const write = (tool: string, input: object) =>
    page.evaluate(([name, given]) => window.main.wrote(window.session.agent([window.call(name, given)])), [tool, input] as const)
  await write('bash', { command: 'ls', activity: 'Look for the scores' })
  await page.evaluate(() => window.main.asks([window.ask('Sheet music')]))
  await waiting.waitFor()
  // Another card may stay open while the agent continues.
  await page.evaluate(() => window.main.work(true))
  await expect.poll(() => waiting.count()).toBe(0)

  await page.evaluate(() => window.main.asks([window.question('a', 1)]))
  // The agent's call holds the same question as the card. The count of 1 below proves that the
  // transcript doesn't repeat it.
  await write('choose', { questions: [{ question: 'Where do we sing first?', header: 'Venue', choices: [{ label: 'Sint-Pieters' }] }] })
  await page.evaluate(() => window.main.work(false))
  await waiting.waitFor()
  // The card is drawn separately.
  await expect.poll(() => page.getByText('Where do we sing first?').count()).toBe(1)
})

test('a permission is given once, and a second click does not apply to the next card', async () => {
  const { page } = await openChat()
  await page.evaluate(() =>
    window.main.asks([window.ask('Scans', { answerable: false }), window.ask('Sheet music'), window.ask('Programme')]),
  )
  const allow = page.getByRole('button', { name: 'Allow', exact: true })
  await page.getByText('1 of 3').waitFor()
  // The permission that can't be answered here is first in the list, but Sheet music is shown
  // before it.
  await page.locator('[data-slot=permission-ask]').getByText('Sheet music', { exact: true }).waitFor()
  await allow.focus()
  await page.waitForTimeout(600)
  await page.keyboard.press('Enter')
  await page.getByText('1 of 2').waitFor()
  // This Enter comes at once, while the new card still ignores input. The pause after it leaves
  // time for a wrong answer to turn up before the answers are counted.
  await page.keyboard.press('Enter')
  await page.waitForTimeout(600)
  expect(await page.evaluate(() => window.main.answers)).toEqual([{ id: 'ask-Sheet music', answer: 'allowed' }])
  // The focus is on the question.
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => window.main.answers)).toHaveLength(1)
  // The arrow key leaves the question for the answers, so Enter works again. What remains is the
  // permission that only another computer can give.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByText('You can answer this on Maren’s laptop.').waitFor()
})

test('an answer that could not be carried out says so on its card, which accepts the next one', async () => {
  const { page } = await openChat()
  await page.evaluate(() => {
    // Makes the first answer fail; the second click below succeeds and removes the card. The
    // failure has to show on the card itself and not as a toast.
    window.main.refuse('ask-Programme')
    window.main.asks([window.ask('Programme')])
  })
  const allow = page.getByRole('button', { name: 'Allow', exact: true })
  await page.waitForTimeout(600)
  await allow.click()
  const card = page.locator('[data-slot=permission-ask]')
  await card.getByRole('alert').waitFor()
  expect(await page.locator('[data-sonner-toast]').count()).toBe(0)
  await allow.click()
  await card.waitFor({ state: 'detached' })
})

test('an opening card keeps the end of the transcript visible, without moving somebody who is reading above', async () => {
  const { page } = await openChat('LongChat')
  const last = page.locator('[data-slot=turn-body]').last()
  const line = page.getByText('Question 232', { exact: true })
  const view = page.getByRole('region', { name: 'Messages' })
  // Returns the lower edges of a row and of the transcript's view, and the row's top, all measured
  // from the top of the window.
  const bottoms = async (of: typeof last) => {
    const [row, box] = [await of.boundingBox(), await view.boundingBox()]
    return { row: row!.y + row!.height, view: box!.y + box!.height, top: row!.y }
  }
  await page.evaluate(() => window.main.asks([window.question('a', 3)]))
  await page.waitForTimeout(600)
  const end = await bottoms(last)
  expect(end.row).toBeLessThan(end.view)

  await page.evaluate(() => window.main.asks([]))
  await page.waitForTimeout(600)
  await view.hover()
  await page.mouse.wheel(0, -700)
  await page.waitForTimeout(300)
  const { top } = await bottoms(line)
  await page.evaluate(() => window.main.asks([window.question('b', 3)]))
  await page.waitForTimeout(600)
  // With 0 digits, the two positions may differ by less than half a pixel.
  expect((await bottoms(line)).top).toBeCloseTo(top, 0)
})

test('a chat never gets a scrollbar of its own while a card opens and folds away', async () => {
  const { page } = await openChat('Chat')
  /** How far the chat could be scrolled at most in the next moments. */
  const hidden = () =>
    page.locator('[data-slot=chat-conversation]').evaluate(async (chat) => {
      // Measures in each frame for 700 ms and keeps the largest value, because a single check at
      // the end would miss a scrollbar that shows for only a moment.
      let most = 0
      for (const end = performance.now() + 700; performance.now() < end;) {
        await new Promise((next) => void requestAnimationFrame(next))
        most = Math.max(most, chat.scrollHeight - chat.clientHeight)
      }
      return most
    })
  for (const count of [1, 0]) {
    // Not awaited yet: the measuring has to be under way before the card opens or folds, or the
    // first frames would be missed.
    const watched = hidden()
    await page.evaluate((asked) => window.main.asks(asked ? [window.question('a', 3)] : []), count)
    expect(await watched).toBe(0)
  }
})
