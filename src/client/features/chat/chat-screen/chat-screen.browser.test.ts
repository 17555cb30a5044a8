/*
 * Checks in a real browser what a person sees of a chat while paging, searching, and meeting
 * failures or a chat that goes away. The tests open a scene by name, then press keys or use the
 * handles that the scene puts on window, such as main, session and openTab, to change the chat
 * from outside. Results are mostly awaited with polls and locators. Fixed waits stand mainly where
 * scrolling must settle or where something must not happen, since a poll would pass there before
 * the app had time to do it.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import { openChat } from '../../../../../tests/browser/open-chat.ts'

test('Page Up in the reply box turns one page each time, also where older messages are only drawn then', async () => {
  const { page } = await openChat('LongChat')
  const question = page.getByText(/^Question \d+/)
  // Gives the number of the first question below the top 60 pixels: slice(9) drops “Question ”, so
  // “Question 214” gives 214. With no such question it gives NaN, which fails both comparisons
  // below.
  const firstSeen = () =>
    question.evaluateAll((all) =>
      Number.parseInt(all.find((each) => each.getBoundingClientRect().top > 60)?.textContent.slice(9) ?? '', 10),
    )
  let before = await firstSeen()
  for (let pages = 0; pages < 8; pages++) {
    await page.keyboard.press('PageUp')
    await page.waitForTimeout(700)
    const now = await firstSeen()
    // Numbers fall on the way up, so going from 236 to 233 gives 3. Zero would mean that the view
    // is stuck, and 6 or more that it jumped past a page while older messages were being drawn.
    expect(before - now).toBeGreaterThan(0)
    expect(before - now).toBeLessThan(6)
    before = now
  }
})

test('Page Up and Down scroll the chat from the reply box, unless its text is longer than the box', async () => {
  const { box, page } = await openChat('LongChat')
  /** The distance to the end, in heights of the view. */
  const below = () =>
    page
      .getByRole('region', { name: 'Messages' })
      .evaluate(({ clientHeight, scrollHeight, scrollTop }) => (scrollHeight - scrollTop) / clientHeight - 1)
  // At the end the distance is 0: a height of 3000, a view of 700 and a scrollTop of 2300 give 700
  // / 700 - 1. At a scrollTop of 1600 it is 1, one view higher.
  await page.keyboard.press('PageUp')
  await expect.poll(below).toBeGreaterThan(0.5)
  await page.keyboard.press('ControlOrMeta+End')
  await expect.poll(below).toBeLessThan(0.01)
  // Holding the key down scrolls one page after the other.
  for (let time = 0; time < 10; time++) {
    // Pressing down again without letting go sends repeated key events, as a held key does. The
    // ten of them must add up to more than three views.
    await page.keyboard.down('PageUp')
    await page.waitForTimeout(30)
  }
  await page.keyboard.up('PageUp')
  await expect.poll(below).toBeGreaterThan(3)
  await page.keyboard.press('ControlOrMeta+End')
  await expect.poll(below).toBeLessThan(0.01)
  // Forty lines don't fit in the box, so Page Up belongs to the text here. The fixed wait gives a
  // wrong scroll of the chat time to show.
  await box.fill(Array.from({ length: 40 }, (_, line) => `line ${line}`).join('\n'))
  await page.keyboard.press('PageUp')
  await page.waitForTimeout(300)
  expect(await below()).toBeLessThan(0.01)
})

