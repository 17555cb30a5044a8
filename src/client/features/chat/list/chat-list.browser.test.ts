/*
 * Drives the chat list in a real browser page and checks what a person would see while using the
 * keyboard, the mouse, menus and the search. Each test opens a scene by name and gets its own page
 * to work on. It then steers the scripted server behind the list through functions that the scene
 * puts on the global object, for example to hold answers back, make them fail or change a row.
 * What the list did is read from the page itself or from the arrays `opened`, `saved` and
 * `meanings` that the scene fills.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

/**
 * What the scenes put on the global object of the page. Functions given to `page.evaluate` run in
 * the page, where the variables of a test don't exist, so values have to go in as arguments. The
 * cast to this type is only for the compiler and leaves nothing behind at run time.
 */
type Scene = typeof globalThis & {
  meanings: string[]
  opened: string[]
  saved: unknown[]
  change: (id: string, fields: object) => void
  setFailing: (fails: boolean) => void
  setSlow: (slow: boolean) => void
  show: (id: string) => void
}
const open = (name: string, options?: Parameters<typeof openScene>[2]) => openScene(import.meta.url, name, options)
/**
 * Empties the array as it reads it, so a test sees only what was opened since the last call. That
 * also makes it unfit for polling: a retry would have lost what the previous try took out.
 */
const openedIn = (page: Page) => page.evaluate(() => (globalThis as Scene).opened.splice(0))
const list = (page: Page) => page.getByRole('list', { name: 'Chats', exact: true })
/**
 * Matches a part of the row's text and ignores case, so "Chat 3" also finds "Chat 30". Where
 * several rows can match, the tests add `first()`.
 */
const row = (page: Page, title: string) => list(page).getByRole('listitem').filter({ hasText: title })
/** Presses the button in the notice with this text. */
const undo = (page: Page, notice: string) =>
  page.locator('[data-sonner-toast][data-removed=false]', { hasText: notice }).getByRole('button', { name: 'Undo' }).click()
const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent ?? '')

test('arrow keys open one chat after another, a held one only where it stops, and Return moves to the reply box', async () => {
  const page = await open('Chats')
  const first = row(page, 'Choir tour budget').getByRole('button').first()
  await first.focus()
  // The chat in the first row is already open and there is no row above it, so this must open
  // nothing.
  await page.keyboard.press('ArrowUp')
  expect(await openedIn(page)).toEqual([])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  expect(await openedIn(page)).toEqual(['Letter to the landlord', 'Sort the scanned receipts'])

  // Moves past the heading of the previous day, with the key held down.
  await page.keyboard.down('ArrowDown')
  // Without a pause, because that would open the chat.
  await Promise.all(Array.from({ length: 3 }, () => page.keyboard.down('ArrowDown')))
  // The first press opens the dentist chat. The three repeats only move on, past "Thursday’s
  // meeting" and "Soup for eleven people" to "Fahrplan", which is opened because the key stops
  // there. Hence two opened chats for four steps.
  await page.keyboard.up('ArrowDown')
  await expect.poll(() => focused(page)).toContain('Fahrplan')
  // Looks at the length without emptying the array, so that the poll can repeat until the second
  // chat is there. `openedIn` takes both out afterwards.
  await expect.poll(() => page.evaluate(() => (globalThis as Scene).opened.length)).toBe(2)
  expect(await openedIn(page)).toEqual([
    'Which dentist has Saturday hours',
    'Fahrplan nach İstanbul und zurück nach Görlitz mit dem Nachtzug',
  ])

  // From "Fahrplan" the press goes to "Text for the programme" and the repeat to "What a boiler
  // costs", the last row that isn't archived. Return follows right after the key is released, so
  // it has to work for a row that the held key has only just reached.
  await page.keyboard.down('ArrowDown')
  await page.keyboard.down('ArrowDown')
  await page.keyboard.up('ArrowDown')
  await page.keyboard.press('Enter')
  expect(await openedIn(page)).toContain('What a boiler costs')
  await expect.poll(() => page.getByLabel('Message').evaluate((field) => field === document.activeElement)).toBe(true)

  // Wherever the focus was in the list, it returns to the open chat.
  await first.focus()
  // Taking the focus out of the list is what makes its tab stop go back to the open chat. The
  // locator below has to match exactly one element, so the test also fails if two entries are in
  // the tab order.
  await page.getByLabel('Message').focus()
  expect(await page.locator('[data-entry][tabindex="0"]').textContent()).toContain('What a boiler costs')
})

