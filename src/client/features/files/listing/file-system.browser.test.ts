/*
 * Plays a person at the keyboard and mouse in a real browser page, and checks what a file listing
 * selects, focuses, shows and reports to its host. A test opens a named scene, acts through
 * Playwright, and reads the result from the row attributes, from `aria-selected` and from the
 * active element. The scene's window carries the host's side: `told` logs the callbacks, `change`
 * replaces the items, `finishRename` settles a pending rename, and `listing` has methods such as
 * `select` and `rename`. Reading the log through the helper empties it, so where a test reads it
 * decides which events the next check sees.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { sharedScene } from '../../../../../tests/browser/open-scene.ts'

const open = (name: string) => sharedScene(import.meta.url, name)
/**
 * Counts rendered rows, which in a long folder can be fewer than the listed ones. Tests with a
 * hundred files therefore read the total from the status text.
 */
const rows = (page: Page) => page.locator('[data-file-system-item]')
/** Scrolls the element that contains the rows. */
const scrollTo = (page: Page, top: number) =>
  rows(page)
    .first()
    .evaluate((row, to) => {
      // Climbs from the first row to the nearest ancestor that scrolls vertically, so the same
      // helper works in any view that marks its scroller with `overflow-y: auto`. At least one row
      // must be rendered. Without such an ancestor the climb ends at null and throws.
      let viewport = row.parentElement!
      while (getComputedStyle(viewport).overflowY !== 'auto') viewport = viewport.parentElement!
      viewport.scrollTo(0, to)
    }, top)
/**
 * The paths come in document order, not in the order of selecting, and selected rows that aren't
 * rendered are missing.
 */
const selected = (page: Page) =>
  page.locator('[aria-selected="true"]').evaluateAll((rows) => rows.map((row) => (row as HTMLElement).dataset.fileSystemItem))
/**
 * Gives undefined while something other than a row has the focus, such as a button or a text
 * field. The first test relies on this to know when Tab has reached the listing.
 */
const focused = (page: Page) => page.evaluate(() => (document.activeElement as HTMLElement | null)?.dataset.fileSystemItem)
/**
 * `splice(0)` returns the log and clears it in one step, so each call gives only what happened
 * since the last one. Some tests call it just to discard earlier events. A check that polls for a
 * growing log reads `window.told` itself, since a poll through this helper would lose the events
 * of its failed attempts.
 */
const told = (page: Page) => page.evaluate(() => window.told.splice(0))

const nameOf = (page: Page, name: string) => page.getByText(name, { exact: true })
const field = (page: Page) => page.getByRole('textbox', { name: 'Name' })

test('the keyboard can browse, select, find by typing and open', async () => {
  const page = await open('Tour')
  // Presses Tab until a row has the focus, however many controls come before the listing. The
  // limit of 15 turns a listing that can't be reached into a failed expectation instead of an
  // endless loop.
  for (let presses = 0; presses < 15 && !(await focused(page)); presses++) await page.keyboard.press('Tab')
  expect(await focused(page)).toBe('Photos/')
  // Two presses lead only one row down, from Photos/ to Scores/: the first selects the row that
  // already had the focus, and the second moves on.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  expect([await selected(page), await focused(page)]).toEqual([['Scores/'], 'Scores/'])
  await page.keyboard.press('Enter')
  await nameOf(page, 'Alto.pdf').waitFor()
  expect(await rows(page).count()).toBe(2)
  // The focus stays in the folder, although the focused row is gone.
  expect(await focused(page)).toBe('Scores/Alto.pdf')
  // Goes to the folder above and selects the one that was just left, so that the keyboard
  // continues from there.
  await page.keyboard.press('Alt+ArrowUp')
  expect([await selected(page), await focused(page)]).toEqual([['Scores/'], 'Scores/'])
  // Showing the match for the first letter may keep the window busy.
  await page.evaluate(() =>
    window.addEventListener(
      'keydown',
      () => {
        // Blocks the page for 1.1 seconds, as long as the pause that ends a typed word in a later
        // test. The second letter waits in the queue meanwhile.
        for (const until = performance.now() + 1100; performance.now() < until;);
      },
      { once: true },
    ),
  )
  // Both keys are sent without waiting for the first to be handled. They must still count as one
  // word, "da", which finds damson.md. If the busy time separated them, the "a" alone would find
  // apple.txt.
  await Promise.all([page.keyboard.press('d'), page.keyboard.press('a')])
  expect(await selected(page)).toEqual(['damson.md'])
  // This begins a new word. Continued from before, it would be "daba", which no name starts with.
  await page.keyboard.type('ba')
  expect(await selected(page)).toEqual(['banana.txt'])
  // While a name is being typed, a space belongs to it.
  await page.keyboard.press('Space')
  // Emptying the log here also makes the comparison further down start with the copy command.
  expect((await told(page)).flat()).not.toContain('look')
  await page.keyboard.press('Shift+ArrowDown')
  await page.keyboard.press('Shift+ArrowDown')
  expect(await selected(page)).toEqual(['banana.txt', 'cherry.tar.gz', 'damson.md'])
  await page.keyboard.press('Control+c')
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Delete')
  // Select All has not moved the leading row: the look goes to damson.md, where the Shift
  // selection ended. The host only logs the deletion, so the row is still there.
  await page.keyboard.press('Space')
  expect(await told(page)).toEqual([
    ['copy', ['banana.txt', 'cherry.tar.gz', 'damson.md']],
    ['trash', ['Photos/', 'Scores/', 'apple.txt', 'banana.txt', 'cherry.tar.gz', 'damson.md']],
    ['look', 'damson.md'],
  ])
  // Shows hidden files, which adds one row to the six.
  await page.keyboard.press('Control+h')
  expect(await rows(page).count()).toBe(7)
})

