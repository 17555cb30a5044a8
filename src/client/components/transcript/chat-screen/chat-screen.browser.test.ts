/*
 * Drives the chat screen in a real browser and checks what a person would see while sending,
 * answering cards, scrolling, searching and recovering from failures. Most tests begin with
 * openChat, which opens a scene and leaves the focus in the reply box; the last two open a scene
 * in which the chat is not there yet. Through page.evaluate they call objects on window, such as
 * window.main and window.view, to cause events and to read back what the screen asked for.
 * Expected changes are polled for, while fixed waits come before checks that something did not
 * happen or has stayed.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene, type SceneOptions } from '../../../../../tests/browser/open-scene.ts'

async function openChat(scene = 'Chat', options: SceneOptions = {}) {
  const page = await openScene(import.meta.url, scene, options)
  const box = page.getByRole('textbox', { name: 'Reply' })
  // The transcript has to be drawn before anything is sent or measured, or counts and positions
  // would be taken from a half-filled screen.
  await page.locator('[data-slot=message-bubble]').last().waitFor()
  // Tests that go straight to page.keyboard rely on the focus that this click leaves in the box.
  await box.click()
  // Replaces whatever the box held. It resolves when the key has been pressed, not when the
  // message has gone, so callers poll for the result.
  const send = async (words: string) => {
    await box.fill(words)
    await page.keyboard.press('Enter')
  }
  // Gives a locator, which is looked up anew at each count. With exact set, 'go' does not count a
  // bubble that says 'go on'.
  const bubbles = (words: string) => page.locator('[data-slot=message-bubble]').getByText(words, { exact: true })
  return { box, bubbles, page, send, toasts: page.locator('[data-sonner-toast]') }
}
/**
 * The prompts of all creates so far, in the order in which they were made, those that were refused
 * included.
 */
const sent = (page: Page) => page.evaluate(() => window.main.creates.map(({ prompt }) => prompt))

test('words sent twice stand twice until their own messages come, and an old message of the same words settles neither', async () => {
  const { bubbles, page, send } = await openChat('LongChat')
  await send('go')
  await send('go')
  await expect.poll(() => bubbles('go').count()).toBe(2)
  await expect.poll(() => sent(page)).toEqual(['go', 'go'])
  // The one that was sent long ago comes with a page of older turns.
  await page.getByRole('region', { name: 'Messages' }).hover()
  // A negative delta scrolls up, here far enough to reach the top and bring in older turns.
  await page.mouse.wheel(0, -20_000)
  // Three are the two just sent and the old one. Had the old message settled one of them, the
  // count would have stayed at two.
  await expect.poll(() => bubbles('go').count()).toBe(3)

  const thinking = page.locator('[data-slot=thinking-row]')
  const store = () => page.evaluate(() => window.main.wrote(window.session.user('go', { createdAt: new Date() })))
  // Writes the first of the two messages. The count stays at three: the old one, the one now
  // stored and the one still waiting.
  await store()
  await thinking.waitFor({ state: 'attached' })
  expect(await bubbles('go').count()).toBe(3)
  // A whole turn begins and ends here, which must not end the wait for the second message.
  await page.evaluate(() => {
    window.main.work(true)
    window.main.work(false)
  })
  // The other is still on its way, so the chat is at work.
  await page.waitForTimeout(300)
  // Read after a pause and not polled, since a poll would pass at once and miss a row that
  // vanishes a moment later.
  expect(await thinking.count()).toBe(1)
  // With the second message stored nothing is left to wait for, so the thinking row goes, while
  // the bubbles stay three.
  await store()
  await expect.poll(() => thinking.count()).toBe(0)
  expect(await bubbles('go').count()).toBe(3)
})