test.each(['click', 'Return'])(
  'what is typed right after a %s opens a chat is in its reply box, however busy the window is',
  async (how) => {
    const page = await open('Chats')
    const chat = row(page, 'Letter to the landlord').getByRole('button').first()
    await chat.focus()
    // Makes every animation frame come 300 ms late, as in a window with too much to do. If the
    // reply box got its focus in a frame, the first letters would be typed before that and be
    // missing.
    await page.evaluate(() => {
      const draw = requestAnimationFrame
      globalThis.requestAnimationFrame = (then) => Number(setTimeout(() => draw(then), 300))
    })
    await (how === 'click' ? chat.click() : page.keyboard.press('Enter'))
    // There is deliberately no wait before this. The box has to have the focus by the time the
    // click or key press is done.
    await page.keyboard.type('Quick words')
    await expect.poll(() => page.getByLabel('Message').innerText()).toBe('Quick words')
  },
)

test('a chat can be renamed at its row and at its title, and a refused title is reverted and can be tried again', async () => {
  const page = await open('Chats')
  await row(page, 'Soup for eleven').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  const field = page.getByLabel('Chat name')
  // `page.keyboard` types into whatever has the focus, so the field must have it before the first
  // letter.
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true)
  await page.keyboard.type('Soup for twelve')
  // Arrows and Escape belong to the field.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await row(page, 'Soup for twelve').waitFor()
  // Covers the right click, the arrow key and Return in the field: none of them may open a chat.
  expect(await openedIn(page)).toEqual([])

  await page.evaluate(() => (globalThis as Scene).setFailing(true))
  // The same field opens from the title above the conversation. It belongs to the first chat,
  // because the scene starts with that one open.
  await page.getByRole('main').getByRole('button', { name: 'Choir tour budget' }).click()
  await field.fill('What the choir tour costs with one coach, two nights and three meals')
  // A difference of 0 means that no part of the long name is cut off inside the field.
  expect(await field.evaluate((element) => element.scrollWidth - element.clientWidth)).toBe(0)
  await field.fill('Tour money')
  await page.keyboard.press('Enter')
  await page.getByText('Couldn’t rename the chat').waitFor()
  // The refused name is replaced by the old one in the row, not only reported.
  await row(page, 'Choir tour budget').waitFor()
  await page.evaluate(() => (globalThis as Scene).setFailing(false))
  // The server accepts changes again by now, so trying again has to send "Tour money", although
  // the row shows the old title.
  await page.getByRole('button', { name: 'Try again' }).click()
  await row(page, 'Tour money').waitFor()
})