/** Longer than the wait for a slow second click. */
const SLOW_MS = 700

test('a click selects, held keys add and extend, and a double-click opens the selection', async () => {
  const page = await open('Tour')
  await nameOf(page, 'banana.txt').click()
  await nameOf(page, 'damson.md').click({ modifiers: ['Shift'] })
  await nameOf(page, 'cherry.tar.gz').click({ modifiers: ['Control'] })
  // Shift had selected three rows from banana.txt to damson.md. The click with Control on
  // cherry.tar.gz takes out just that row, since it was selected already.
  expect(await selected(page)).toEqual(['banana.txt', 'damson.md'])
  // Only the file under the pointer is opened, although banana.txt was selected together with it.
  await nameOf(page, 'damson.md').dblclick()
  expect(await told(page)).toEqual([['open', 'damson.md']])
  await nameOf(page, 'Scores').dblclick()
  expect(await told(page)).toEqual([['walk', 'Scores/', null]])
  expect(await rows(page).count()).toBe(2)
})

test('a slow second click on the name renames, unless it only restores the focus or the person continues', async () => {
  const page = await open('Tour')
  // As after a deletion, the row is selected already when it is clicked for the first time.
  await nameOf(page, 'apple.txt').click()
  // The arrow key selects banana.txt without a click, so the click that follows is the first on
  // that row even though it is selected. It must not count as the slow second click that renames.
  await page.keyboard.press('ArrowDown')
  expect(await selected(page)).toEqual(['banana.txt'])
  await nameOf(page, 'banana.txt').click()
  await page.waitForTimeout(SLOW_MS)
  expect(await field(page).count()).toBe(0)
  await nameOf(page, 'apple.txt').click()
  // Clicks the selected name once more and tells whether the name field has opened. The first wait
  // keeps this click from forming a double-click with the one before. The second gives the field
  // time to appear, and `between` can interrupt just that time.
  const again = async (between?: () => Promise<void>) => {
    await page.waitForTimeout(SLOW_MS)
    await nameOf(page, 'banana.txt').click()
    await between?.()
    await page.waitForTimeout(SLOW_MS)
    return field(page).count()
  }
  await nameOf(page, 'banana.txt').click()
  expect(await field(page).count()).toBe(0)
  expect(await again(() => page.keyboard.press('Control+c'))).toBe(0)
  // With the focus in another field, the next click on the name only brings the focus back to the
  // listing.
  await page.getByRole('textbox', { name: 'Address' }).focus()
  expect(await again()).toBe(0)
  // Pressing Shift alone doesn't count as continuing, so the field opens. This case comes last
  // because the field then stays open.
  expect(await again(() => page.keyboard.press('Shift'))).toBe(1)
})

test('a name is edited in place, survives a refusal, and the focus returns to the row', async () => {
  const page = await open('Tour')
  await nameOf(page, 'cherry.tar.gz').click()
  await page.keyboard.press('F2')
  // The extension isn't replaced.
  await page.keyboard.type('plum.tar')
  // Only the last extension is kept: the typed text replaced "cherry.tar" and left ".gz" in place.
  expect(await field(page).inputValue()).toBe('plum.tar.gz')
  await page.keyboard.press('Enter')
  // While the host is still saving, the field stays on screen but can't be changed. A refusal
  // makes it editable again, with the part before the extension ready to be replaced: typing "fig"
  // gives fig.gz.
  expect(await field(page).getAttribute('readonly')).not.toBeNull()
  await page.evaluate(() => window.finishRename(false))
  await expect.poll(() => field(page).getAttribute('readonly')).toBeNull()
  await page.keyboard.type('fig')
  // A click elsewhere confirms the name too.
  await nameOf(page, 'Scores').click()
  await page.evaluate(() => window.finishRename(true))
  await expect.poll(() => field(page).count()).toBe(0)
  // The click that confirmed the name also selected Scores/. The rename that finishes later must
  // not take the selection back.
  expect(await selected(page)).toEqual(['Scores/'])
  expect(await told(page)).toEqual([
    ['rename', 'cherry.tar.gz', 'plum.tar.gz'],
    ['rename', 'cherry.tar.gz', 'fig.gz'],
  ])
  await nameOf(page, 'fig.gz').click()
  await page.keyboard.press('F2')
  await page.keyboard.type('no')
  await page.keyboard.press('Escape')
  expect([await field(page).count(), await focused(page), await told(page)]).toEqual([0, 'fig.gz', []])
})