test('a failure that the agent retries by itself is only shown once it has given up', async () => {
  const { page } = await openChat()
  const failure = page.locator('[data-slot=message-error]')
  // The agent is set to work before the failure is written, so the failure arrives while a retry
  // can still follow.
  await page.evaluate(() => {
    window.main.work(true)
    const error = { kind: 'api-call', classification: 'transient', message: 'Overloaded', statusCode: 503 } as const
    window.main.wrote(window.session.agent([], { error }))
  })
  await page.locator('[data-slot=thinking-row]').waitFor()
  // The thinking row has been awaited first. Without that, a count of 0 could just mean that
  // nothing had been drawn yet.
  expect(await failure.count()).toBe(0)
  // Nothing new is written here. The end of the work alone turns the failure already in the
  // transcript into one that is shown.
  await page.evaluate(() => window.main.work(false))
  await failure.getByRole('button', { name: 'Try again' }).waitFor()

  const waiting = page.getByText('Waiting for one of your other tasks to finish').first()
  // The second failure carries a code in its response body and a time to retry one minute ahead.
  // It must show as waiting for another task, without the thinking row.
  await page.evaluate(() => {
    window.main.work(true)
    const error = { kind: 'api-call', classification: 'rate-limit', message: 'Busy', statusCode: 429 } as const
    const responseBody = '{"error":{"code":"concurrency-limit"}}'
    const retryAt = new Date(Date.now() + 60_000)
    window.main.wrote(window.session.agent([], { error: { ...error, responseBody }, retryAt }))
  })
  await waiting.waitFor()
  await page.waitForTimeout(1000)
  expect(await page.locator('[data-slot=thinking-row]').count()).toBe(0)
  await page.evaluate(() => window.main.work(false))
  // The earlier failure is still in the transcript and may have a button too, so the last one is
  // awaited.
  await failure.getByRole('button', { name: 'Try again' }).last().waitFor()
  expect(await waiting.count()).toBe(0)
})

test('find opens folds with matches, and keeps the one open in which the reader is', async () => {
  const { page } = await openChat()
  await page.keyboard.press('Control+f')
  const row = page.getByRole('search')
  await row.waitFor()
  // The words are the explanation of a tool call, which lies in a fold, and they are typed in
  // lower case to match “Read the letter”.
  await page.keyboard.type('read the letter')
  await row.getByText('1 of 1').waitFor()
  const step = page.getByText('Read the letter', { exact: true })
  expect(await step.isVisible()).toBe(true)
  await page.keyboard.press('Escape')
  await expect.poll(() => row.count()).toBe(0)
  expect(await step.isVisible()).toBe(true)
  expect(await page.getByRole('textbox', { name: 'Reply' }).evaluate((box) => box === document.activeElement)).toBe(true)
})

