/*
 * Drives the Files page in a real browser against real files in a temporary home, then compares
 * what the page shows with what is on disk. `openPage` builds the home and exposes `callMain`,
 * through which the page reaches a table of answers made here or the real file procedures. Live
 * lists go through that same function: the page opens a stream, gets a number for it, and asks for
 * the next value until it closes it. Tests act through mouse, keyboard and changes made directly
 * on disk. Both the page and the disk catch up later, so most results are polled for rather than
 * read once.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { call, ORPCError } from '@orpc/server'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { runProgram } from '../../../../../main/base/run-program.ts'
import { createFileActionProcedures } from '../../../../../main/files/actions/procedures.ts'
import { createActionsIn } from '../../../../../main/files/actions/actions-in.fixture.ts'
import { followComputerFolder } from '../../../../../main/files/folders/follow-folder.ts'
import { findNames } from '../../../../../main/files/folders/find-names.ts'
import { createHome } from '../../../../../main/files/folders/folders.fixture.ts'
import { createComputerPlaces } from '../../../../../main/files/places/places.ts'
import { hasKeyboard } from '../../../../../tests/browser/has-keyboard.ts'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

/**
 * A tree to put on disk: a string is the content of a file, an object is a folder, and `{}` makes
 * an empty folder.
 */
type Files = { [name: string]: string | Files }
/**
 * Calls itself for nested folders, creating each folder before what is in it. It can also be
 * called on a folder that exists, which tests use to add or bring back files while the page is
 * open: other files stay, those with the same name are overwritten.
 */
function write(folder: string, files: Files): void {
  mkdirSync(folder, { recursive: true })
  for (const [name, content] of Object.entries(files)) {
    if (typeof content === 'string') writeFileSync(path.join(folder, name), content)
    else write(path.join(folder, name), content)
  }
}

/** A Files page with real files and the procedures that change them. */
async function openPage(files: Files, address?: string, options = {}) {
  // Two sets of services work on the same home: the first reads folders, searches and disks for
  // the streams, the second carries out the actions that change files.
  const { home: folder, services } = createHome()
  const { home, services: acting } = createActionsIn(folder)
  write(home, files)
  const procedures = createFileActionProcedures(acting)
  const clipboard: string[][] = []
  // Looks at the disk each time it is called, so a file that has been trashed or moved is missing
  // from the next list of recent files.
  const recentlyOpened = () => ['Desk/a.txt', 'Tour/a.txt'].map((name) => path.join(home, name)).filter((at) => existsSync(at))
  // Shared with the test that gets it back from `openPage`. `places` reads this same array through
  // a function, so pushing or popping an entry plugs a disk in or out while the page is running.
  const mounts: { at: string; disk: string; source: string; type: string }[] = []
  const system = { environment: {}, outputFolder: () => undefined, platform: 'linux' as const, run: runProgram }
  const places = createComputerPlaces({ ...system, disk: services.disk, home, mounts: () => mounts })
  // Streams and their abort controllers share their numbers. Entries stay after a stream is
  // closed, which keeps the numbers from being given out twice.
  const streams = new Map<number, AsyncIterator<unknown>>()
  const stops = new Map<number, AbortController>()
  /** No folder is read before this has settled. Folders that the page already follows still report their changes. */
  let mayRead = Promise.resolve()

  // Chooses the source of a live list by its name. Being a generator, it runs nothing until the
  // first value is asked for, and any name other than the three below gets the recent files.
  async function* follow(name: string, input: { path: string }, signal: AbortSignal): AsyncGenerator<unknown> {
    if (name === 'workspace.computer.live.list') {
      // The variable is read when the first value is requested, not when the stream is opened. A
      // hold set by then delays the folder, while one that is already past this line goes on
      // reporting.
      await mayRead
      yield* followComputerFolder({ chatId: 'window' as never, path: input.path }, services, signal)
    } else if (name === 'workspace.computer.live.find') {
      yield* findNames(input as never, services, { disk: services.disk, signal })
    } else if (name === 'workspace.computer.live.disks') {
      yield* places.followDisks(signal)
    } else {
      // `openedAt` falls with the position: with both files there, `Desk/a.txt` gets 10 and
      // `Tour/a.txt` gets 9, so the first counts as opened more recently.
      yield recentlyOpened().map((at, index) => ({
        path: at,
        name: path.basename(at),
        openedAt: 10 - index,
        createdAt: 1,
        modifiedAt: 2,
        size: 3,
        mimeType: 'text/plain',
      }))
      // Keeps the stream open after its one value. If the generator returned here, the page would
      // be told that the list has ended.
      await new Promise((resolve) => signal.addEventListener('abort', resolve))
    }
  }
  // Names in this table win over the real procedures. That is why `files.copyToClipboard` only
  // records its paths here, although its name starts like those that are passed on.
  const answers: Record<string, (input: never) => unknown> = {
    open({ input, name }: { input: { path: string }; name: string }) {
      // The number of streams so far is the next number: 0, then 1, and so on. It is unique only
      // as long as nothing is deleted from `streams`.
      const id = streams.size
      const stop = new AbortController()
      stops.set(id, stop)
      streams.set(id, follow(name, input, stop.signal))
      return id
    },
    // The page gets the iterator's own result, with `value` and `done`. A number that was never
    // given out counts as a stream that has ended.
    next: async (id: number) => (await streams.get(id)?.next()) ?? { done: true },
    close: (id: number) => stops.get(id)?.abort(),
    'files.copyToClipboard': ({ paths }: { paths: string[] }) => void clipboard.push(paths),
    'workspace.computer.drives': () => places.computerDrives(),
    'workspace.computer.places': async () => ({
      pinned: [
        { kind: 'home', name: path.basename(home), path: home },
        { kind: 'folder', name: 'Documents', path: path.join(home, 'Documents') },
      ],
      volumes: (await places.computerPlaces()).volumes,
    }),
    'workspaces.folder': () => ({ path: null, suggested: home }),
  }
  const page = await openScene(import.meta.url, 'Page', options)
  // In columns, a selected file has a picture once the selection has rested.
  await page.route(/[?&]thumbnail=/, (route) =>
    route.fulfill({ contentType: 'image/svg+xml', body: '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8" />' }),
  )
  // Errors are returned as data instead of thrown, because their code, data and `defined` mark
  // have to reach the page along with the message.
  await page.exposeFunction('callMain', async (name: string, input: never) => {
    try {
      // Cuts off the six characters of `files.`, so `files.trash` becomes `trash`. The cast only
      // satisfies the types; at run time it can be the name of any of the procedures.
      const own = name.startsWith('files.') ? procedures[name.slice(6) as 'trash'] : undefined
      // Both calls are awaited inside the `try`, otherwise a rejected promise would get past the
      // `catch` below.
      const value = answers[name] ? await answers[name](input) : await call(own!, input, { context: {} as never })
      return { value: value ?? null }
    } catch (error) {
      const { code, data, defined, message } = error as ORPCError<string, unknown>
      // Reading a missing folder fails with Node's `ENOENT`. The page gets it as a defined
      // `NOT_FOUND`, the form of an error that a procedure has declared.
      if (code === 'ENOENT') return { error: { code: 'NOT_FOUND', data, defined: true, message } }
      return { error: { code: typeof code === 'string' ? code : 'UNKNOWN', data, defined: defined === true, message } }
    }
  })
  // Has to come last: as soon as the page begins, it may call `callMain` and ask for pictures, so
  // the function and the route must be in place.
  await page.evaluate(([at, where]) => window.filesPage.begin(at, where), [home, address] as [string, string | undefined])
  return {
    at: (...names: string[]) => path.join(home, ...names),
    clipboard,
    home,
    mounts,
    page,
    /** Lets folders that are opened from now on wait until the returned function is called. */
    holdReads: () => {
      // Replaces the promise that new folder streams wait for. Once the returned function has been
      // called, the promise stays settled, so later folders are read without delay and nothing
      // needs to be reset.
      const { promise, resolve } = Promise.withResolvers<void>()
      mayRead = promise
      return resolve
    },
    // Lists one folder without hidden names, in plain character order: digits come before
    // capitals, and capitals before small letters. Hence `Tour` is expected before `a.txt`, but
    // after `1.txt`.
    ls: (...names: string[]) =>
      readdirSync(path.join(home, ...names))
        .filter((name) => !name.startsWith('.'))
        .toSorted(),
  }
}