test('a message that fails comes back before what was typed since, and those behind it keep their order', async () => {
  const { box, bubbles, page, send, toasts } = await openChat('Chat', { expectedErrors: /disk is full/ })
  await page.evaluate(() => {
    // Holds a send back until release is called, which leaves time to type while the first message
    // is still on its way.
    window.view.wait = true
    window.main.refuse('first')
  })
  await send('first')
  // The second message need not wait for the view itself. That nothing is sent yet shows that it
  // queues behind the first.
  await page.evaluate(() => (window.view.wait = false))
  await send('second')
  await page.waitForTimeout(100)
  expect(await sent(page)).toEqual([])
  await page.keyboard.type('a third, not')
  await page.evaluate(() => window.view.release())
  // The refused message is listed too, as the attempt is recorded. Its failure does not hold up
  // the second one.
  await expect.poll(() => sent(page)).toEqual(['first', 'second'])
  await toasts.getByText('Couldn’t send your message').waitFor()
  // Typed after the failed words were put back, to show that the caret is still at the end of what
  // was being written.
  await page.keyboard.type(' sent yet')
  // The failed words come first, then the newer ones. The pattern takes any white space between
  // them, as the box may render the break in more than one way.
  expect(await box.innerText()).toMatch(/^first\s+a third, not sent yet$/)
  expect(await toasts.count()).toBe(1)
  expect(await bubbles('first').count()).toBe(0)
  expect(await bubbles('second').count()).toBe(1)
  // What was marked in files has gone with the second message alone.
  expect(await page.evaluate(() => window.marked.sent)).toBe(1)
  // One draft has it all; nothing is left claimed.
  await expect
    .poll(() => page.evaluate(() => window.drafts()))
    .toMatchObject([{ chatId: expect.any(String), words: 'first\na third, not sent yet' }])
})

test('a reply that was begun, or that failed while the chat was closed, is there when it is opened again', async () => {
  const { box, page, send } = await openChat('Chat', { expectedErrors: /disk is full/ })
  // Typed but not sent, so after closing and opening the tab only the draft can bring it back.
  await page.keyboard.type('half a thou')
  await page.evaluate(() => window.openTab(false))
  await page.getByText('Closed').waitFor()
  await page.evaluate(() => window.openTab(true))
  await expect.poll(() => box.innerText()).toBe('half a thou')

  await page.evaluate(() => {
    window.view.wait = true
    window.main.refuse('a thought')
  })
  await send('a thought')
  // The tab closes while the message is still held back, so its failure comes only after the chat
  // was opened again and new words were typed.
  await page.evaluate(() => window.openTab(false))
  await page.getByText('Closed').waitFor()
  await page.evaluate(() => window.openTab(true))
  await box.click()
  await page.keyboard.type('another')
  await page.evaluate(() => window.view.release())
  // The box already holds 'another', so the failed words are offered beside it and do not
  // overwrite it.
  await page.getByText('Another reply: a thought').waitFor()
  expect(await box.innerText()).toBe('another')
  // Swaps the two: 'a thought' goes into the box and 'another' becomes the one on offer. The
  // second press swaps them back, so neither is lost.
  await page.getByRole('button', { name: 'Bring it back' }).click()
  await expect.poll(() => box.innerText()).toBe('a thought')
  await page.getByText('Another reply: another').waitFor()
  // Both are written by now, so no draft changes.
  await page.getByRole('button', { name: 'Bring it back' }).click()
  await page.getByText('Another reply: a thought').waitFor()
  expect(await box.innerText()).toBe('another')
})

test('the agent can be stopped while it works, and the chat says so until it has stopped', async () => {
  const { page, send } = await openChat()
  await send('go on')
  await page.evaluate(() => window.main.work(true))
  // Measured before the press, because the button has no box once it is gone.
  const place = await page.getByRole('button', { name: 'Stop' }).boundingBox()
  await page.getByRole('button', { name: 'Stop' }).click()
  await expect.poll(() => page.evaluate(() => window.main.calls)).toContain('stop')
  await page.evaluate(() => window.main.work(false))
  await expect.poll(() => page.getByRole('button', { name: 'Stop' }).count()).toBe(0)
  // A second press there must not reach what has moved up.
  const under = ({ height, width, x, y }: NonNullable<typeof place>) =>
    [x + 1, x + width - 1].map((at) => document.elementFromPoint(at, y + height / 2)?.closest('button')?.textContent)
  expect(await page.evaluate(under, place!)).toEqual([undefined, undefined])
})

test('the notice that a chat is archived leaves the way back in sight', async () => {
  const { page, toasts } = await openChat('Chat', { size: { width: 700, height: 700 } })
  await page.evaluate(() => window.archive())
  // The free space in pixels between the lower edge of the notice and the line at the foot; it is
  // negative when the two overlap. It is polled, since a notice may still be moving when first
  // measured.
  const gap = async () => {
    const [notice, foot] = [await toasts.getByText('Archived').boundingBox(), await page.getByText('This chat is archived.').boundingBox()]
    return foot!.y - (notice!.y + notice!.height)
  }
  await page.getByText('This chat is archived.').waitFor()
  await expect.poll(gap).toBeGreaterThan(8)
})