test('after a new name, the next one can be typed at once, however long the first takes to be saved', async () => {
  const page = await open('Tour')
  await nameOf(page, 'banana.txt').click()
  await page.keyboard.press('F2')
  await page.keyboard.type('blue')
  await page.keyboard.press('Enter')
  expect(await focused(page)).toBe('banana.txt')
  // Keeps hold of the function that settles the first rename, independent of what
  // `window.finishRename` is by the time it is called.
  const finishFirst = await page.evaluateHandle(() => window.finishRename)
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('F2')
  await page.keyboard.type('plum')
  // The first file gets its new name while the second is being typed. The row blue.txt appears,
  // and the open field must keep both its text and its caret, so that ".tar" continues "plum" to
  // plum.tar.gz.
  await finishFirst.evaluate((finish) => finish(true))
  await nameOf(page, 'blue.txt').waitFor()
  await page.keyboard.type('.tar')
  await page.keyboard.press('Enter')
  // What acts on the file itself waits for its name.
  await page.keyboard.press('Delete')
  const renamed = [
    ['rename', 'banana.txt', 'blue.txt'],
    ['rename', 'cherry.tar.gz', 'plum.tar.gz'],
  ]
  // Reads the log without emptying it, because the next check expects the same two renames
  // followed by the deletion. The deletion is held back until the second rename is settled, and
  // then carries the new path plum.tar.gz.
  expect(await page.evaluate(() => window.told)).toEqual(renamed)
  await page.evaluate(() => window.finishRename(true))
  await expect.poll(() => page.evaluate(() => window.told)).toEqual([...renamed, ['trash', ['plum.tar.gz']]])
})

test.each(['icons', 'list', 'table', 'columns', 'gallery'])(
  'in %s, a name that is being typed stays in its field while its file is renamed by somebody else',
  async (view) => {
    const page = await open('Tour')
    await page.getByRole('button', { name: view, exact: true }).click()
    const row = (path: string) => page.locator(`[data-file-system-item="${path}"]`)
    await row('banana.txt').click()
    await page.keyboard.press('F2')
    await page.keyboard.type('Aunt')
    // Puts "2026-" before the path of each file and copies the other properties of the item
    // unchanged. Folders keep their paths.
    await page.evaluate(() =>
      window.change((items) => items.map((item) => (item.kind === 'file' ? { ...item, path: `2026-${item.path}` } : item))),
    )
    await row('2026-banana.txt').waitFor()
    await page.keyboard.type(' Mary')
    expect(await field(page).inputValue()).toBe('Aunt Mary.txt')
    await page.keyboard.press('Enter')
    // The host says that the file is gone.
    await page.evaluate(() => window.finishRename(false))
    // After an ordinary refusal the field opens again. Here it must close, since the file it was
    // opened for no longer has that name.
    await expect.poll(() => field(page).count()).toBe(0)
    expect(await row('banana.txt').count()).toBe(0)
    // The rename is reported with the path that the file had when its field was opened. Walks are
    // left out of the comparison because they don't matter here.
    expect((await told(page)).filter(([what]) => what !== 'walk')).toEqual([['rename', 'banana.txt', 'Aunt Mary.txt']])
  },
)

test('the keys after a name that no file has act on no other file', async () => {
  const page = await open('Tour')
  await nameOf(page, 'apple.txt').click()
  // Long enough for the listing to treat the next letter as the start of a new word.
  const pause = () => page.waitForTimeout(1100)
  await page.keyboard.type('blue')
  // No name starts with "blue", so the row that would follow it in the order is selected. It is
  // only the nearest one, so the keys that come right after must not act on it: F2 opens no field,
  // "damson" is taken as more letters of the search, and Enter opens nothing.
  expect(await selected(page)).toEqual(['cherry.tar.gz'])
  await page.keyboard.press('Delete')
  await page.keyboard.press('Control+x')
  await page.keyboard.press('F2')
  await page.keyboard.type('damson')
  await page.keyboard.press('Enter')
  expect([await field(page).count(), await told(page)]).toEqual([0, []])
  await pause()
  // Case doesn't matter, and a file has this beginning, so Enter acts at once without a pause.
  await page.keyboard.type('BAN')
  await page.keyboard.press('Enter')
  expect(await told(page)).toEqual([['open', 'banana.txt']])
  // Whoever looks at what is selected can go on from there.
  await page.keyboard.type('blue')
  await pause()
  await page.keyboard.press('Enter')
  expect(await told(page)).toEqual([['open', 'cherry.tar.gz']])
})

test('a new folder gets the name that is typed before it is listed', async () => {
  const page = await open('Tour')
  await nameOf(page, 'banana.txt').click()
  // The name arrives in two parts around the host's call: "Che" before the host asks for the name
  // field, and "ese" after that but before the folder is listed. Both must be kept for the field,
  // and neither may be taken as a search for cherry.tar.gz.
  await page.keyboard.press('Control+Shift+N')
  await page.keyboard.type('Che')
  await page.evaluate(() => window.listing.rename('New folder/'))
  await page.keyboard.type('ese')
  await page.evaluate(() => window.change((items) => [...items, { kind: 'folder', path: 'New folder/' }]))
  await expect.poll(() => field(page).inputValue()).toBe('Cheese')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.evaluate(() => window.told)).toEqual([['new folder'], ['rename', 'New folder/', 'Cheese']])
})