test.each(['LongChat', 'LongZoomedChat'])(
  'in a %s, find reaches messages that are not loaded, and writes nothing into the transcript',
  async (scene) => {
    const { page } = await openChat(scene)
    await page.keyboard.press('Control+f')
    const row = page.getByRole('search')
    await row.waitFor()
    await page.keyboard.type('question')
    // The scene has 240 turns, but turn 39 asks about the Lighthouse and turn 222 says “go”, which
    // leaves 238 with “Question”.
    await row.getByText('of 238').waitFor()
    await page.evaluate(() => {
      const content = document.querySelector('[data-slot=message-scroller-content]')!
      const seen: MutationRecord[] = []
      // Starts after the count has appeared, so that only the steps are recorded. Marking a match
      // with an element or changed text would add a record, while a CSS highlight adds none.
      // Changed attributes are not observed.
      new MutationObserver((records) => seen.push(...records)).observe(content, { childList: true, characterData: true, subtree: true })
      Object.assign(window, { seen })
    })
    const painted = () =>
      page.evaluate(() => {
        // Finds the highlight by the end of its name. The distance is taken between the middle of
        // the match and the middle of the view, and is Infinity while no match is painted.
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
    expect(await page.evaluate(() => (window as unknown as { seen: unknown[] }).seen.length)).toBe(0)

    // Selects the old words in the search field, so that typing replaces them.
    await page.keyboard.press('Control+a')
    await page.keyboard.type('lighthouse')
    await row.getByText('1 further up').waitFor()
    await page.keyboard.press('Enter')
    await row.getByText('1 of 1').waitFor()
    // A precision of -0.7 allows a difference of 10^0.7 / 2, so the match must lie within about
    // 2.5 pixels of the middle.
    await expect.poll(painted).toEqual({ text: 'Lighthouse', off: expect.closeTo(0, -0.7) })
    await page.keyboard.press('Escape')
    expect(await page.evaluate(() => CSS.highlights.size)).toBe(0)
  },
)

test('an unreadable transcript says why below what is there, and continues from there', async () => {
  const { page } = await openChat()
  const write = (words: string) => page.evaluate((text) => window.main.wrote(window.session.agent(text)), words)
  await page.evaluate(() => (window.main.broken.why = 'The disk isn’t responding.'))
  await write('Written meanwhile')
  await page.getByText('The disk isn’t responding.').waitFor()
  expect(await page.getByText('I need the folder with the sheet music for that.').count()).toBe(1)
  await page.evaluate(() => (window.main.broken.why = ''))
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('Written meanwhile').waitFor()
  await expect.poll(() => page.getByText('Failed to load messages').count()).toBe(0)
  // A second message shows that the chat follows new writing again, and didn't just load once
  // after the click.
  await write('And since')
  await page.getByText('And since').waitFor()
})

test('an unlisted chat that cannot be read says so until it can', async () => {
  const page = await openScene(import.meta.url, 'UnlistedChat')
  // The failing answer must be in place before the tab opens, or the first lookup could succeed
  // and the chat would be shown.
  await page.evaluate(() => {
    window.main.lookup.answer = () => {
      throw new Error('The disk does not answer')
    }
    window.openTab(true)
  })
  const failure = page.getByText('Couldn’t open this chat.')
  await failure.waitFor()
  // The message stays while the chat is requested again.
  for (let times = 0; times < 15; times++) {
    // The checks span about 1.5 seconds, longer than the second between two lookups, so at least
    // one new attempt falls within them.
    expect(await failure.count()).toBe(1)
    await page.waitForTimeout(100)
  }
  // In one step, because the app also retries by itself.
  await page.getByRole('button', { name: 'Try again' }).evaluate((button: HTMLButtonElement) => {
    const { sessionId } = window.session
    window.main.lookup.answer = () => ({ sessionId })
    button.click()
  })
  await page.getByRole('textbox', { name: 'Reply' }).waitFor()
})

test('a chat that disappears while it is open is reported as gone after a while, keeps unsent text, and can be closed', async () => {
  const page = await openScene(import.meta.url, 'UnlistedChat')
  await page.evaluate(() => window.openTab(true))
  await page.getByRole('textbox', { name: 'Reply' }).fill('About the hall')
  // An answer without a sessionId means that the chat wasn't found, unlike an error. The button
  // can take about 5 seconds to appear: up to 2 until the next lookup and 3 of grace.
  await page.evaluate(() => (window.main.lookup.answer = () => ({})))
  await page.getByRole('button', { name: 'Use your reply in a new chat' }).click()
  const [at, id] = [expect.any(Number), expect.any(String)]
  expect(await page.evaluate(() => window.drafts())).toEqual([{ id, createdAt: at, updatedAt: at, words: 'About the hall' }])
  await page.getByRole('button', { name: 'Close' }).click()
  await expect.poll(() => page.getByText('Closed').count()).toBe(1)
})

test('a chat of which nothing can be read yet doesn’t say that it has no messages', async () => {
  const { page } = await openChat()
  // Emptying the chat first proves that the words about no messages do appear, so that their
  // absence after the notice means something.
  await page.evaluate(() => window.main.remove(...window.session.messages.map(({ id }) => id)))
  const empty = page.getByText('No messages yet')
  await empty.waitFor()
  await page.evaluate(() => window.main.lacks([{ device: 'dev_b', on: 'Study', why: 'newer' }]))
  await page.getByText('Part of this chat, written on Study, needs a newer version of the app.').waitFor()
  await expect.poll(() => empty.count()).toBe(0)
})