test('a reply that was begun is in its box again once its chat is back from the archive, and one that was sent is not', async () => {
  const { box, page, send, toasts } = await openChat()
  const thereAndBack = async () => {
    await page.evaluate(() => window.archive())
    await page.getByText('This chat is archived.').waitFor()
    // Narrowed to the notice of archiving, so that an Undo on another toast is not pressed.
    await toasts.filter({ hasText: 'Archived' }).getByRole('button', { name: 'Undo' }).click()
    await box.waitFor()
  }
  await box.fill('half a thought')
  await thereAndBack()
  expect(await box.innerText()).toBe('half a thought')
  // Puts the caret at the end, so that the next words are added after the restored ones wherever
  // the caret stood.
  await box.press('ControlOrMeta+End')
  await page.keyboard.type(' more')
  // Waits until the longer draft is written. The message sent next must then clear a stored draft,
  // not merely come before one.
  await expect.poll(() => page.evaluate(() => window.drafts())).toMatchObject([{ words: 'half a thought more' }])
  await send('all of it')
  await thereAndBack()
  // Trimmed, because an empty editable box can still report a line break as its text.
  expect((await box.innerText()).trim()).toBe('')
})

test('what cannot be read of the window keeps a message back, with its words', async () => {
  const { box, page, send, toasts } = await openChat('Chat', { expectedErrors: /no view/ })
  await page.evaluate(() => (window.view.wait = true))
  await send('hello')
  // Called with a reason, release makes the reading fail instead of letting it go on.
  await page.evaluate(() => window.view.release('no view'))
  await toasts.getByText('Couldn’t send your message').waitFor()
  // Nothing was created at all, unlike a refused message, which would be in this list.
  expect([await box.innerText(), await sent(page)]).toEqual(['hello', []])
  // A message that never left must not make the chat look as if the agent were at work.
  expect(await page.getByRole('button', { name: 'Stop' }).count()).toBe(0)
})

test('questions are answered in any order, go back together, and hand the keyboard on', async () => {
  const { box, page } = await openChat()
  const card = page.locator('[data-slot=question-card]')
  const answers = () => page.evaluate(() => window.main.answers)
  // Two cards at once: 'a' with three questions and 'b' with one. The second waits behind the
  // first, which shows as a single card edge.
  await page.evaluate(() => window.main.asks([window.question('a', 3), window.question('b', 1)]))
  await card.getByText('Where do we sing first?').waitFor()
  expect(await page.locator('[data-slot=card-edge]').count()).toBe(1)
  // A card that opens must not take the focus from someone who may be typing a reply.
  expect(await box.evaluate((element) => element === document.activeElement)).toBe(true)

  await card.getByRole('button', { name: 'Coach' }).click()
  // Answers the last of the three questions first. The card then returns to the first open one,
  // and nothing is sent while two are unanswered.
  await card.getByRole('button', { name: '49 seats' }).click()
  await card.getByText('Where do we sing first?').waitFor()
  expect(await answers()).toEqual([])
  // By keyboard from here on.
  await page.keyboard.press('3')
  await page.keyboard.type('In the park')
  await page.keyboard.press('Enter')
  await card.getByText('Which songs are in the first half?').waitFor()
  // Several songs may be picked, and the same number takes a pick back: 1, 2, 1 leaves only the
  // second, 'Psalms'. Such a question does not move on by itself, hence the press on Send.
  await page.keyboard.press('1')
  await page.keyboard.press('2')
  await page.keyboard.press('1')
  await card.getByRole('button', { name: 'Send' }).click()
  // The replies stand in the order of the questions, not in that of answering: '49 seats' was
  // picked first and comes last.
  await expect
    .poll(answers)
    .toEqual([{ id: 'a', answer: { replies: [{ picked: ['In the park'] }, { picked: ['Psalms'] }, { picked: ['49 seats'] }] } }])

  // After the first card has gone, the focus is on the next one, so that the following number
  // answers it without a click.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toContain('Sint-Pieters')
  expect(await page.locator('[data-slot=card-edge]').count()).toBe(0)
  await page.keyboard.press('2')
  await expect.poll(answers).toHaveLength(2)
  // With no card left the keyboard returns to the reply box, and the dock that held the cards is
  // removed.
  await expect.poll(() => box.evaluate((element) => element === document.activeElement)).toBe(true)
  await expect.poll(() => page.locator('[data-slot=composer-dock]').count()).toBe(0)
})