/**
 * Rows are found by their path below the folder that the page started from, and folders end in a
 * slash: `Tour/` is the folder, `Tour/a.txt` a file in it. In Recents, the name is the whole path,
 * encoded.
 */
const row = (page: Page, name: string) => page.locator(`[data-file-system-item="${name}"]`)
/**
 * Gives the selected names in the order of the page. It doesn't wait for a selection, so after an
 * action that takes time it has to be polled.
 */
const selected = (page: Page) =>
  page.locator('[aria-selected="true"]').evaluateAll((rows) => rows.map((one) => (one as HTMLElement).dataset.fileSystemItem))
const toasts = (page: Page) => page.locator('[data-sonner-toast]').allInnerTexts()
/** Does what the keyboard shortcut does if there are files on the clipboard. */
const paste = (page: Page, paths: readonly string[]) =>
  page.evaluate((names) => {
    // Builds the event by hand, with empty files whose names carry the paths. The names are
    // encoded because a path contains slashes. The event starts at the focused element and
    // bubbles, so the focus must be in the listing.
    const clipboardData = new DataTransfer()
    for (const name of names) clipboardData.items.add(new File([], encodeURIComponent(name)))
    document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  }, paths)

// One long session, because its end depends on the whole history: each change leaves a step to
// undo, and the steps are counted below. A change added in between must be undone on the spot or
// added to that count.
test('copied and cut files arrive where they are pasted, and undo restores everything', async () => {
  const { at, clipboard, ls, page } = await openPage({ Tour: {}, 'a.txt': 'a', 'b.txt': 'b' })
  await row(page, 'a.txt').click()
  await page.keyboard.press('Control+c')
  await expect.poll(() => clipboard.at(-1)).toEqual([at('a.txt')])
  await row(page, 'Tour/').dblclick()
  // The paste goes to the folder that is open, so the test first waits until that is `Tour`.
  await page.getByText('This folder is empty').waitFor()
  await paste(page, [at('a.txt')])
  await expect.poll(() => selected(page)).toEqual(['Tour/a.txt'])
  expect(ls()).toEqual(['Tour', 'a.txt', 'b.txt'])

  await page.keyboard.press('Alt+ArrowUp')
  await row(page, 'b.txt').waitFor()
  // An expanded folder stays expanded after it is renamed.
  await row(page, 'Tour/').click()
  await page.keyboard.press('ArrowRight')
  await row(page, 'Tour/a.txt').waitFor()
  await page.keyboard.press('F2')
  await page.keyboard.type('Walk')
  await page.keyboard.press('Enter')
  // The file is visible under the new name without another key press, which shows that the folder
  // is still expanded.
  await row(page, 'Walk/a.txt').waitFor()
  // Takes back the name `Walk` at once, so that only the copy is left to undo at this point.
  await page.keyboard.press('Control+z')
  await row(page, 'Tour/').waitFor()
  // Selected files and folders all open in tabs.
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Enter')
  const opened = () => page.evaluate(() => window.filesPage.told)
  await expect.poll(opened).toEqual(['Tour', 'a.txt', 'b.txt'].map((name) => expect.stringMatching(new RegExp(`^screen .*${name}`))))
  await row(page, 'b.txt').click()
  await page.keyboard.press('Control+x')
  await expect.poll(() => clipboard.at(-1)).toEqual([at('b.txt')])
  const opacityOf = (name: string) => row(page, name).evaluate((element) => getComputedStyle(element).opacity)
  // The faint look comes from `CutRows`, which sets the opacity with a style for the cut rows. A
  // copied file such as `a.txt` keeps its full opacity.
  await expect.poll(() => opacityOf('b.txt')).toBe('0.5')
  expect(await opacityOf('a.txt')).toBe('1')
  await row(page, 'Tour/').dblclick()
  await row(page, 'Tour/a.txt').waitFor()
  await paste(page, [at('b.txt')])
  await expect.poll(() => selected(page)).toEqual(['Tour/b.txt'])
  expect([ls(), ls('Tour')]).toEqual([
    ['Tour', 'a.txt'],
    ['a.txt', 'b.txt'],
  ])

  await page.keyboard.press('F2')
  await page.keyboard.type('c')
  await page.keyboard.press('Enter')
  // The file may still have its old name.
  await page.keyboard.press('Delete')
  // Delete was pressed without waiting for the new name to reach the disk. Whichever name the file
  // had at that moment, it must be the one that goes, and `a.txt` must stay.
  await expect.poll(() => ls('Tour')).toEqual(['a.txt'])
  await page.keyboard.press('Control+Shift+N')
  await page.getByRole('textbox', { name: 'Name' }).waitFor()
  await page.keyboard.type('Letters')
  await page.keyboard.press('Enter')
  await expect.poll(() => ls('Tour')).toEqual(['Letters', 'a.txt'])
  // Undoes the folder's name, the folder, the trash, the name, the move and the copy.
  for (let times = 0; times < 6; times++) await page.keyboard.press('Control+z')
  await expect.poll(() => [ls(), ls('Tour')]).toEqual([['Tour', 'a.txt', 'b.txt'], []])
  // Undoing a copy moves the copied file to the Trash, and this message comes from that last of
  // the six steps. The original `a.txt` stays in the home.
  await expect.poll(() => toasts(page)).toContain('Moved “a.txt” to the Trash')
  await page.keyboard.press('Control+z')
  // A seventh undo finds nothing, so each of the six key presses took back exactly one step,
  // though they came without a pause.
  await expect.poll(() => toasts(page)).toContain('There is nothing to undo')
})