test('the app suggests another title for a chat, and says so if the old one fits or there is nothing to name it from', async () => {
  const page = await open('Chats')
  // Opens the name field from the row's menu and asks for a suggestion, by default with a click.
  // It returns once the field is gone, which is how an answered suggestion ends when nothing was
  // typed in the meantime.
  const suggest = async (title: string, press = () => page.getByRole('button', { name: 'Find a name' }).click()) => {
    await row(page, title).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Rename' }).click()
    await page.getByLabel('Chat name').waitFor()
    await press()
    await page.getByLabel('Chat name').waitFor({ state: 'detached' })
  }
  // The scene hands out its suggestions in order: first the title that the chat already has, then
  // "Leek soup", then none. So the three calls lead to the three outcomes, and their order
  // matters. This first one reaches the button with Tab from the field.
  await suggest('Soup for eleven', async () => {
    await page.keyboard.press('Tab')
    await page.keyboard.press('Enter')
  })
  await page.getByText('The name still fits').waitFor()
  await suggest('Soup for eleven')
  await row(page, 'Leek soup').waitFor()
  await suggest('Leek soup')
  await page.getByText('Nothing to name it from yet').waitFor()

  // Text typed while the app is looking for a title is kept.
  await page.evaluate(() => (globalThis as Scene).setSlow(true))
  await row(page, 'Choir tour budget').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  await page.getByRole('button', { name: 'Find a name' }).click()
  // The answer is still held back here. `fill` also puts the focus into the field, so the later
  // Return arrives there and not at the button.
  await page.getByLabel('Chat name').fill('Tour money')
  await page.evaluate(() => (globalThis as Scene).setSlow(false))
  // Waits until the answer has arrived. Pressed earlier, Return would save the text before the
  // late answer had a chance to replace it.
  await expect.poll(() => page.getByRole('button', { name: 'Find a name' }).getAttribute('aria-disabled')).toBe('false')
  await page.keyboard.press('Enter')
  await row(page, 'Tour money').waitFor()

  await row(page, 'Leek soup').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Export as Markdown' }).click()
  await page.getByText('Exported the chat').waitFor()
  await page.getByRole('button', { name: 'Show', exact: true }).waitFor()
  // The server supplies the text as `markdown`, and the list has to pass it on as `text` under the
  // same file name.
  expect(await page.evaluate(() => (globalThis as Scene).saved)).toEqual([{ fileName: 'Soup.md', text: '# Soup' }])

  // Puts copied text into the page's title, where the test can read it without a permission for
  // the clipboard.
  await page.evaluate(() => {
    navigator.clipboard.writeText = async (text) => void (document.title = text)
  })
  await row(page, 'Leek soup').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Copy for another AI app' }).click()
  await expect.poll(() => page.title()).toBe('This is a chat')
})

test('a chat’s name has all the space up to its time, and keeps it when the row’s buttons appear', async () => {
  const page = await open('Chats')
  const letter = row(page, 'Letter to the landlord')
  const name = letter.getByText('Letter to the landlord', { exact: true })
  const before = (await name.boundingBox())!
  const time = letter.getByText(/^\d+:\d+/)
  const { width, x } = (await time.boundingBox())!
  // Less than 8 pixels may lie between the end of the name and the start of the time.
  expect(x - before.x - before.width).toBeLessThan(8)
  // Measures the text itself and not the box around it. The comparison below shows that the box of
  // the time is at most a pixel wider than its text and takes no space from the name.
  const ofText = (element: Element) => {
    const range = document.createRange()
    range.selectNodeContents(element)
    return range.getBoundingClientRect().width
  }
  expect(width - (await time.evaluate(ofText))).toBeLessThan(1)
  await letter.hover()
  await letter.getByRole('button', { name: 'Archive' }).waitFor()
  expect(await name.boundingBox()).toEqual(before)
  // Looks up what lies on top at a point. The point is 2 pixels inside the right end of the name,
  // at half its height, and what is found there must still belong to a row while the buttons are
  // showing.
  const isOfRow = ([x, y]: number[]) => Boolean(document.elementFromPoint(x, y)?.closest('[data-entry]'))
  expect(await page.evaluate(isOfRow, [before.x + before.width - 2, before.y + before.height / 2])).toBe(true)
})

test('the first word of a long Arabic name stays in sight beside the row’s buttons', async () => {
  const page = await open('Chats')
  const name = 'ميزانية رحلة الجوقة إلى بروكسل في الربيع القادم'
  // Renames "Letter to the landlord", the second chat of the scene, as if the change came from the
  // server.
  await page.evaluate((title) => (globalThis as Scene).change('chat-2', { title }), name)
  const tour = row(page, name)
  await tour.hover()
  const controls = (await tour.getByRole('button', { name: 'Project', exact: true }).boundingBox())!
  // Arabic runs from right to left, so the name begins at the right, which is where the buttons
  // appear. The range covers just the first character, and its right edge has to end before the
  // "Project" button starts.
  const firstLetter = await tour.getByText(name).evaluate((element) => {
    const range = document.createRange()
    range.setStart(element.firstChild!, 0)
    range.setEnd(element.firstChild!, 1)
    return range.getBoundingClientRect().right
  })
  expect(firstLetter).toBeLessThan(controls.x)
})