test('a question in a small window has one scrollbar, its last answer within reach and its buttons in view', async () => {
  const { page } = await openChat('Chat', { size: { width: 640, height: 350 } })
  await page.evaluate(() => window.main.asks([window.question('a', 3), window.question('b', 1)]))
  const docked = page.locator('[data-slot=docked-card]')
  await docked.getByText('Where do we sing first?').waitFor()
  // Counts the elements, the card included, that scroll by themselves: their content is over a
  // pixel higher than they are, which leaves out rounding, and their overflow is auto. Two would
  // mean a scrollbar within a scrollbar.
  const scrolling = () =>
    docked.evaluate(
      (card) =>
        [card, ...card.querySelectorAll('*')].filter(
          (part) => part.scrollHeight > part.clientHeight + 1 && getComputedStyle(part).overflowY === 'auto',
        ).length,
    )
  await expect.poll(scrolling).toBe(1)
  // True only when the whole height of the part lies within the card; a button that is cut off at
  // the edge does not pass.
  const isInView = async (part: Locator) => {
    const [inner, outer] = [await part.boundingBox(), await docked.boundingBox()]
    return inner!.y >= outer!.y && inner!.y + inner!.height <= outer!.y + outer!.height
  }
  await expect.poll(() => isInView(docked.getByRole('button', { name: 'Skip' }))).toBe(true)
  // Focus makes the browser scroll the field into view, as it would for someone who tabs to it.
  await docked.getByRole('textbox', { name: 'Your own answer' }).focus()
  await expect.poll(() => isInView(docked.getByRole('textbox', { name: 'Your own answer' }))).toBe(true)
})

test('a choice’s number pressed in the empty reply box answers the card, and begins a reply when more is typed', async () => {
  const { box, page } = await openChat()
  const answers = () => page.evaluate(() => window.main.answers)
  await page.evaluate(() => window.main.asks([window.question('a', 1)]))
  await page.getByText('Where do we sing first?').waitFor()
  // The digit is followed at once by more text, so it has to end up in the reply and not as an
  // answer.
  await page.keyboard.type('2 of us')
  expect(await box.innerText()).toBe('2 of us')
  await box.fill('')
  // Long enough for a digit that was merely held back to come through as an answer after all.
  await page.waitForTimeout(700)
  expect(await answers()).toEqual([])
  // The same key alone in an empty box is an answer, and leaves nothing behind in the box.
  await page.keyboard.press('2')
  await expect.poll(answers).toEqual([{ id: 'a', answer: { replies: [{ picked: ['The town hall'] }] } }])
  expect((await box.innerText()).trim()).toBe('')
})

test('several choices are picked from the empty reply box by their numbers, and sent by Return', async () => {
  const { box, page } = await openChat()
  await page.evaluate(() => window.main.asks([window.question('a', 2)]))
  await page.getByText('Where do we sing first?').waitFor()
  await page.keyboard.press('1')
  await page.getByText('Which songs are in the first half?').waitFor()
  for (const key of ['1', '2', 'Enter']) await page.keyboard.press(key)
  await expect.poll(() => page.locator('[data-choice][aria-pressed=true]').count()).toBe(2)
  // Neither the digits nor the Enter may have been written into the reply box, which has the focus
  // all along.
  expect((await box.innerText()).trim()).toBe('')
  await page.keyboard.press('Enter')
  // Only the number of songs picked is compared, not which they are.
  await expect
    .poll(() => page.evaluate(() => window.main.answers))
    .toMatchObject([{ answer: { replies: [{ picked: ['Sint-Pieters'] }, { picked: { length: 2 } }] } }])
})

test('the keys that turn pages read the chat from the reply box, and the words there once they are longer than it', async () => {
  const { box, page } = await openChat('LongChat')
  const top = () => page.getByRole('region', { name: 'Messages' }).evaluate(({ scrollTop }) => scrollTop)
  const before = await top()
  await page.keyboard.press('PageUp')
  // Asks for a real move of over 100 pixels, so that a small shift of the layout does not pass for
  // a turned page.
  await expect.poll(top).toBeLessThan(before - 100)
  await page.keyboard.press('ControlOrMeta+End')
  await expect.poll(top).toBeGreaterThan(before - 5)
  await box.fill(Array.from({ length: 40 }, (_, line) => `line ${line}`).join('\n'))
  // Measured again after filling, as a box that has grown may itself have moved the transcript.
  const end = await top()
  await page.keyboard.press('PageUp')
  await page.waitForTimeout(300)
  // The key now belongs to the words in the box, so the transcript stays where it was, give or
  // take five pixels.
  expect(Math.abs((await top()) - end)).toBeLessThan(5)
})