test('a file only loses its ending if the person says so', async () => {
  const { ls, page } = await openPage({ 'Offer.pdf': '' })
  const question = page.getByRole('alertdialog', { name: 'Change the ending of “Offer.pdf”?' })
  await row(page, 'Offer.pdf').click()
  await page.keyboard.press('F2')
  // Puts the cursor behind the ending, so the typed text gives `Offer.pdf ok` and changes the
  // ending from `.pdf` to `.pdf ok`.
  await page.keyboard.press('End')
  await page.keyboard.type(' ok')
  await page.keyboard.press('Enter')
  await hasKeyboard(question)
  // Enter, pressed by reflex, must take the careful answer: the question closes and the file keeps
  // its name.
  await page.keyboard.press('Enter')
  await question.waitFor({ state: 'detached' })
  expect(ls()).toEqual(['Offer.pdf'])
  // What was typed is still there.
  await expect.poll(() => page.evaluate(() => (document.activeElement as HTMLInputElement).value)).toBe('Offer.pdf ok')
  await page.keyboard.press('Enter')
  await question.getByRole('button', { name: 'Change' }).click()
  await expect.poll(() => ls()).toEqual(['Offer.pdf ok'])
})

test('cut files are moved, though their names were given to others meanwhile', async () => {
  const { at, clipboard, ls, page } = await openPage({ Tour: {}, '1.txt': 'a', '3.txt': 'c', '4.txt': 'd' })
  await row(page, '3.txt').click()
  await page.keyboard.press('Control+x')
  await expect.poll(() => clipboard.length).toBe(1)
  // The order matters: `3.txt` becomes `2.txt` first, which frees its name for `4.txt`. Afterwards
  // `2.txt` contains “c” and `3.txt` contains “d”. In the other order, “d” would overwrite “c”.
  for (const number of [3, 4]) renameSync(at(`${number}.txt`), at(`${number - 1}.txt`))
  await expect.poll(() => selected(page)).toEqual(['2.txt'])
  const isFaint = (name: string) => row(page, name).evaluate((element) => getComputedStyle(element).opacity === '0.5')
  // The cut file is recognized by its key, not its path. By path, the faint row would be the new
  // `3.txt`, which nobody has cut.
  expect([await isFaint('2.txt'), await isFaint('3.txt')]).toEqual([true, false])
  await row(page, 'Tour/').dblclick()
  await page.getByText('This folder is empty').waitFor()
  // The clipboard still has the old path, ending in `3.txt`. The file that was cut has to arrive
  // nonetheless, under its present name.
  await paste(page, clipboard[0])
  await expect.poll(() => ls('Tour')).toEqual(['2.txt'])
  expect([readFileSync(at('Tour/2.txt'), 'utf8'), ls()]).toEqual(['c', ['1.txt', '3.txt', 'Tour']])
})