test('an archived chat disappears at once, and can be restored and archived again from the notice', async () => {
  const page = await open('Chats')
  // Notices only disappear when the test says so, however slow the computer is.
  await page.evaluate(() => {
    // Timers of more than a second run ten times as long, so 4000 ms become 40,000, while one of
    // 200 ms stays as it is. This has to be in place before the first notice sets its timer.
    const own = window.setTimeout.bind(window)
    window.setTimeout = ((work: () => void, ms = 0) => own(work, ms > 1000 ? ms * 10 : ms)) as typeof window.setTimeout
  })
  await page.evaluate(() => (globalThis as Scene).setSlow(true))
  const letter = row(page, 'Letter to the landlord')
  await letter.hover()
  await letter.getByRole('button', { name: 'Archive' }).click()
  // The answer to the request is still held back, so the row can only have gone because the list
  // didn't wait for it. The notice does wait, which the count of 0 shows.
  await letter.waitFor({ state: 'detached' })
  expect(await page.getByText('Archived').count()).toBe(0)
  await page.evaluate(() => (globalThis as Scene).setSlow(false))
  await page.locator('[data-sonner-toast]', { hasText: 'Archived' }).getByText('Letter to the landlord').waitFor()
  await undo(page, 'Archived')
  await letter.waitFor()
  // Undoing the restore archives the chat a second time, so each notice takes back the step that
  // it reports.
  await undo(page, 'Moved to Inbox')
  await letter.waitFor({ state: 'detached' })

  await page.evaluate(() => (globalThis as Scene).setFailing(true))
  const dentist = row(page, 'Which dentist')
  await dentist.hover()
  await dentist.getByRole('button', { name: 'Archive' }).click()
  await page.getByText('Couldn’t archive the chat').waitFor()
  // The row was removed before the answer came, so a failure has to bring it back.
  await dentist.waitFor()
})

test('a row shows what is new, working or waiting, even if it only has one line', async () => {
  const page = await open('Chats')
  // Gives the kinds of all dots in a row, so an empty array means that it has none.
  const dots = (title: string) =>
    row(page, title)
      .locator('[data-dot]')
      .evaluateAll((found) => found.map((dot) => (dot as HTMLElement).dataset.dot))
  // A question keeps its dot until it is answered, even if the person has seen it.
  await expect.poll(() => Promise.all(['Letter', 'Choir', 'receipts'].map(dots))).toEqual([['unread'], [], ['waiting']])
  expect(await row(page, 'Choir').locator('[data-working]').innerText()).toContain('Putting the coach')
  expect(await row(page, 'receipts').innerText()).toContain('Needs you · Delete 62 files')
  // The chat still works but its latest entry is now a reply and no longer a step, so the row has
  // no step to quote and shows a general line.
  await page.evaluate(() => (globalThis as Scene).change('chat-1', { latest: { at: 0, kind: 'reply', text: 'Done' } }))
  await row(page, 'Tesselwick is working').waitFor()

  // Makes the receipts chat both unread and waiting. The row still shows one dot, and the question
  // wins.
  await page.evaluate(() => (globalThis as Scene).change('chat-3', { unread: true }))
  await page.getByRole('button', { name: 'Rows' }).click()
  await page.getByRole('menuitemradio', { name: 'One line' }).click()
  await expect.poll(() => dots('receipts')).toEqual(['waiting'])
  // With one line there is no room for the text about the current step, so a working chat gets a
  // dot that it didn't have before.
  expect([await dots('Letter'), await dots('Choir')]).toEqual([['unread'], ['working']])
})