test('work that has stopped at a card says so, and a question stands on its card alone', async () => {
  const { page } = await openChat()
  const waiting = page.locator('[data-slot=message-scroller-content]').getByText('Waiting for your answer')
  // An evaluated function takes a single argument, so the tool's name and its input travel as one
  // pair.
  const write = (tool: string, input: object) =>
    page.evaluate(([name, given]) => window.main.wrote(window.session.agent([window.call(name, given)])), [tool, input] as const)
  await write('bash', { command: 'ls', activity: 'Look for the scores' })
  await page.evaluate(() => window.main.asks([window.ask('Sheet music')]))
  await waiting.waitFor()
  // Another card may stay open while the agent goes on.
  await page.evaluate(() => window.main.work(true))
  await expect.poll(() => waiting.count()).toBe(0)

  await page.evaluate(() => window.main.asks([window.question('a', 1)]))
  // Writes the call with the same question that the card shows. Drawn in both places, it would be
  // counted twice at the end.
  await write('choose', { questions: [{ question: 'Where do we sing first?', header: 'Venue', choices: [{ label: 'Sint-Pieters' }] }] })
  await page.evaluate(() => window.main.work(false))
  await waiting.waitFor()
  // The card is drawn on its own.
  await expect.poll(() => page.getByText('Where do we sing first?').count()).toBe(1)
})

test('a failure that the agent tries again by itself is told only once it has given up', async () => {
  const { page } = await openChat()
  const failure = page.locator('[data-slot=message-error]')
  await page.evaluate(() => {
    window.main.work(true)
    // A failure of a passing kind. Whether it is shown depends on the agent still being at work,
    // not on the error alone.
    const error = { kind: 'api-call', classification: 'transient', message: 'Overloaded', statusCode: 503 } as const
    window.main.wrote(window.session.agent([], { error }))
  })
  await page.locator('[data-slot=thinking-row]').waitFor()
  expect(await failure.count()).toBe(0)
  // The message itself is unchanged; only the end of the work brings out its error and the button.
  await page.evaluate(() => window.main.work(false))
  await failure.getByRole('button', { name: 'Try again' }).waitFor()
})

test('a permission is given once: a second press is not taken for the next card', async () => {
  const { page } = await openChat()
  await page.evaluate(() =>
    window.main.asks([window.ask('Scans', { answerable: false }), window.ask('Sheet music'), window.ask('Programme')]),
  )
  const allow = page.getByRole('button', { name: 'Allow', exact: true })
  await page.getByText('1 of 3').waitFor()
  await page.locator('[data-slot=permission-ask]').getByText('Sheet music', { exact: true }).waitFor()
  await allow.focus()
  // A new card does not take a press right away, so the test has to let that time pass before the
  // first Enter.
  await page.waitForTimeout(600)
  await page.keyboard.press('Enter')
  await page.getByText('1 of 2').waitFor()
  // Comes as soon as the next card is up, as with a double press. The single entry in the answers
  // shows that it was ignored.
  await page.keyboard.press('Enter')
  await page.waitForTimeout(600)
  expect(await page.evaluate(() => window.main.answers)).toEqual([{ id: 'ask-Sheet music', answer: 'allowed' }])
  // Now the second card has stood long enough and takes the press, which leaves only the one that
  // must be answered elsewhere.
  await page.keyboard.press('Enter')
  await page.getByText('You can answer this on Maren’s laptop.').waitFor()
})

test('an answer that could not be carried out says so on its card, which takes the next one', async () => {
  const { page } = await openChat()
  await page.evaluate(() => {
    // Asks are refused by their id, which is 'ask-' followed by the name given to window.ask.
    window.main.refuse('ask-Programme')
    window.main.asks([window.ask('Programme')])
  })
  const allow = page.getByRole('button', { name: 'Allow', exact: true })
  await page.waitForTimeout(600)
  await allow.click()
  const card = page.locator('[data-slot=permission-ask]')
  await card.getByRole('alert').waitFor()
  // The failure is told in one place only, on the card that it concerns.
  expect(await page.locator('[data-sonner-toast]').count()).toBe(0)
  // Only the first attempt was refused. The card goes away now, which shows that its button works
  // again after a failure.
  await allow.click()
  await card.waitFor({ state: 'detached' })
})