test('a refused name doesn’t take the keyboard back from somebody who has left its field', async () => {
  const page = await open('Tour')
  await nameOf(page, 'cherry.tar.gz').click()
  await page.keyboard.press('F2')
  await page.keyboard.type('plum')
  const address = page.getByRole('textbox', { name: 'Address' })
  // Leaving the field confirms the name, so a rename to plum.gz is pending when the host refuses
  // it. With the focus in the address field, the refusal must close the name field instead of
  // opening it again, or "pears" would go to the wrong place.
  await address.click()
  await page.evaluate(() => window.finishRename(false))
  await expect.poll(() => field(page).count()).toBe(0)
  await page.keyboard.type('pears')
  expect([await address.inputValue(), await told(page)]).toEqual(['pears', [['rename', 'cherry.tar.gz', 'plum.gz']]])
})

test('the name of a new folder can be edited as soon as it is listed', async () => {
  const page = await open('Hundred')
  // The call comes before the folder exists in the listing and has to be remembered until the row
  // arrives. The field then shows "zoo", without the slash that ends a folder's path.
  await page.evaluate(() => window.listing.rename('zoo/'))
  await page.evaluate(() => window.change((items) => [...items, { kind: 'folder', path: 'zoo/' }]))
  await field(page).waitFor()
  expect([await field(page).inputValue(), await selected(page)]).toEqual(['zoo', ['zoo/']])
})

test.each([1, 1.5])('dragging a box selects the rows that it touches, and scrolls at the edge, at a zoom of %s', async (zoom) => {
  const page = await open('Hundred')
  await page.evaluate((by) => document.querySelector<HTMLElement>('#root')!.style.setProperty('zoom', String(by)), zoom)
  // These boxes are measured on screen and already contain the zoom, so their `y` is used as it
  // is. The fixed positions 400, 300 and 478 are meant for an unzoomed page and are multiplied.
  const [first, third] = [await nameOf(page, 'note 00000.txt').boundingBox(), await nameOf(page, 'note 00002.txt').boundingBox()]
  await page.mouse.move(400 * zoom, first!.y + 5)
  await page.mouse.down()
  // A move of two pixels is still too small to start a box, so the row beside the pointer stays
  // unselected.
  await page.mouse.move(400 * zoom + 2, first!.y + 6)
  expect(await selected(page)).toEqual([])
  await page.mouse.move(300 * zoom, third!.y + 5, { steps: 3 })
  await expect.poll(() => selected(page)).toEqual(['note 00000.txt', 'note 00001.txt', 'note 00002.txt'])
  // The pointer now rests near the lower edge without moving. The listing has to keep scrolling by
  // itself until the box has reached the last of the 100 rows.
  await page.mouse.move(300 * zoom, 478 * zoom)
  await expect.poll(() => page.getByRole('status').textContent()).toBe('100 of 100 selected')
  await page.mouse.up()
  expect(await page.getByRole('status').textContent()).toBe('100 of 100 selected')
  expect(await page.locator('[data-file-system-marquee]').count()).toBe(0)
  await scrollTo(page, 0)
  await nameOf(page, 'note 00003.txt').click({ modifiers: ['Control'] })
  await expect.poll(() => page.getByRole('status').textContent()).toBe('99 of 100 selected')
  // The zoom is set on the root element of the page, so it is taken off again at the end of the
  // test.
  await page.evaluate(() => document.querySelector<HTMLElement>('#root')!.style.removeProperty('zoom'))
})

test('on a busy computer, a dragged box scrolls as fast, and selects up to where the person lets go', async () => {
  const page = await open('Hundred')
  // Replaces the browser's animation frames with timers of 200 ms, about five frames a second. The
  // callback gets the number of the frame in place of a time, so scrolling can't take its speed
  // from that argument. `end` puts the original functions back.
  const slowly = await page.evaluateHandle(() => {
    const { cancelAnimationFrame, requestAnimationFrame } = globalThis
    const drawn = { frames: 0, end: () => Object.assign(window, { cancelAnimationFrame, requestAnimationFrame }) }
    const later = (draw: FrameRequestCallback) => setTimeout(() => draw(++drawn.frames), 200)
    Object.assign(window, { cancelAnimationFrame: clearTimeout, requestAnimationFrame: later })
    return drawn
  })
  const [first, third] = [await nameOf(page, 'note 00000.txt').boundingBox(), await nameOf(page, 'note 00002.txt').boundingBox()]
  const press = async () => {
    await page.mouse.move(400, first!.y + 5)
    await page.mouse.down()
  }
  await press()
  await page.mouse.move(300, third!.y + 5)
  // The button comes up right after the move, before a slow frame could be drawn. The release
  // itself must bring the selection up to the last position of the pointer.
  await page.mouse.up()
  expect(await selected(page)).toEqual(['note 00000.txt', 'note 00001.txt', 'note 00002.txt'])
  await press()
  await page.mouse.move(300, 478)
  await expect.poll(() => page.getByRole('status').textContent(), { timeout: 20_000 }).toBe('100 of 100 selected')
  await page.mouse.up()
  // Forty frames in a row would take 8 seconds. Staying below that shows that the distance
  // scrolled follows the time that has passed, not the number of frames.
  expect(await slowly.evaluate(({ frames }) => frames)).toBeLessThan(40)
  // Each drag is reported once, with its final count, and not for the rows it passes on the way.
  expect(await told(page)).toEqual([
    ['selected', 3],
    ['selected', 100],
  ])
  // `void` drops the result of `end`, which is the window object itself.
  await slowly.evaluate(({ end }) => void end())
})