test('a search marks its matches while typing, even in archived chats, and Escape reverts it step by step', async () => {
  const page = await open('Chats')
  await page.getByRole('button', { name: 'Search chats' }).click()
  const field = page.getByRole('combobox', { name: 'Search chats' })
  // No title contains this word. The match comes from the server's search, which returns the
  // passage to show with the chat.
  await field.fill('zucchini')
  await page.getByRole('heading', { name: 'Mentioned in' }).waitFor()
  expect(await row(page, 'Choir').textContent()).toContain('Bring a zucchini')
  await field.fill('istanbul görlitz')
  // Plain letters find the accented ones, and the marks keep the spelling of the title.
  await expect.poll(() => list(page).locator('mark').allTextContents()).toEqual(['İstanbul', 'Görlitz'])
  await field.fill('tax')
  await row(page, 'Tax papers').waitFor()
  expect(await page.getByRole('heading').allTextContents()).toContain('Archived')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  expect(await openedIn(page)).toEqual(['Tax papers of last year'])
  await expect.poll(() => page.getByLabel('Message').evaluate((box) => box === document.activeElement)).toBe(true)
  await field.fill('')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  // Chats about a topic that don't mention it. An answer only applies to the text that was asked about.
  await field.fill('kitchen')
  await row(page, 'Soup for eleven').waitFor()
  await page.evaluate(() => (globalThis as Scene).setSlow(true))
  await field.fill('savings')
  // Waits until the question about "savings" has been asked. Its answer is then held back, so the
  // empty list that follows proves that the answer for "kitchen" isn't used for the new text.
  await expect.poll(() => page.evaluate(() => (globalThis as Scene).meanings.at(-1))).toBe('savings')
  await page.getByText('No chats match “savings”').waitFor()
  await page.evaluate(() => (globalThis as Scene).setSlow(false))
  await row(page, 'What a boiler costs').waitFor()
  await field.fill('nothing')
  await page.getByText('No chats match “nothing”').waitFor()
  // Three presses undo the search: after the first the list has two rows, after the second the
  // choir chat is listed, and the third removes the field.
  await page.keyboard.press('Escape')
  await expect.poll(() => list(page).getByRole('listitem').allTextContents()).toHaveLength(2)
  await page.keyboard.press('Escape')
  await row(page, 'Choir').waitFor()
  await page.keyboard.press('Escape')
  await field.waitFor({ state: 'detached' })
})

test('of ten thousand chats only the visible ones are drawn, and a search finds the last one', async () => {
  const page = await open('ManyChats')
  await row(page, 'Chat 0').first().click()
  // A limit and not an exact number, because the count of drawn rows depends on the height of the
  // window.
  expect(await list(page).getByRole('listitem').count()).toBeLessThan(40)
  // The open chat's row can get the focus back, wherever the list is scrolled to.
  await list(page).evaluate((element) => element.scrollTo({ top: 200_000 }))
  await row(page, 'Chat 28').first().waitFor()
  // The open chat is thousands of pixels out of sight here, but its row must still be in the page,
  // or there would be nothing to focus.
  await page.locator('[data-chat-list] [data-open]').focus()
  expect(await focused(page)).toContain('Chat 0')
  // The same for a row whose name is being edited.
  await list(page).evaluate((element) => element.scrollTo({ top: 0 }))
  await row(page, 'Chat 3').first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  await page.keyboard.type('Pancakes')
  await list(page).evaluate((element) => element.scrollTo({ top: 200_000 }))
  await row(page, 'Chat 28').first().waitFor()
  // Goes on typing without clicking the field again. If scrolling had removed the row, the field
  // would have lost both the focus and "Pancakes".
  await page.keyboard.type(' with jam')
  await page.keyboard.press('Enter')
  await row(page, 'Pancakes with jam').waitFor()
  await page.getByRole('button', { name: 'Search chats' }).click()
  const field = page.getByRole('combobox', { name: 'Search chats' })
  // Types letter by letter, so the search narrows down step by step as it does for a person.
  await field.pressSequentially('number 9999')
  await expect.poll(() => list(page).getByRole('listitem').count()).toBe(2)
  await row(page, 'Chat 9999').waitFor()
  // Deleting letters finds more again.
  await page.keyboard.press('Backspace')
  // "number 999" fits chat 999 and the chats 9990 to 9999, which makes at least eleven. A search
  // that only looked through its previous results would stay at the few it had.
  await expect.poll(() => list(page).getByRole('listitem').count()).toBeGreaterThan(10)
})