test('a card that opens keeps the end of the transcript in sight, and leaves who reads above alone', async () => {
  const { page } = await openChat('LongChat')
  const last = page.locator('[data-slot=turn-body]').last()
  const line = page.getByText('Question 232', { exact: true })
  const view = page.getByRole('region', { name: 'Messages' })
  // Gives the lower edges of a row and of the visible transcript, with the row's upper edge, in
  // window coordinates.
  const bottoms = async (of: typeof last) => {
    const [row, box] = [await of.boundingBox(), await view.boundingBox()]
    return { row: row!.y + row!.height, view: box!.y + box!.height, top: row!.y }
  }
  await page.evaluate(() => window.main.asks([window.question('a', 3)]))
  await page.waitForTimeout(600)
  const end = await bottoms(last)
  // The card has taken room from the transcript, yet the last turn still ends above the lower edge
  // of the view.
  expect(end.row).toBeLessThan(end.view)

  await page.evaluate(() => window.main.asks([]))
  await page.waitForTimeout(600)
  await view.hover()
  // Moves away from the end, so that the next card meets someone who is reading further up.
  await page.mouse.wheel(0, -700)
  await page.waitForTimeout(300)
  const { top } = await bottoms(line)
  await page.evaluate(() => window.main.asks([window.question('b', 3)]))
  await page.waitForTimeout(600)
  // With no decimals asked for, the line may move by less than half a pixel.
  expect((await bottoms(line)).top).toBeCloseTo(top, 0)
})

test('find opens the folds that hold its matches, and leaves the one open in which the reader stands', async () => {
  const { page } = await openChat()
  await page.keyboard.press('Control+f')
  await page.keyboard.type('read the letter')
  const row = page.getByRole('search')
  await row.getByText('1 of 1').waitFor()
  const step = page.getByText('Read the letter', { exact: true })
  // The step lies in a closed fold at first, so it can be seen only because find opened that fold.
  expect(await step.isVisible()).toBe(true)
  await page.keyboard.press('Escape')
  await expect.poll(() => row.count()).toBe(0)
  // Closing find must not shut the fold again, or the text being read would vanish. The focus goes
  // back to the reply box as well.
  expect(await step.isVisible()).toBe(true)
  expect(await page.getByRole('textbox', { name: 'Reply' }).evaluate((box) => box === document.activeElement)).toBe(true)
})

test.each(['LongChat', 'LongZoomedChat'])(
  'in a %s, find reaches what is not loaded, and writes nothing into the transcript',
  async (scene) => {
    const { page } = await openChat(scene)
    await page.keyboard.press('Control+f')
    const row = page.getByRole('search')
    await page.keyboard.type('question')
    await row.getByText('of 238').waitFor()
    await page.evaluate(() => {
      const content = document.querySelector('[data-slot=message-scroller-content]')!
      const seen: MutationRecord[] = []
      // Starts once the count is shown, so it records only what stepping through the matches does.
      // It sees added or removed nodes and changed text, not changed attributes.
      new MutationObserver((records) => seen.push(...records)).observe(content, { childList: true, characterData: true, subtree: true })
      Object.assign(window, { seen })
    })
    // Reads the match that is painted as the active one: its text, and how far its middle is from
    // the middle of the view. A match from 380 to 400 in a view from 100 to 700 is 10 off. Without
    // a match it gives Infinity, so that polling goes on.
    const painted = () =>
      page.evaluate(() => {
        const [name] = [...CSS.highlights.keys()].filter((key) => key.endsWith('-active'))
        const range = Array.from(CSS.highlights.get(name) ?? []).find((each): each is Range => each instanceof Range)
        const box = range?.getBoundingClientRect()
        const view = document.querySelector('[data-slot=message-scroller-viewport]')!.getBoundingClientRect()
        return {
          text: range?.cloneContents().textContent,
          off: box ? Math.abs((box.top + box.bottom) / 2 - (view.top + view.bottom) / 2) : Infinity,
        }
      })
    await page.keyboard.press('Shift+Enter')
    await page.keyboard.press('Shift+Enter')
    await page.waitForTimeout(200)
    // Matches are painted through CSS highlights, which mark ranges without wrapping them in
    // elements, so nothing may have been recorded.
    expect(await page.evaluate(() => (window as unknown as { seen: unknown[] }).seen.length)).toBe(0)

    // Selects the earlier word in the search field, so that typing replaces it.
    await page.keyboard.press('Control+a')
    await page.keyboard.type('lighthouse')
    await row.getByText('1 further up').waitFor()
    // The only match is in a part that is not loaded yet; Enter fetches it, and the count then
    // becomes '1 of 1'.
    await page.keyboard.press('Enter')
    await row.getByText('1 of 1').waitFor()
    // The negative precision widens the tolerance to 10 to the power 0.7, halved: about 2.5 pixels
    // from the middle. The text has the transcript's capital letter, so case did not matter.
    await expect.poll(painted).toEqual({ text: 'Lighthouse', off: expect.closeTo(0, -0.7) })
    await page.keyboard.press('Escape')
    expect(await page.evaluate(() => CSS.highlights.size)).toBe(0)
  },
)