test('rows that appear, move and disappear do not affect the selection, the scroll position or a name being edited', async () => {
  const page = await open('Hundred')
  await scrollTo(page, 1500)
  await nameOf(page, 'note 00055.txt').click()
  await page.keyboard.press('F2')
  await page.keyboard.type('my wor')
  const before = await field(page).boundingBox()
  await page.evaluate(async () => {
    for (let round = 0; round < 60; round++) {
      // Each round adds two names that sort before the notes and removes one note, from 00010 up
      // to 00069. Round 45 would remove note 00055, the one being edited, so it removes none.
      window.change((items) => [
        ...items.filter(({ path }) => path !== `note 000${round + 10}.txt` || round === 45),
        { kind: 'file', path: `a ${round}.txt` },
        { kind: 'file', path: `a ${round} too.txt` },
      ])
      // Lets the page draw between two changes, so that the listing has to keep its place many
      // times and not just once.
      await new Promise((resolve) => setTimeout(resolve, 10))
    }
  })
  await page.keyboard.type('ds')
  const after = await field(page).boundingBox()
  expect([await field(page).inputValue(), after!.y]).toEqual(['my words.txt', before!.y])
  expect(await selected(page)).toEqual(['note 00055.txt'])
})

test.each(['Looking', 'Tour'])('in %s, nothing is left of a deleted file whose name another one has taken', async (scene) => {
  const page = await open(scene)
  // The first letter of each argument becomes the item's key and the rest its path: "a1.txt" is
  // the file 1.txt with the key "a".
  const list = (...things: string[]) =>
    page.evaluate((all) => window.change(() => all.map((thing) => ({ kind: 'file', key: thing[0], path: thing.slice(1) }))), things)
  await list('a1.txt', 'b2.txt', 'c3.txt')
  await nameOf(page, '1.txt').click()
  if (scene === 'Tour') {
    await page.keyboard.press('F2')
    await page.keyboard.type('new')
  }
  await told(page)
  // The key "a" is gone, and the file with the key "b" is now called 1.txt. A listing that went by
  // paths alone would keep it selected, or would give it the name that was being typed for the
  // deleted file.
  await list('b1.txt', 'c2.txt')
  await expect.poll(() => selected(page)).toEqual([])
  expect([await field(page).count(), await told(page)]).toEqual([0, scene === 'Looking' ? [['look', '1.txt']] : []])
  // The keyboard goes on in the listing.
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => selected(page)).toHaveLength(1)
})

test.each([
  ['icons', 'note 00041.txt'],
  ['table', 'note 00031.txt'],
])('in %s, the selected row stays in place while files appear above it', async (view, path) => {
  const page = await open('Hundred')
  await page.getByRole('button', { name: view, exact: true }).click()
  await scrollTo(page, 700)
  await nameOf(page, path).click()
  const top = async () => (await page.locator(`[data-file-system-item="${path}"]`).boundingBox())!.y
  const before = await top()
  // The position is compared right after each change, without polling, so even a short jump would
  // fail. Only the vertical position counts, since one more file can also move an icon sideways.
  for (let round = 0; round < 12; round++) {
    await page.evaluate((number) => window.change((items) => [...items, { kind: 'file', path: `a ${number}.txt` }]), round)
    expect(await top()).toBe(before)
  }
})

test('a name being edited also stays in place in a short folder, whatever changes above it', async () => {
  const page = await open('Tour')
  await nameOf(page, 'cherry.tar.gz').click()
  await page.keyboard.press('F2')
  await page.keyboard.type('plum')
  const before = await field(page).boundingBox()
  const add = (count: number) =>
    page.evaluate((many) => {
      // Replaces the files that start with "a", which are apple.txt in the first round and the
      // added ones later. With 4 there are nine rows, with 30 there are 35, and with 0 five
      // remain. The field must not move although so short a folder has little or nothing to
      // scroll.
      const added = Array.from({ length: many }, (_, index) => ({ kind: 'file' as const, path: `an ${index}.txt` }))
      window.change((items) => [...items.filter(({ path }) => !path.startsWith('a')), ...added])
    }, count)
  for (const count of [4, 30, 0]) {
    await add(count)
    await expect.poll(() => rows(page).count()).toBeGreaterThan(count ? 7 : 4)
    expect(await field(page).boundingBox()).toEqual(before)
  }
  await page.keyboard.type('s')
  expect(await field(page).inputValue()).toBe('plums.gz')
  await page.keyboard.press('Escape')
  const first = () => rows(page).first().boundingBox()
  await expect.poll(async () => (await first())!.y).toBeLessThan(before!.y - 60)
})