test('a key that is held down moves on, but deletes and restores only one thing', async () => {
  const { ls, page } = await openPage({ 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c', 'd.txt': 'd' })
  // Pressing a key again without releasing it repeats it.
  const hold = async (key: string) => {
    // The first round is the key press itself, the other two are repeats. From `a.txt`, the arrow
    // therefore goes three rows down, to `d.txt`.
    for (let times = 0; times < 3; times++) {
      await page.keyboard.down(key)
      await page.waitForTimeout(150)
    }
    await page.keyboard.up(key)
  }
  await row(page, 'a.txt').click()
  await hold('ArrowDown')
  await expect.poll(() => selected(page)).toEqual(['d.txt'])
  await row(page, 'a.txt').click()
  await hold('Delete')
  // Three Delete events, but only `a.txt` is gone. If repeats counted, `b.txt` and `c.txt` would
  // be gone too.
  await expect.poll(() => ls()).toEqual(['b.txt', 'c.txt', 'd.txt'])
  await row(page, 'b.txt').click()
  await page.keyboard.press('Delete')
  await expect.poll(() => ls()).toEqual(['c.txt', 'd.txt'])
  // Control is held separately, so that only the Z repeats. Two deletions could be undone by now,
  // but just the later one is: `b.txt` returns and `a.txt` stays in the Trash.
  await page.keyboard.down('Control')
  await hold('z')
  await page.keyboard.up('Control')
  await expect.poll(() => ls()).toEqual(['b.txt', 'c.txt', 'd.txt'])
})

test('the person is asked about taken names one by one before anything is changed, and newer files are never replaced', async () => {
  const { at, ls, page } = await openPage({
    Desk: { 'a.txt': 'new a', 'b.txt': 'new b', 'c.txt': 'new c' },
    Tour: { 'a.txt': 'old a', 'b.txt': 'old b', 'c.txt': 'old c' },
  })
  const text = (name: string) => readFileSync(at('Tour', name), 'utf8')
  const dialog = page.getByRole('alertdialog')
  const button = (name: string) => dialog.getByRole('button', { name })
  await row(page, 'Tour/').dblclick()
  await row(page, 'Tour/a.txt').click()
  const pasted = ['a.txt', 'b.txt', 'c.txt'].map((name) => at('Desk', name))

  await paste(page, pasted)
  await dialog.getByText('“a.txt” is already in “Tour”').waitFor()
  // The button that has the focus first is one that loses nothing, in case somebody presses Enter
  // without reading.
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Keep both')
  await button('Replace').click()
  await dialog.getByText('“b.txt” is already in “Tour”').waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  // The first answer was Replace, yet `a.txt` still has its old content: answers are collected
  // first, and Escape at the second question drops the whole paste.
  expect([ls('Tour'), text('a.txt')]).toEqual([['a.txt', 'b.txt', 'c.txt'], 'old a'])

  await row(page, 'Tour/a.txt').click()
  await paste(page, pasted)
  await dialog.getByText('“a.txt” is already in “Tour”').waitFor()
  // Another program replaces the file with a new one.
  writeFileSync(at('Tour', 'fresh'), 'somebody’s work')
  // Renaming puts a different file at the same path while the question is open. The answer Replace
  // was given for the earlier file and must not apply to this one.
  renameSync(at('Tour', 'fresh'), at('Tour', 'a.txt'))
  await button('Replace').click()
  await button('Skip').click()
  await button('Keep both').click()
  // The fourth file is the second `c.txt`, kept under another name. It also shows that the refused
  // `a.txt` doesn't stop the files after it.
  await expect.poll(() => ls('Tour')).toHaveLength(4)
  expect([text('a.txt'), text('b.txt'), text('c.txt')]).toEqual(['somebody’s work', 'old b', 'old c'])
  await expect.poll(async () => (await toasts(page)).join('\n')).toContain('Couldn’t replace “a.txt”')
})

test('dragging one of several selected rows moves them all into a folder, and resting during a drag opens folders', async () => {
  const { ls, page } = await openPage({ Tour: { Photos: {} }, 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c', 'd.txt': 'd' })
  await row(page, 'a.txt').click()
  await row(page, 'c.txt').click({ modifiers: ['Shift'] })
  await page.waitForTimeout(600)
  // Files are dragged by their name.
  await page.getByText('b.txt').hover()
  await page.mouse.down()
  await row(page, 'Tour/').hover()
  // A second hover at another point gives the browser a further move over the row while the button
  // is down. The other drags below do the same.
  await row(page, 'Tour/').hover({ position: { x: 60, y: 10 } })
  await row(page, 'Tour/Photos/').waitFor()
  // Another folder has scrolled under the pointer, and must not receive the file.
  await page.mouse.up()
  // The files land in `Tour`, on which the drag rested, and not in `Photos`, which appeared while
  // it was open. `b.txt` was the one held, but `a.txt` and `c.txt` were selected with it.
  await expect.poll(() => ls('Tour')).toEqual(['Photos', 'a.txt', 'b.txt', 'c.txt'])
  expect([ls(), ls('Tour', 'Photos')]).toEqual([['Tour', 'd.txt'], []])
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => ls()).toEqual(['Tour', 'a.txt', 'b.txt', 'c.txt', 'd.txt'])

  // An undo affects the whole group, even before the last file has been moved.
  await page.keyboard.press('Alt+ArrowUp')
  await row(page, 'a.txt').click()
  await row(page, 'd.txt').click({ modifiers: ['Shift'] })
  await page.keyboard.press('Delete')
  // The first undo has to bring back all four files. If each file were a step of its own, the
  // second undo would restore another one and the message below wouldn't appear.
  for (let times = 0; times < 2; times++) await page.keyboard.press('Control+z')
  await expect.poll(() => toasts(page)).toContain('There is nothing to undo')
  expect(ls()).toEqual(['Tour', 'a.txt', 'b.txt', 'c.txt', 'd.txt'])
  // Like the keyboard, a menu only applies to visible rows.
  await page.keyboard.press('Control+a')
  await page.getByRole('button', { name: 'Search this folder' }).click()
  await page.keyboard.type('b.t')
  await row(page, 'a.txt').waitFor({ state: 'detached' })
  await row(page, 'b.txt').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to Trash' }).click()
  await expect.poll(() => ls()).not.toContain('b.txt')
  // Gives files that were wrongly included time to disappear. A check right after `b.txt` is gone
  // could pass too early.
  await page.waitForTimeout(200)
  expect(ls()).toEqual(['Tour', 'a.txt', 'c.txt', 'd.txt'])
})

test('files are moved by dropping them on a place, which opens while the drag rests on it, and copied with the key for that', async () => {
  const { ls, page } = await openPage({ Documents: { Letters: {} }, 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' })
  const documents = page.getByRole('navigation').getByRole('button', { name: 'Documents' })
  // Presses the mouse button on a file's name and leaves it down. Whoever calls it has to release
  // the button to end the drag.
  const take = async (name: string) => {
    await page.getByText(name).hover()
    await page.mouse.down()
  }
  await take('a.txt')
  await documents.hover()
  await documents.hover({ position: { x: 40, y: 10 } })
  await page.mouse.up()
  await expect
    .poll(() => [ls(), ls('Documents')])
    .toEqual([
      ['Documents', 'b.txt', 'c.txt'],
      ['Letters', 'a.txt'],
    ])
  await row(page, 'a.txt').waitFor({ state: 'detached' })

  await take('b.txt')
  // Control is pressed after the drag has begun and released after the drop, as it has to be down
  // at the moment of dropping for a copy.
  await page.keyboard.down('Control')
  await documents.hover()
  await documents.hover({ position: { x: 40, y: 10 } })
  await page.mouse.up()
  await page.keyboard.up('Control')
  await expect.poll(() => ls('Documents')).toEqual(['Letters', 'a.txt', 'b.txt'])
  expect(ls()).toContain('b.txt')

  await take('c.txt')
  await documents.hover()
  // Resting on the place has opened it. It is now the folder that the page starts from, so the row
  // is called `Letters/` and not `Documents/Letters/`.
  await row(page, 'Letters/').waitFor()
  // On its way to the folder, the pointer crosses the rest of the sidebar.
  await page.getByRole('heading', { name: 'Pinned' }).hover()
  await row(page, 'Letters/').hover()
  await row(page, 'Letters/').hover({ position: { x: 60, y: 10 } })
  await page.mouse.up()
  await expect.poll(() => ls('Documents', 'Letters')).toEqual(['c.txt'])
})

test('a search finds files in folders that were never opened, shows where they are, and follows what happens to them', async () => {
  const { ls, page } = await openPage({
    Trips: { 2025: { Norway: { 'Ferry ticket.pdf': '1', 'Map.pdf': '' } } },
    'ferry.txt': '',
    'a.txt': '',
  })
  await page.getByRole('button', { name: 'As icons' }).click()
  await page.getByRole('button', { name: 'Search this folder' }).click()
  await page.keyboard.type('ferry')
  const ticket = row(page, 'Trips/2025/Norway/Ferry ticket.pdf')
  await ticket.waitFor()
  const rows = () => page.locator('[data-file-system-item]').evaluateAll((all) => all.map((one) => one.dataset.fileSystemItem))
  // The folders above a match are shown with it, so one can see where it is. `Map.pdf` and `a.txt`
  // don't match and are missing, and capitals make no difference.
  expect(await rows()).toEqual(['Trips/', 'Trips/2025/', 'Trips/2025/Norway/', 'Trips/2025/Norway/Ferry ticket.pdf', 'ferry.txt'])
  // The keyboard goes to what was found, not to the folder around it.
  await page.keyboard.press('ArrowDown')
  expect(await selected(page)).toEqual(['Trips/2025/Norway/Ferry ticket.pdf'])
  await page.keyboard.press('Delete')
  await ticket.waitFor({ state: 'detached' })
  expect(ls('Trips/2025/Norway')).toEqual(['Map.pdf'])
  // Once the ticket is gone, nothing below `Trips` matches any more, so its folders leave the
  // result too.
  await expect.poll(rows).toEqual(['ferry.txt'])
  // Without a search, the folder looks as before.
  await page.getByRole('button', { name: 'Close search' }).click()
  await page.getByRole('option', { name: 'a.txt' }).waitFor()
})

test('a folder that is still searched says so, and its rows keep the keyboard', async () => {
  const { page } = await openPage({ 'ferry.txt': '', 'a.txt': '' }, '/files?root=~&query=ferry')
  await row(page, 'ferry.txt').waitFor()
  const field = page.getByRole('combobox')
  // A search that comes with the address fills in the field but leaves the focus elsewhere, so the
  // keys don't end up in the text.
  expect([await field.inputValue(), await field.evaluate((input) => input === document.activeElement)]).toEqual(['ferry', false])
  await field.fill('')
  await row(page, 'a.txt').waitFor()
  // Emptying the field shows all files again, but doesn't close the search.
  expect(await field.count()).toBe(1)
})

test('two recent files with the same name are separate in Recents', async () => {
  const { at, ls, page } = await openPage({ Desk: { 'a.txt': '1' }, Tour: { 'a.txt': '2' } }, '/files?root=recents:')
  await row(page, encodeURIComponent(at('Desk/a.txt'))).dblclick()
  expect(await page.evaluate(() => window.filesPage.told)).toEqual([`open ${at('Desk/a.txt')}`])
  await row(page, encodeURIComponent(at('Tour/a.txt'))).click()
  await page.keyboard.press('Delete')
  await expect.poll(() => [ls('Desk'), ls('Tour')]).toEqual([['a.txt'], []])
  await expect.poll(() => row(page, encodeURIComponent(at('Tour/a.txt'))).count()).toBe(0)
  await row(page, encodeURIComponent(at('Desk/a.txt'))).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Show in folder' }).click()
  // The row is called just `a.txt` now, since the page has left Recents and shows the folder
  // `Desk` itself.
  await expect.poll(() => selected(page)).toEqual(['a.txt'])
})

test('everything can be reached by keyboard when the places cover the folder', async () => {
  const { page } = await openPage({ Documents: { 'a.txt': 'a' } }, undefined, { size: { width: 600, height: 700 } })
  const focused = () => page.evaluate(() => document.activeElement?.textContent)
  await row(page, 'Documents/').waitFor()
  const places = page.getByRole('navigation', { name: 'Places in Files' })
  expect(await places.count()).toBe(0)
  await page.getByRole('button', { name: 'Show the sidebar' }).focus()
  await page.keyboard.press('Enter')
  await expect.poll(focused).toBe('home')
  await page.keyboard.press('Escape')
  // Escape closes the places and gives the focus back to the button that opened them. Otherwise
  // the keyboard would have to start over at the top of the page.
  expect([await places.count(), await page.evaluate(() => document.activeElement?.getAttribute('aria-label'))]).toEqual([
    0,
    'Show the sidebar',
  ])
  await page.keyboard.press('Enter')
  await page.keyboard.press('Tab')
  await expect.poll(focused).toBe('Documents')
  await page.keyboard.press('Enter')
  await expect.poll(() => places.count()).toBe(0)
  // The folder has the focus.
  await row(page, 'a.txt').waitFor()
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => selected(page)).toEqual(['a.txt'])
  await page.keyboard.press('Alt+ArrowUp')
  // Going up selects the folder one came from, so the next key continues there.
  await expect.poll(() => selected(page)).toEqual(['Documents/'])

  for (const [name, role] of [
    ['Icons', 'listbox'],
    ['Columns', 'listbox'],
    ['Table', 'treegrid'],
  ] as const) {
    await page.getByRole('button', { name: 'View' }).focus()
    await page.keyboard.press('Enter')
    // The letters typed next choose the entry by its beginning, such as “Ic” for Icons. Typed
    // before the menu has the focus, they would go elsewhere.
    await hasKeyboard(page.getByRole('menu'))
    await page.keyboard.type(name.slice(0, 2))
    await page.keyboard.press('Enter')
    await page.locator('[data-file-system-listing]').getByRole(role).first().waitFor()
  }
})

test('after choosing a layout, the keys apply to the files: Home, End, Page Up and Down, and Shift to select between', async () => {
  // The numbers run from 10 to 99, so all names have two digits and sort the same way as text and
  // as numbers.
  const { page } = await openPage({ Desk: Object.fromEntries(Array.from({ length: 90 }, (_, index) => [`${index + 10}.bin`, ''])) })
  await row(page, 'Desk/').dblclick()
  await row(page, 'Desk/10.bin').waitFor()
  for (const layout of ['Icons', 'List']) {
    await page.getByRole('button', { name: 'View' }).click()
    await page.getByRole('menuitemradio', { name: layout }).click()
    await page.getByRole('menu').waitFor({ state: 'detached' })
    await page.keyboard.press('End')
    await expect.poll(() => selected(page)).toEqual(['Desk/99.bin'])
    await page.keyboard.press('Home')
    await expect.poll(() => selected(page)).toEqual(['Desk/10.bin'])
  }
  await page.keyboard.press('PageDown')
  // How many rows fit on a page depends on the layout, so any row beyond 20 will do. Without a
  // selection the number is `NaN`, which fails the comparison and is polled again.
  await expect.poll(async () => Number.parseInt(((await selected(page))[0] ?? '').slice('Desk/'.length))).toBeGreaterThan(20)
  await page.keyboard.press('PageUp')
  await expect.poll(() => selected(page)).toEqual(['Desk/10.bin'])
  await page.keyboard.press('Shift+End')
  await page.getByText('90 of 90 selected').waitFor()
})

test('going back restores the folder, its layout and the selection, and a deleted folder is left', async () => {
  const many = Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`Note ${String(index).padStart(3, '0')}.txt`, '']))
  const { at, page } = await openPage({ Desk: { Tour: { 'a.txt': 'a' }, ...many } })
  await row(page, 'Desk/').dblclick()
  await row(page, 'Desk/Note 000.txt').click()
  await page.keyboard.type('note 150')
  await expect.poll(() => selected(page)).toEqual(['Desk/Note 150.txt'])
  // The distance from the top of the window stands for the scroll position: it is only the same
  // after going back if the list is scrolled as before.
  const top = () => row(page, 'Desk/Note 150.txt').evaluate((element) => Math.round(element.getBoundingClientRect().top))
  const before = await top()
  await page.getByRole('navigation', { name: 'Places in Files' }).getByRole('button', { name: 'home' }).click()
  await row(page, 'Desk/').waitFor()
  await page.evaluate(() => window.filesPage.back())
  await expect.poll(() => selected(page)).toEqual(['Desk/Note 150.txt'])
  expect(await top()).toBe(before)

  await page.keyboard.press('Home')
  await page.evaluate(() => window.filesPage.back())
  await row(page, 'Desk/').dblclick()
  await row(page, 'Desk/Tour/').dblclick()
  await row(page, 'Desk/Tour/a.txt').waitFor()
  rmSync(at('Desk', 'Tour'), { recursive: true })
  // The page falls back to the folder above. The name has no `Desk/` in front because `Desk` is
  // now the folder that the page starts from.
  await row(page, 'Note 000.txt').waitFor()
  expect(await toasts(page)).toContain('“Tour” is no longer there')
})

test('a disk is in the sidebar and on the page of the computer for as long as it is plugged in', async () => {
  const { at, mounts, page } = await openPage({ Stick: {} }, '/files?root=computer:')
  // Matches the sidebar and the list on the page together, so each disk counts twice: two buttons
  // for the root, four with the stick.
  const shown = page.locator('nav, ul').getByRole('button', { name: /^(?:Root|Stick)/ })
  await expect.poll(() => shown.count()).toBe(2)
  mounts.push({ at: at('Stick'), disk: '8:17', source: '/dev/sdb1', type: 'exfat' })
  await expect.poll(() => shown.count(), { timeout: 8000 }).toBe(4)
  mounts.pop()
  await expect.poll(() => shown.count(), { timeout: 8000 }).toBe(2)
})

test('a folder that has disappeared can be opened as soon as it is back', async () => {
  const { at, holdReads, page } = await openPage({ Tour: { 'a.txt': 'a' } }, '/files?root=~&view=columns')
  await row(page, 'Tour/').click()
  await row(page, 'Tour/a.txt').waitFor()
  rmSync(at('Tour'), { recursive: true })
  await expect.poll(() => toasts(page)).toEqual(['“Tour” is no longer there'])
  write(at('Tour'), { 'a.txt': 'a' })
  await row(page, 'Tour/').waitFor()
  // Until the folder has been read again, the page only knows that it was gone.
  const read = holdReads()
  await row(page, 'Tour/').click()
  // For this long the page has no answer about the folder. It must not take its old knowledge as a
  // reason to leave `Tour` or drop the selection.
  await page.waitForTimeout(200)
  read()
  await row(page, 'Tour/a.txt').waitFor()
  expect(await selected(page)).toEqual(['Tour/'])
})

test.each(['columns', 'table'])('in %s, the open folder stays open when folders are numbered through', async (view) => {
  const days = { 'Day 1': {}, 'Day 3': { 'a.bin': 'c' }, 'Day 4': { 'a.bin': 'd' } }
  const { at, page } = await openPage(days, `/files?root=~&view=${view}`)
  await row(page, 'Day 3/').dblclick()
  await row(page, 'Day 3/a.bin').click()
  // `Day 3` becomes `Day 2` before `Day 4` takes its name. A file `Day 3/a.bin` thus exists again,
  // with the content “d”, and following the path instead of the folder would select and delete the
  // wrong one.
  for (const day of [3, 4]) renameSync(at(`Day ${day}`), at(`Day ${day - 1}`))
  await expect.poll(() => selected(page)).toEqual(['Day 2/a.bin'])
  await page.keyboard.press('Delete')
  await expect.poll(() => existsSync(at('Day 2/a.bin'))).toBe(false)
  expect(readFileSync(at('Day 3/a.bin'), 'utf8')).toBe('d')
})

test('in columns, a folder opens during a drag, and can be deleted and restored with undo', async () => {
  const { at, ls, page } = await openPage({ Tour: { 'a.txt': 'a' }, 'b.bin': 'b' }, '/files?root=~&view=columns')
  await row(page, 'b.bin').getByText('b.bin').hover()
  await page.mouse.down()
  await row(page, 'Tour/').getByText('Tour').hover()
  await row(page, 'Tour/')
    .getByText('Tour')
    .hover({ position: { x: 4, y: 4 } })
  await row(page, 'Tour/a.txt').waitFor()
  // Passes over two places without resting. Neither may open, and the dragged file has to stay
  // selected.
  for (const name of ['Recents', 'Computer']) await page.getByRole('button', { name }).hover()
  await expect.poll(() => selected(page)).toEqual(['b.bin'])
  await row(page, 'Tour/').getByText('Tour').hover()
  // Dropping on a file in a column puts the dragged file into the folder of that column, here
  // `Tour`.
  await row(page, 'Tour/a.txt').getByText('a.txt').hover()
  await page.mouse.up()
  await row(page, 'Tour/b.bin').waitFor()
  expect(ls()).toEqual(['Tour'])
  await row(page, 'Tour/').click()
  await row(page, 'Tour/a.txt').waitFor()
  await page.keyboard.press('Delete')
  await expect.poll(() => ls()).toEqual([])
  await expect.poll(() => row(page, 'Tour/').count()).toBe(0)
  await page.getByText('Moved “Tour” to the Trash').waitFor()
  await page.keyboard.press('Control+z')
  await expect.poll(() => selected(page)).toEqual(['Tour/'])
  expect(ls('Tour')).toEqual(['a.txt', 'b.bin'])
  // The page removed the folder itself, so it must not also report it as having disappeared.
  expect((await toasts(page)).join()).not.toContain('no longer there')

  // Opening a folder far down in a column opens it in the next one, and the earlier columns stay.
  for (let index = 10; index < 70; index++) write(at(`Trip ${index}`), { 'a.txt': 'a', 'b.txt': 'b' })
  await row(page, 'Trip 10/').waitFor()
  await page.keyboard.press('End')
  await row(page, 'Trip 69/a.txt').waitFor()
  expect(await selected(page)).toEqual(['Trip 69/'])
  // Each pair is a key and the row that it leads to, continuing from the row before. Right goes
  // into the next column; Left and Alt+Up lead back to the folder.
  for (const [key, path] of [
    ['ArrowRight', 'Trip 69/a.txt'],
    ['ArrowDown', 'Trip 69/b.txt'],
    ['ArrowLeft', 'Trip 69/'],
    ['ArrowRight', 'Trip 69/a.txt'],
    ['Alt+ArrowUp', 'Trip 69/'],
  ] as const) {
    await page.keyboard.press(key)
    await expect.poll(() => selected(page)).toEqual([path])
  }
  // One step back leads past all the rows visited with the keys, to the folder that was open
  // before End was pressed.
  await page.evaluate(() => window.filesPage.back())
  await expect.poll(() => selected(page)).toEqual(['Tour/'])
})

test('in columns, pressing Delete once more than there are files takes no folder, and the column stays', async () => {
  const { at, ls, page } = await openPage(
    { Photos: { '.mark': '', Old: { 'x.txt': 'x' }, 'a.txt': 'a', 'b.txt': 'b' }, Tour: { Day: {} }, 'z.txt': 'z' },
    '/files?root=~&view=columns',
  )
  // Waits until the row is gone, so that the next Delete meets the new selection and not the old
  // one.
  const remove = async (name: string) => {
    await page.keyboard.press('Delete')
    await expect.poll(() => row(page, name).count()).toBe(0)
  }
  await row(page, 'Photos/').click()
  await row(page, 'Photos/b.txt').click()
  await remove('Photos/b.txt')
  await expect.poll(() => selected(page)).toEqual(['Photos/a.txt'])
  await remove('Photos/a.txt')
  // `Old/` is still in the column but isn't selected in place of the last file. Otherwise one
  // Delete too many would take a whole folder.
  await expect.poll(() => selected(page)).toEqual([])
  await page.keyboard.press('Delete')
  // A hidden file is left beside this folder.
  await row(page, 'Photos/Old/').click()
  await remove('Photos/Old/')
  await page.keyboard.press('Delete')
  // The hidden `.mark` means `Photos` isn't really empty, though it looks so. Nothing is selected,
  // and the extra Delete takes neither `Photos` nor anything beside it.
  expect([await selected(page), await row(page, 'Tour/').count()]).toEqual([[], 1])
  await row(page, 'Tour/').click()
  await row(page, 'Tour/Day/').click()
  await remove('Tour/Day/')
  // Unlike `Photos`, `Tour` has nothing left in it, not even a hidden file, and here the selection
  // moves to the folder itself.
  await expect.poll(() => selected(page)).toEqual(['Tour/'])
  expect([ls(), existsSync(at('Photos', '.mark')), (await toasts(page)).join()]).toEqual([
    ['Photos', 'Tour', 'z.txt'],
    true,
    expect.not.stringContaining('no longer there'),
  ])
})

test('many files only open if the person says so', async () => {
  const names = Array.from({ length: 20 }, (_, index) => `${index + 10}.txt`)
  const { page } = await openPage(Object.fromEntries(names.map((name) => [name, name])), '/files?root=~&view=table')
  // Empties the log while counting it, so a count covers only what was opened since the last one.
  const opened = () => page.evaluate(() => window.filesPage.told.splice(0).length)
  const openAll = async (key: string) => {
    await page.keyboard.press(key)
    await page.keyboard.press('Enter')
  }
  await row(page, '12.txt').click()
  await openAll('Control+a')
  await page.getByRole('alertdialog', { name: 'Open 20 items?' }).waitFor()
  // By reflex.
  await page.keyboard.press('Enter')
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0)
  expect(await opened()).toBe(0)
  // The focus returns to the row that had it before the question, not to the first of the selected
  // rows.
  await expect.poll(() => page.evaluate(() => (document.activeElement as HTMLElement).dataset.fileSystemItem)).toBe('12.txt')
  await openAll('Control+a')
  await page.getByRole('button', { name: 'Open' }).click()
  await expect.poll(opened).toBe(20)
  await row(page, '10.txt').click()
  await openAll('Shift+ArrowDown')
  // Shift and the arrow select `10.txt` and `11.txt`. Two files open without a question.
  await expect.poll(opened).toBe(2)
})