test('the row of a chat that is opened elsewhere comes into sight, and stays there when it moves, unless the person scrolls away', async () => {
  const page = await open('ManyChats')
  const tops = (title: string) =>
    row(page, title)
      .first()
      .evaluate((element) => element.getBoundingClientRect().top)
  // A row that isn't drawn counts as -1, which lies above the list and so out of sight. A drawn
  // one is in sight if its top edge is within the list's box.
  const isInSight = async (title: string) => {
    const { height = 0, y = 0 } = (await list(page).boundingBox()) ?? {}
    const top = (await row(page, title).count()) ? await tops(title) : -1
    return top >= y && top < y + height
  }
  await row(page, 'Chat 0').first().waitFor()
  // Ids count from 1 and titles from 0, so `chat-4001` is "Chat 4000".
  await page.evaluate(() => (globalThis as Scene).show('chat-4001'))
  await expect.poll(() => isInSight('Chat 4000')).toBe(true)
  const write = (id: string, at: number) =>
    page.evaluate(([id, at]) => (globalThis as Scene).change(id, { lastUserMessageAt: at }), [id, at] as const)
  // A time in the future makes this the newest chat, so its row jumps to the top and the list has
  // to follow. "Chat 1" coming into view confirms that the top is showing.
  await write('chat-4001', Date.now() + 60_000)
  await expect.poll(() => isInSight('Chat 4000')).toBe(true)
  await list(page).getByText('Chat 1', { exact: true }).waitFor()

  await list(page).evaluate((element) => element.scrollTo({ top: 200_000 }))
  await row(page, 'Chat 28').first().waitFor()
  await write('chat-9001', Date.now() + 120_000)
  // A fixed pause, because the check is for something that must not happen. A poll would succeed
  // at once, before a wrong jump could show.
  await page.waitForTimeout(300)
  expect(await isInSight('Chat 4000')).toBe(false)
})

test('a chat can be opened in a new tab or window with the usual browser clicks, and by its menu', async () => {
  const page = await open('Chats')
  const chat = row(page, 'Letter to the landlord')
  await chat.click({ button: 'middle' })
  await chat.click({ modifiers: ['ControlOrMeta'] })
  await chat.click({ modifiers: ['Shift'] })
  await chat.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in new window' }).click()
  // The scene records the options of a new tab or window, but the title of a chat that opens in
  // place. No title in the array means that none of these clicks also opened the chat in the
  // list's own window.
  expect(await openedIn(page)).toEqual(['behind newTab', 'behind newTab', 'newWindow', 'newWindow'])
})

test('chats that the person starred or marked as unread can be listed separately', async () => {
  const page = await open('Chats')
  for (const mark of ['Mark as unread', 'Mark as read']) {
    await row(page, 'Which dentist').click({ button: 'right' })
    await page.getByRole('menuitem', { name: mark }).click()
    await expect.poll(() => row(page, 'Which dentist').locator('[data-dot=unread]').count()).toBe(mark === 'Mark as unread' ? 1 : 0)
  }
  // Moving through the chats marks one after the other as read.
  const walked = { 'chat-5': 'Thursday’s meeting', 'chat-8': 'Text for the programme' }
  const mark = (id: string, unread: boolean) =>
    page.evaluate((change) => (globalThis as Scene).change(change.id, { unread: change.unread }), { id, unread })
  // With "Letter to the landlord", which is unread from the start, this makes three unread chats
  // to walk through.
  for (const id of Object.keys(walked)) await mark(id, true)
  await page.getByRole('button', { name: 'Inbox' }).click()
  await page.getByRole('menuitemradio', { name: 'Unread' }).click()
  await row(page, 'Letter to the landlord').getByRole('button').first().focus()
  for (const [id, title] of Object.entries(walked)) {
    await page.keyboard.press('ArrowDown')
    await expect.poll(() => focused(page)).toContain(title)
    await mark(id, false)
    // A chat that was just read no longer fits the filter, but its row has to stay while it has
    // the focus, or the next arrow key would have no place to start from. It goes once the person
    // has moved on.
    expect(await focused(page)).toContain(title)
  }
  await expect.poll(() => list(page).getByRole('listitem').filter({ hasText: 'Thursday’s' }).count()).toBe(0)
  await page.getByRole('button', { name: 'Unread', exact: true }).click()
  await page.getByRole('menuitemradio', { name: 'Inbox' }).click()
  await row(page, 'Soup for eleven').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Star' }).click()
  await row(page, 'Soup for eleven').getByRole('img', { name: 'Starred' }).waitFor()
  await page.getByRole('button', { name: 'Inbox' }).click()
  await page.getByRole('menuitemradio', { name: 'Starred' }).click()
  await expect.poll(() => list(page).getByRole('button').first().textContent()).toContain('Soup for eleven')
  await row(page, 'Soup for eleven').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Remove star' }).click()
  await page.getByText('Chats you star will show up here').waitFor()
})