test('the focus stays in a listing whose row is scrolled away or deleted', async () => {
  const page = await open('Many')
  await nameOf(page, 'note 00003.txt').click()
  // Scrolls so far that the focused row is no longer near the visible part. The arrow key must
  // still continue from note 00003.txt, not from what is on screen.
  await scrollTo(page, 300_000)
  await expect.poll(() => nameOf(page, 'note 10001.txt').count()).toBe(1)
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focused(page)).toBe('note 00004.txt')
  // Removes the row that has the focus. The next press leads to the row that followed it, instead
  // of starting again at the top.
  await page.evaluate(() => window.change((items) => items.filter(({ path }) => path !== 'note 00004.txt')))
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focused(page)).toBe('note 00005.txt')
  // The keyboard continues from what the host selects, such as a file restored by an undo.
  await page.evaluate(() => window.listing.select(['note 00007.txt']))
  await expect.poll(() => focused(page)).toBe('note 00007.txt')
  // The focus returns to the listing when the focused element is gone.
  await page.evaluate(() => {
    const listing = document.querySelector<HTMLElement>('[role=group][aria-label=Tour]')!
    ;(document.activeElement as HTMLElement).blur()
    // Focusing the listing as a whole passes the focus on to its leading row.
    listing.focus({ preventScroll: true })
  })
  expect(await focused(page)).toBe('note 00007.txt')
})

test('the selection is visible in the next view', async () => {
  const page = await open('Many')
  // The row lies far down among thousands, so a view renders it only after scrolling there. Each
  // newly opened view must do that by itself.
  await page.evaluate(() => window.listing.select(['note 15000.txt']))
  for (const view of ['icons', 'columns', 'gallery', 'table']) {
    await page.getByRole('button', { name: view, exact: true }).click()
    await expect.poll(() => page.locator('[data-file-system-item="note 15000.txt"]').count(), { message: view }).toBeGreaterThan(0)
    const [row, listing] = await Promise.all(
      ['[data-file-system-item="note 15000.txt"]', '[data-file-system-listing]'].map((at) => page.locator(at).first().boundingBox()),
    )
    // Being rendered isn't enough, as rows just outside the visible part can be rendered too. The
    // whole height of the row must lie within the listing.
    expect(row!.y).toBeGreaterThanOrEqual(listing!.y)
    expect(row!.y + row!.height).toBeLessThanOrEqual(listing!.y + listing!.height)
  }
})

test('next to an open file one click opens a folder, and the second click of a double-click has no effect', async () => {
  const page = await open('BesideFile')
  // The first click already opens the folder, so the second one lands on whatever row has appeared
  // under the pointer. It must neither select that row nor open anything.
  await nameOf(page, 'Scores').dblclick()
  expect(await told(page)).toEqual([['walk', 'Scores/', null]])
  expect(await selected(page)).toEqual([])
})

test('a drag contains the whole selection, and only suppresses its own click', async () => {
  const page = await open('Draggable')
  await nameOf(page, 'banana.txt').click()
  await nameOf(page, 'damson.md').click({ modifiers: ['Control'] })
  // Keeps the press that follows from counting as the second click of a double-click.
  await page.waitForTimeout(SLOW_MS)
  const from = (await nameOf(page, 'damson.md').boundingBox())!
  // By its name, and anywhere else in a selected row.
  for (const right of [10, 300]) {
    await page.mouse.move(from.x + right, from.y + 8)
    await page.mouse.down()
    await page.mouse.move(from.x + right + 50, from.y - 90, { steps: 8 })
    // On Wayland, the window has no keyboard during a drag, and gets it back just before the drop.
    await page.evaluate(() => ['blur', 'focus'].forEach((sign) => window.dispatchEvent(new Event(sign))))
    await page.mouse.up()
    expect(await selected(page)).toEqual(['banana.txt', 'damson.md'])
  }
  // The row under the pointer comes first, then the rest of the selection.
  const both = ['/tour/damson.md', '/tour/banana.txt']
  expect(await page.evaluate(() => [window.dragged, window.dropped])).toEqual([
    [both, both],
    [
      [true, ...both],
      [true, ...both],
    ],
  ])
  // A click straight after the drags must work as usual: only the click that belongs to a drag is
  // ignored.
  await nameOf(page, 'apple.txt').click()
  expect(await selected(page)).toEqual(['apple.txt'])
  // Dragging a row that isn't selected selects it, and drags only that row.
  await nameOf(page, 'cherry.tar.gz').dragTo(nameOf(page, 'Scores'))
  expect(await page.evaluate(() => window.dragged.at(-1))).toEqual(['/tour/cherry.tar.gz'])
  expect(await selected(page)).toEqual(['cherry.tar.gz'])
  expect(await told(page)).toEqual([])
  // Files inside a selected folder are moved with it.
  await nameOf(page, 'Scores').click()
  await page.keyboard.press('ArrowRight')
  await nameOf(page, 'Alto.pdf').click({ modifiers: ['Control'] })
  // Both Scores/ and the file inside it are selected, but only the folder is dragged, since the
  // file moves along with it.
  await nameOf(page, 'Alto.pdf').dragTo(nameOf(page, 'banana.txt'))
  // Folders are recognised even if the selection is in another column.
  await page.getByRole('button', { name: 'columns' }).click()
  await nameOf(page, 'Bass.pdf').click()
  await nameOf(page, 'Photos').dragTo(nameOf(page, 'banana.txt'))
  expect(await page.evaluate(() => window.dragged.slice(-2))).toEqual([['folder /tour/Scores/'], ['folder /tour/Photos/']])
})