test('the words that started a chat stay in their place while more are sent, and until their message is there', async () => {
  const { bubbles, page, send } = await openChat('StartedChat')
  // Undefined when the bubble has no box, which would then differ from the position measured
  // before.
  const top = async () => (await bubbles('Hello there').boundingBox())?.y
  const before = await top()
  await send('And one more thing')
  await bubbles('And one more thing').waitFor()
  expect(await top()).toBe(before)
  // The stored message takes over from the words shown so far: still one bubble, at exactly the
  // same height, with the later message untouched.
  await page.evaluate(() => window.main.wrote(window.session.user('Hello there', { createdAt: new Date() })))
  await page.waitForTimeout(200)
  expect([await bubbles('Hello there').count(), await bubbles('And one more thing').count(), await top()]).toEqual([1, 1, before])
})

test('a transcript that can no longer be read says why under what is there, and goes on from there', async () => {
  const { page } = await openChat()
  const write = (words: string) => page.evaluate((text) => window.main.wrote(window.session.agent(text)), words)
  // From here on reading the transcript fails with this reason, which the screen shows as it
  // stands.
  await page.evaluate(() => (window.main.broken.why = 'The disk does not answer.'))
  await write('Written meanwhile')
  await page.getByText('The disk does not answer.').waitFor()
  expect(await page.getByText('I need the folder with the sheet music for that.').count()).toBe(1)
  await page.evaluate(() => (window.main.broken.why = ''))
  await page.getByRole('button', { name: 'Retry' }).click()
  // This was written while reading failed, so Retry has to fetch what was missed and not only what
  // comes next.
  await page.getByText('Written meanwhile').waitFor()
  await expect.poll(() => page.getByText('Failed to load messages').count()).toBe(0)
  // Arrives without another press, which shows that the transcript is followed again after the
  // retry.
  await write('And since')
  await page.getByText('And since').waitFor()
})

test('a chat that the list lacks and that cannot be read says so until it can', async () => {
  const page = await openScene(import.meta.url, 'UnlistedChat')
  await page.evaluate(() => {
    // Set before the tab opens, so that the very first lookup already fails.
    window.main.lookup.answer = () => {
      throw new Error('The disk does not answer')
    }
    window.openTab(true)
  })
  const failure = page.getByText('Couldn’t open this chat.')
  await failure.waitFor()
  // It stays while the chat is asked for again.
  for (let times = 0; times < 15; times++) {
    expect(await failure.count()).toBe(1)
    await page.waitForTimeout(100)
  }
  // In one step, since the chat is also asked for without a press.
  await page.getByRole('button', { name: 'Retry' }).evaluate((button: HTMLButtonElement) => {
    const { sessionId } = window.session
    window.main.lookup.answer = () => ({ sessionId })
    button.click()
  })
  await page.getByRole('textbox', { name: 'Reply' }).waitFor()
})

test('a chat that is gone is called so after a while, and can be closed', async () => {
  const page = await openScene(import.meta.url, 'UnlistedChat')
  await page.evaluate(() => {
    // An answer without a sessionId, unlike one that throws, means that the lookup worked and
    // found no such chat.
    window.main.lookup.answer = () => ({})
    window.openTab(true)
  })
  // The click itself waits for the button, which covers the while that passes before the chat is
  // given up.
  await page.getByRole('button', { name: 'Close' }).click()
  await expect.poll(() => page.getByText('Closed').count()).toBe(1)
})