test('going back restores the rows with their scroll position and selection', async () => {
  const page = await open('WithHistory')
  await scrollTo(page, 1200)
  const row = nameOf(page, 'Box 145')
  const before = await row.boundingBox()
  await row.dblclick()
  await nameOf(page, 'list.txt').waitFor()
  await page.getByRole('button', { name: 'Back' }).click()
  await row.waitFor()
  // Comparing the whole box proves that the scroll position is restored to the pixel, not just
  // that the row is in sight. The folder that was opened is selected again.
  expect([await row.boundingBox(), await selected(page)]).toEqual([before, ['Box 145/']])
})

test('a search finds by words and kinds, does not affect hidden rows, and returns the focus', async () => {
  const page = await open('Tour')
  await nameOf(page, 'banana.txt').click()
  await page.getByRole('button', { name: 'Search this folder' }).click()
  await page.keyboard.type('ALTO')
  // The two rows are the match, Alto.pdf, and the folder Scores/ that contains it.
  await expect.poll(() => rows(page).count()).toBe(2)
  await page.keyboard.type('x')
  await page.getByText('Nothing in this folder matches “ALTOx”.').waitFor()
  await page.getByRole('group', { name: 'Tour' }).focus()
  // banana.txt is still selected but hidden by the search, so Delete must not reach it.
  await page.keyboard.press('Delete')
  expect(await told(page)).toEqual([])
  // With no words in the field, the arrow keys and Enter choose one of the kinds that the search
  // offers. No file here has the chosen kind.
  await page.getByRole('combobox').fill('')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  await page.getByText('Nothing in this folder is that kind.').waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(() => focused(page)).toBe('banana.txt')
  expect(await page.getByRole('status').textContent()).toBe('1 of 6 selected')

  await page.getByRole('button', { name: 'Search this folder' }).click()
  await page.keyboard.type('alto')
  await expect.poll(() => rows(page).count()).toBe(2)
  await page.keyboard.press('ArrowDown')
  // The folder above only holds what was found.
  expect([await selected(page), await focused(page)]).toEqual([['Scores/Alto.pdf'], 'Scores/Alto.pdf'])

  // Of the selected files, only those that match the search are opened.
  await page.getByRole('combobox').fill('')
  await expect.poll(() => rows(page).count()).toBe(6)
  await nameOf(page, 'apple.txt').click()
  await page.keyboard.press('Control+a')
  await page.getByRole('combobox').fill('apple')
  await expect.poll(() => rows(page).count()).toBe(1)
  await told(page)
  // Six rows were selected before the search left only apple.txt. Enter must open that one alone.
  await page.getByRole('group', { name: 'Tour' }).focus()
  await page.keyboard.press('Enter')
  await expect.poll(() => told(page)).toContainEqual(['open', 'apple.txt'])
})

test('what is done with the results of a search leaves the folders around them alone, unless one is clicked itself', async () => {
  const page = await open('Tour')
  // In the order on screen: the first two lie inside Scores/, the other four in the root. The
  // slices below rely on this order.
  const found = ['Scores/Alto.pdf', 'Scores/Bass.pdf', 'apple.txt', 'banana.txt', 'cherry.tar.gz', 'damson.md']
  // What was selected before doesn't count as a result either.
  await nameOf(page, 'apple.txt').click()
  await page.keyboard.press('Control+a')
  await page.getByRole('button', { name: 'Search this folder' }).click()
  await page.keyboard.type('a')
  await expect.poll(() => rows(page).count()).toBe(7)
  // Seven rows are shown, but Scores/ is there only because of the files in it. It loses its place
  // in the earlier selection, and the two files inside aren't added to it.
  expect(await selected(page)).toEqual(found.slice(2))

  await nameOf(page, 'banana.txt').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Delete')
  expect(await told(page)).toEqual([['trash', found]])
  await nameOf(page, 'Scores').click()
  expect(await selected(page)).toEqual(['Scores/'])
  // The selection was the folder itself. Once it is extended, only matches count: Alto.pdf and
  // Bass.pdf are selected, and Scores/ drops out.
  await page.keyboard.press('Shift+ArrowDown')
  await page.keyboard.press('Shift+ArrowDown')
  expect(await selected(page)).toEqual(found.slice(0, 2))
  await nameOf(page, 'Scores').click({ modifiers: ['Control'] })
  expect(await selected(page)).toEqual(found.slice(0, 2))
  await nameOf(page, 'apple.txt').click()
  await nameOf(page, 'Scores').click({ modifiers: ['Shift'] })
  expect(await selected(page)).toEqual(found.slice(0, 3))

  const [first, last] = [await nameOf(page, 'Scores').boundingBox(), await nameOf(page, 'apple.txt').boundingBox()]
  // Starts to the right of the name, in the empty part of the row, so that the press draws a box
  // instead of dragging the file.
  await page.mouse.move(last!.x + 150, last!.y + 5)
  await page.mouse.down()
  await page.mouse.move(first!.x + 140, first!.y + 5, { steps: 3 })
  await page.mouse.up()
  expect(await selected(page)).toEqual(found.slice(0, 3))
})

test('expanded folders stay so after a search, also after one that found nothing', async () => {
  const page = await open('Tour')
  await page.getByRole('button', { name: 'Unfold Scores' }).click()
  await nameOf(page, 'Alto.pdf').waitFor()
  await page.getByRole('button', { name: 'Search this folder' }).click()
  await page.keyboard.type('nowhere')
  await page.getByText('Nothing in this folder matches “nowhere”.').waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(() => nameOf(page, 'Alto.pdf').count()).toBe(1)
})

test('the find command opens the folder’s search', async () => {
  const page = await open('Tour')
  await nameOf(page, 'banana.txt').click()
  expect(await page.evaluate(() => window.openFind())).toBe(true)
  await page.getByRole('combobox', { name: 'Search “Tour”' }).waitFor()
  await page.keyboard.type('ALTO')
  await expect.poll(() => rows(page).count()).toBe(2)
  // Moves the focus into the results. The second find command must bring it back and select the
  // old words, so that "cherry" replaces "ALTO" instead of being added to it.
  await page.keyboard.press('ArrowDown')
  await page.evaluate(() => window.openFind())
  await page.keyboard.type('cherry')
  expect(await page.getByRole('combobox').inputValue()).toBe('cherry')
})

test('while Quick Look has the focus, the arrow keys move the selection, and it follows', async () => {
  const page = await open('Looking')
  await nameOf(page, 'apple.txt').click()
  // Gives the focus to a button outside the listing, as an open Quick Look panel would have it.
  // The arrow key must move the selection and leave the focus there, so no row is focused.
  await page.evaluate(() => {
    const panel = document.createElement('button')
    document.body.append(panel)
    panel.focus()
  })
  await page.keyboard.press('ArrowDown')
  expect([await selected(page), await focused(page), await told(page)]).toEqual([
    ['banana.txt'],
    undefined,
    [
      ['follow', 'apple.txt'],
      ['follow', 'banana.txt'],
    ],
  ])
  await page.evaluate(() => document.activeElement!.remove())
})

test.each(['icons', 'list', 'table', 'columns', 'gallery'])(
  'in %s: browse, select, rename and open by keyboard while files appear and disappear',
  async (view) => {
    const page = await open('Tour')
    await page.getByRole('button', { name: view, exact: true }).click()
    await page.evaluate(() => window.listing.focus())
    // Icons and gallery previews follow each other sideways, so left and right lead to the
    // neighbouring file there. The other views use up and down.
    const [next, back] = view === 'icons' || view === 'gallery' ? ['ArrowRight', 'ArrowLeft'] : ['ArrowDown', 'ArrowUp']
    await page.keyboard.type('b')
    await expect.poll(() => focused(page)).toBe('banana.txt')
    // Two steps on and one back lead from banana.txt over damson.md to cherry.tar.gz, which tests
    // both directions.
    await page.keyboard.press(next)
    await page.keyboard.press(next)
    await page.keyboard.press(back)
    expect([await selected(page), await focused(page)]).toEqual([['cherry.tar.gz'], 'cherry.tar.gz'])
    await page.keyboard.press('F2')
    await page.keyboard.type('pl')
    await page.evaluate(() =>
      window.change((items) => [
        ...items.filter(({ path }) => path !== 'apple.txt'),
        { kind: 'file', path: 'an a.txt' },
        { kind: 'file', path: 'z.txt' },
      ]),
    )
    await page.keyboard.type('um')
    expect(await field(page).inputValue()).toBe('plum.gz')
    await page.keyboard.press('Enter')
    await page.evaluate(() => window.finishRename(true))
    // The focus follows the file to its new path and its new place in the order, so Enter opens
    // plum.gz.
    await expect.poll(() => focused(page)).toBe('plum.gz')
    await page.keyboard.press('Enter')
    expect((await told(page)).filter(([name]) => name !== 'walk')).toEqual([
      ['rename', 'cherry.tar.gz', 'plum.gz'],
      ['open', 'plum.gz'],
    ])
  },
)
