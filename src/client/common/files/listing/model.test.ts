/*
 * Checks the logic behind the listing with plain values, without rendering anything. Tables cover
 * functions that map one input to one result, such as keys, arrow moves, dates and sizes.
 * Selection, type-ahead, renaming and previews are state machines, so their tests pass each
 * returned state into the next call. The index tests build a real index from a few items, and the
 * last test runs sorting, grouping, search and hidden files through `createListed` on such an
 * index.
 */
import { describe, expect, test } from 'vitest'
import type { OperatingSystem } from '../../../../shared/os-conventions.ts'
import { gridNeighbor } from './grid-neighbor.ts'
import { listingCommandOf, listingKeys, type ListingPress } from './listing-commands.ts'
import { createListed } from './listed.ts'
import { buildFileSystemIndex, type FileSystemItem } from './listing-index.ts'
import { admitPreview, NO_PREVIEWS } from './preview-pool.ts'
import { renamedThings } from './renamed-things.ts'
import { RENAME_IDLE, renameStep, type RenameEvent } from './rename.ts'
import {
  extendSelected,
  marqueeSelection,
  NOTHING_SELECTED,
  outermost,
  rowAfterRemoving,
  selectedPathsOf,
  selectionAfter,
  selectOnly,
  toggleSelected,
} from './selection.ts'
import { compareEntriesBySort, dateGroupOf, formatByteSize, sizeGroupOf, sortChosen } from './sorting.ts'
import { NO_TYPE_AHEAD, typeAhead } from './type-ahead.ts'
import { virtualRangeAt } from './virtual-window.ts'

/** A key press as the keyboard sends it: Shift makes capitals, and Option types other characters on a Mac. */
function press(keys: string, os: OperatingSystem): ListingPress {
  const names = keys.split('+')
  const name = names.pop()!
  // `Command` stands for the system's main modifier and becomes Meta on a Mac and Control
  // elsewhere. `Control` and `Meta` name the physical keys.
  const [altKey, shiftKey, command] = ['Alt', 'Shift', 'Command'].map((held) => names.includes(held))
  const isLetter = /^[a-z]$/i.test(name)
  // Any letter with Option gives `ç`, so a Mac chord such as Command+Alt+V can't be recognised by
  // `key` and must be found through `code` or `keyCode`.
  const typed = altKey && os === 'mac' && isLetter ? 'ç' : shiftKey && isLetter ? name.toUpperCase() : name
  const code = isLetter ? `Key${name.toUpperCase()}` : name === ' ' ? 'Space' : name === '.' ? 'Period' : name
  // Shift and the period key report `>`, which is what Command+Shift+. has to cope with on a Mac.
  return {
    altKey,
    code,
    keyCode: isLetter ? name.toUpperCase().charCodeAt(0) : 0,
    key: name === '.' && shiftKey ? '>' : typed,
    shiftKey,
    ctrlKey: names.includes('Control') || (command && os !== 'mac'),
    metaKey: names.includes('Meta') || (command && os === 'mac'),
  }
}

// The last column is the command's type, and undefined stands for a null command, a key left to
// others. `End` on a Mac is one, since the browser scrolls by itself, and `?` is another, because
// it opens the shortcut guide.
test.each<[OperatingSystem, string, string | undefined]>([
  ['mac', 'Enter', 'return'],
  ['mac', 'Command+o', 'open'],
  ['mac', 'Command+ArrowDown', 'open'],
  ['mac', 'Command+ArrowUp', 'parent'],
  ['mac', 'Command+Backspace', 'trash'],
  ['mac', 'Backspace', undefined],
  ['mac', 'Command+Alt+c', 'copy-path'],
  ['mac', 'Command+Alt+v', 'move-here'],
  ['mac', 'Command+Shift+.', 'toggle-hidden'],
  ['mac', 'Control+ArrowDown', undefined],
  ['windows', 'Enter', 'open'],
  ['windows', 'F2', 'rename'],
  ['windows', 'Shift+F2', undefined],
  ['windows', 'Command+d', 'trash'],
  ['windows', 'Command+Shift+c', 'copy-path'],
  ['linux', 'Command+d', undefined],
  ['linux', 'Delete', 'trash'],
  ['linux', 'Command+x', 'cut'],
  ['linux', 'Command+h', 'toggle-hidden'],
  ['linux', 'Command+Shift+n', 'new-folder'],
  ['linux', 'Command+Shift+o', undefined],
  ['linux', 'Alt+ArrowUp', 'parent'],
  ['linux', 'Meta+ArrowDown', undefined],
  ['linux', 'Shift+ArrowDown', 'move'],
  ['linux', 'Shift+End', 'leap'],
  ['mac', 'End', undefined],
  ['linux', ' ', 'space'],
  ['linux', 'Shift+a', 'type-ahead'],
  ['linux', 'é', 'type-ahead'],
  ['linux', '?', undefined],
  ['linux', 'Tab', undefined],
  ['linux', 'F5', undefined],
])('on %s, %s means %s', (os, keys, type) => {
  // Compares the type alone; the direction, the leap's target and `extend` aren't covered by this
  // table.
  expect(listingCommandOf(press(keys, os), os)?.type).toBe(type)
})

test('menus show the shortcuts of each system', () => {
  const { copyPath, cut, open, rename, trash } = listingKeys('mac')
  expect([copyPath, cut, open, rename, trash]).toEqual(['⌥⌘C', undefined, '⌘O', '↩', '⌘⌫'])
  expect([listingKeys('windows').trash, listingKeys('linux').copyPath, listingKeys('linux').cut]).toEqual(['Delete', undefined, 'Ctrl+X'])
})

describe('an arrow key on ten tiles in rows of four', () => {
  const entries = Array.from({ length: 10 }, (_, index) => ({ path: String(index) }))
  // Tile 7 sits at left 300 and top 120. The last row holds only 8 and 9, which makes the moves
  // near it the interesting ones.
  const placeOf = (path: string) => ({ left: (Number(path) % 4) * 100, top: Math.floor(Number(path) / 4) * 120 })
  // With `byPlace`, tiles are reached by where they lie: right of 9 there is no tile in its row,
  // so 6 in the next column is taken, and 3 has nothing to its right. Without it the order of
  // entries counts: 3 leads on to 4, and down from 7 would be 11, so the last tile, 9, is taken.
  // Null means that nothing is current yet.
  test.each<[boolean, string | null, 'up' | 'down' | 'left' | 'right', string | undefined]>([
    [true, null, 'up', '9'],
    [true, null, 'left', '7'],
    [true, null, 'down', '0'],
    [false, null, 'up', '0'],
    [true, '3', 'right', undefined],
    [false, '3', 'right', '4'],
    [true, '9', 'right', '6'],
    [true, '4', 'left', undefined],
    [false, '0', 'left', undefined],
    [false, '5', 'down', '9'],
    [false, '7', 'down', '9'],
    [true, '7', 'down', undefined],
    [false, '2', 'up', undefined],
  ])('by place %s, from %s %s: %s', (byPlace, current, direction, reached) => {
    expect(gridNeighbor({ byPlace, current, direction, entries, placeOf })?.path).toBe(reached)
  })
})

test('typing finds the intended name, even after a mistake', () => {
  const entries = ['cherry', 'Apple', 'banana'].map((name) => ({ name }))
  // Carries the typed text and its time from one key to the next.
  let state = NO_TYPE_AHEAD
  const type = (char: string, now: number) => {
    const found = typeAhead({ char, entries, now, state })
    state = found.state
    return found.match?.name
  }
  // No name starts with `bz` or `z`, yet both still find a name, cherry, the last in the alphabet.
  // The final `a` comes only 100 after `b` and continues it to `ba`; on its own it would find
  // Apple.
  expect([type('b', 0), type('z', 300), type('z', 9000), type('b', 20_000), type('a', 20_100)]).toEqual([
    'banana',
    'cherry',
    'cherry',
    'banana',
    'banana',
  ])
})

test('a second Shift-click replaces the range of the first and keeps the rest of the selection', () => {
  const order = ['a', 'b', 'c', 'd', 'e', 'f']
  // Leaves `a` as the anchor, because it was picked last, with `f` as a selected path outside the
  // coming range.
  const picked = toggleSelected(selectOnly('f'), 'a')
  const first = extendSelected(picked, 'd', order)
  expect(selectedPathsOf(first)).toEqual(['f', 'a', 'b', 'c', 'd'])
  // The range still starts at `a`, so a–b replaces a–d: `c` and `d` drop out and `f` stays.
  const second = extendSelected(first, 'b', order)
  expect([selectedPathsOf(second), second.lead]).toEqual([['f', 'a', 'b'], 'b'])
  // A range that runs backwards is listed from its anchor outwards.
  expect(selectedPathsOf(extendSelected(selectOnly('d'), 'b', order))).toEqual(['d', 'c', 'b'])
  // An anchor that is no longer listed can't start a range, so the target is selected alone.
  expect(extendSelected(selectOnly('gone'), 'b', order)).toEqual(selectOnly('b'))
  // Deselecting the last path must also clear the rest of the state, or it wouldn't equal
  // `NOTHING_SELECTED`.
  expect(toggleSelected(selectOnly('a'), 'a')).toEqual(NOTHING_SELECTED)
})

// The base is `a` and `b`. Without a mode the touched rows replace it, except that a box touching
// nothing leaves it alone. `toggle` over `b` and `c` takes `b` out and puts `c` in.
test.each([
  [null, [], ['a', 'b']],
  [null, ['c'], ['c']],
  ['extend', ['b', 'c'], ['a', 'b', 'c']],
  ['toggle', ['b', 'c'], ['a', 'c']],
] as const)('a box dragged with %s over %o selects %o', (mode, touched, selected) => {
  const base = toggleSelected(selectOnly('a'), 'b')
  expect(selectedPathsOf(marqueeSelection(base, touched, mode))).toEqual(selected)
})

// A removed file hands over to a file in the same folder, skipping folders: `b` goes to `d` past
// `c/`, and `a/y` back to `a/x` instead of on to `b`. A removed folder takes its contents along,
// so after `a/` the next row is `b`.
test.each([
  ['a file by the next file', ['b'], 'd'],
  ['the last file by the one before', ['d'], 'b'],
  ['a file in an unfolded folder by one in there', ['a/y'], 'a/x'],
  ['all files of a folder by nothing', ['b', 'd'], null],
  ['a folder by the next row', ['a/'], 'b'],
  ['the last folder by the row before', ['e/'], 'd'],
  ['a file and a folder by a file', ['b', 'c/'], 'd'],
  ['what isn’t listed by nothing', ['elsewhere'], null],
])('the selection follows %s', (_, removed, next) => {
  expect(rowAfterRemoving(['a/', 'a/x', 'a/y', 'b', 'c/', 'd', 'e/'], removed)).toBe(next)
})

/** `3.jpg=c` is the thing "c" with that name. "x" is new. */
test.each([
  ['numbered through', '1.jpg=a 3.jpg=c 4.jpg=d 5.jpg=e', '1.jpg=a 2.jpg=c 3.jpg=d 4.jpg=e', ['2.jpg', '3.jpg', '4.jpg']],
  ['swapped', '3.jpg=c 4.jpg=d', '3.jpg=d 4.jpg=c', ['4.jpg', '3.jpg', '5.jpg']],
  ['deleted, and its name given to the next', '3.jpg=c 4.jpg=d 5.jpg=e', '3.jpg=d 4.jpg=e', ['3.jpg', '4.jpg']],
  ['deleted earlier, and its name given to the next', '4.jpg=d 5.jpg=e', '3.jpg=d 4.jpg=e', ['3.jpg', '4.jpg']],
  ['saved as a new file', '3.jpg=c 4.jpg=d', '3.jpg=x 4.jpg=d', ['3.jpg', '4.jpg', '5.jpg']],
  ['saved through another file', '3.jpg=c 4.jpg=d new.jpg=x', '3.jpg=x 4.jpg=d', ['3.jpg', '4.jpg', '5.jpg']],
  ['saved, with the old version beside it', '3.jpg=c 4.jpg=d', '3.jpg=x 3.old.jpg=c 4.jpg=d', ['3.jpg', '4.jpg', '5.jpg']],
  ['linked twice, and one link deleted', '3.jpg=c 4.jpg=c', '4.jpg=c', ['3.jpg', '4.jpg', '5.jpg']],
])('a selection of pictures stays with them when they are %s', (_, before, after, selected) => {
  const index = (things: string) =>
    buildFileSystemIndex<FileSystemItem>(
      things.split(' ').map((thing) => {
        const [path, key] = thing.split('=')
        // Only "x" is created at 2000, after the 1000 given to `renamedThings` below; everything
        // else dates from 0. That separates a new file from one that was there before.
        return { kind: 'file', path, key, createdAt: new Date(key === 'x' ? 2000 : 0).toISOString() }
      }),
    )
  const renamed = renamedThings(index(before), index(after), 1000)
  // `5.jpg` is added last and so is the lead, which has to follow its thing as well. In some rows
  // a selected path is missing from the listing before the change.
  const selection = ['4.jpg', '5.jpg'].reduce(toggleSelected, selectOnly('3.jpg'))
  // Every path is mapped from the old selection at once. In the swapped row 3 becomes 4 and 4
  // becomes 3; applied one after the other, the two would collapse into one.
  const next = selectionAfter(selection, (path) => (renamed.has(path) ? renamed.get(path)! : path))
  expect([selectedPathsOf(next), next.lead]).toEqual([selected, selected.at(-1)])
})

test('the preview shown longest ago is removed', () => {
  // The pool holds two. Showing `a` again makes `b` the oldest, so `c` pushes out `b`. The clock
  // counts all four admissions, the repeated one included.
  const shown = ['a', 'b', 'a', 'c'].reduce((pool, path) => admitPreview(pool, path, 2), NO_PREVIEWS)
  expect([shown.paths, shown.clock]).toEqual([['a', 'c'], 4])
})

test('renaming saves a trimmed new name, keeps a failed one as typed, and ends with its row', () => {
  const nameOf = (path: string) => (path === 'a' ? 'a.txt' : null)
  // Each step replaces the one before, so the effects that come back are those of the last event
  // only.
  const run = (...events: RenameEvent[]) =>
    events.reduce((step, event) => renameStep(step.state, event), { state: RENAME_IDLE, effects: [] } as ReturnType<typeof renameStep>)
  const start = { type: 'start', path: 'a', name: 'a.txt' } as const
  const accept = { type: 'accept', text: ' b.txt ' } as const
  expect(run(start, accept).effects).toEqual([{ type: 'save', path: 'a', name: 'b.txt' }])
  // Cancelling during a save doesn't discard the draft. The failure brings back the text as typed,
  // spaces included, and `attempt` rises to 1.
  expect(run(start, accept, { type: 'cancel' }, { type: 'save-failed' }).state).toMatchObject({
    phase: 'editing',
    draft: ' b.txt ',
    attempt: 1,
  })
  // A name of nothing but spaces ends the renaming without a save.
  expect(run(start, { type: 'accept', text: '  ' })).toEqual({ state: RENAME_IDLE, effects: [{ type: 'ended' }] })
  // Confirming the unchanged text never renames a file, however odd its name is.
  for (const [name, text] of [
    [' a.txt ', ' a.txt '],
    ['a\nb', 'ab'],
  ])
    expect(run({ ...start, name }, { type: 'accept', text }).effects).toEqual([{ type: 'ended' }])
  // The row is gone from the listing, so there is nothing left to rename.
  expect(run(start, { type: 'listed', nameOf: () => null }).effects).toEqual([{ type: 'ended' }])
  // A null name means that the row isn't listed yet. Editing begins once `listed` can supply the
  // name, and an interruption before that ends quietly, without an `ended` effect.
  const waiting = { type: 'start', path: 'a', name: null } as const
  expect(run(waiting, { type: 'listed', nameOf }).state).toMatchObject({ phase: 'editing', draft: 'a.txt' })
  expect(run(waiting, { type: 'interrupt' })).toEqual({ state: RENAME_IDLE, effects: [] })
  const saving = run(start, accept).state
  // The same object comes back, so a second start can't disturb a save that is under way.
  expect(renameStep(saving, start).state).toBe(saving)
})

test('folders are created for a file’s path, and are as old as the newest file in them', () => {
  const dated = { kind: 'file', path: 'a/b/c.txt', updatedAt: '2026-01-02T00:00:00Z' } as const
  const { children, files, folders } = buildFileSystemIndex<FileSystemItem>([dated, { kind: 'folder', path: '/z/' }])
  // Missing folders are made from the innermost outwards, hence `b` before `a`. Dates are also
  // filled in deepest first: `b` takes the file's date, and then `a` takes it from `b`. `/z/` is
  // normalised to `z/` and, being empty, stays undated.
  expect(Array.from(folders.values(), ({ name, path, updatedAt }) => [name, path, updatedAt])).toEqual([
    ['b', 'a/b/', dated.updatedAt],
    ['a', 'a/', dated.updatedAt],
    ['z', 'z/', undefined],
  ])
  expect(files.get('a/b/c.txt')).toMatchObject({ name: 'c.txt', parentPath: 'a/b/' })
  expect(children.get('')?.map(({ name }) => name)).toEqual(['a', 'z'])
})

test('a file is found by its path, whatever it is called, and listed once', () => {
  const items: FileSystemItem[] = ['b', 'a10', 'a9', 'a9', 'F/c'].map((path) => ({ kind: 'file', path }))
  // This name differs from the last part of its path, so the search by name misses it and the
  // lookup falls back to the map of all files.
  items.push({ kind: 'file', path: '%2Fhome%2Fplan.txt', name: 'plan.txt' }, { kind: 'folder', path: 'F' })
  const { children, files } = buildFileSystemIndex(items)
  // The last item is a folder, and `files` must not return it.
  expect(items.map(({ path }) => files.get(path)?.path)).toEqual([...items.slice(0, -1).map(({ path }) => path), undefined])
  // Neighbours in the sorted list don't count as hits: `a1` is close to `a9`, and `a9` exists at
  // the root but not in `F`.
  expect([files.get('a1'), files.get('F/a9'), files.get('F/')]).toEqual([undefined, undefined, undefined])
  // `a9` was given twice but is kept once per path, and it precedes `a10` because numbers in names
  // are compared by value.
  expect(children.get('')?.map(({ name }) => name)).toEqual(['F', 'a9', 'a10', 'b', 'plan.txt'])
})

test('the newest and the largest come first when sorting by them, and last after a second click', () => {
  // Starts from another key, so the first choice shows the key's own default direction and the
  // second one reverses it.
  const directions = (['updatedAt', 'size', 'name'] as const).map((key) => {
    const first = sortChosen(key, { key: 'kind', direction: 'desc' })
    return [first.direction, sortChosen(key, first).direction]
  })
  expect(directions).toEqual([
    ['desc', 'asc'],
    ['desc', 'asc'],
    ['asc', 'desc'],
  ])
})

test('folders are sorted below empty files, and equal sizes by name in either direction', () => {
  const items: FileSystemItem[] = [
    { kind: 'file', path: 'b', size: 0 },
    { kind: 'folder', path: 'f' },
    { kind: 'file', path: 'a10', size: 0 },
    { kind: 'file', path: 'a9', size: 5 },
  ]
  const entries = buildFileSystemIndex(items).children.get('')!
  const sorted = (direction: 'asc' | 'desc') =>
    entries.toSorted((one, other) => compareEntriesBySort(one, other, { key: 'size', direction })).map(({ name }) => name)
  // A folder has no size and ranks below 0 bytes. `a10` and `b` are both empty and stay in that
  // order when the direction turns, so the descending list isn't simply the ascending one
  // reversed.
  expect([sorted('asc'), sorted('desc')]).toEqual([
    ['f', 'a10', 'b', 'a9'],
    ['a9', 'a10', 'b', 'f'],
  ])
})

// The seven days are counted from before yesterday, so day 8 still belongs to them and day 9
// doesn't. Older dates are grouped by month within the year and by year before that; a date in the
// future counts as none.
test.each([
  [0, 'Today'],
  [1, 'Yesterday'],
  [8, 'Previous 7 Days'],
  [9, 'Previous 30 Days'],
  [39, 'August'],
  [400, '2025'],
  [-1, 'No Date'],
])('a date %i days ago is in "%s"', (days, label) => {
  const now = new Date(2026, 9, 3, 12)
  const date = new Date(now)
  // Counts calendar days in local time. Starting at noon keeps a clock change from moving the
  // result into another day.
  date.setDate(now.getDate() - days)
  expect(dateGroupOf(date.toISOString(), now).label).toBe(label)
})

// Units step by 1024 on Windows and by 1000 elsewhere. The unit is chosen before rounding, so
// 999,999 is written as 1000 KB and not as 1 MB. On Windows 1,040,000 would be 1015.6 KB, four
// digits, and therefore becomes 0.99 MB. TB is the largest unit, however long the number gets.
test.each<[number, string, string]>([
  [999, '999 bytes', '999 bytes'],
  [1000, '1 KB', '1000 bytes'],
  [1500, '1.5 KB', '1.46 KB'],
  [12_345, '12.3 KB', '12.1 KB'],
  [999_999, '1000 KB', '977 KB'],
  [1_040_000, '1.04 MB', '0.99 MB'],
  [5e15, '5000 TB', '4547 TB'],
])('%i bytes are written %s, and on Windows %s', (size, elsewhere, windows) => {
  expect([formatByteSize(size, 'linux'), formatByteSize(size, 'windows')]).toEqual([elsewhere, windows])
})

test.each([
  [99, 'Under 100 bytes'],
  [150, 'From 100 bytes to 1 KB'],
  [5000, 'From 1 KB to 10 KB'],
])('%i bytes are in the group "%s"', (size, label) => {
  expect(sizeGroupOf({ kind: 'file', size }).label).toBe(label)
})

test('scrolling a little does not change which rows are drawn', () => {
  const at = (before: { start: number; end: number }, offset: number) =>
    virtualRangeAt({ before, itemStride: 25, length: 500, offset, overscan: 8 })
  const first = at({ start: 0, end: 16 }, 0)
  // 500 pixels show 20 rows of 25, and 8 more are drawn beyond them. The range 0–16 was too short
  // for that.
  expect(first).toEqual({ start: 0, end: 28 })
  // Rows 1 to 21 still lie within 0–28, so the very same object is returned and nothing has to
  // render again.
  expect(at(first, 25)).toBe(first)
  // The visible rows 8 to 28 now reach the old end, so a new range is made with 8 rows on either
  // side.
  expect(at(first, 200)).toEqual({ start: 0, end: 36 })
})

test('a listing shows the selected part of a folder in the selected order, and a row being renamed keeps its place', () => {
  const dated = (name: string, day: number, more = {}): FileSystemItem & { hidden?: boolean } => ({
    kind: 'file',
    path: name,
    updatedAt: `2026-03-0${day}T12:00:00Z`,
    ...more,
  })
  // Folder `e/` has no date of its own and takes that of `e/apfel.pdf`, which puts it level with
  // `Äpfel.txt`.
  const items = [
    dated('Äpfel.txt', 1),
    dated('b.png', 3),
    dated('.c', 2, { hidden: true }),
    dated('d.txt', 2),
    { kind: 'folder' as const, path: 'e/' },
    dated('e/apfel.pdf', 1),
  ]
  type Wanted = Parameters<typeof createListed<FileSystemItem & { hidden?: boolean }>>[1]
  const index = buildFileSystemIndex(items)
  const names = (wanted: Partial<Wanted>, within = index) =>
    createListed(within, {
      sort: { key: 'updatedAt', direction: 'desc' },
      group: null,
      showsHidden: false,
      search: { text: '', kinds: [] },
      looksInside: false,
      keeps: null,
      edited: undefined,
      ...wanted,
    })
      .childrenOf('')
      .map(({ name }) => name)
  expect(names({})).toEqual(['b.png', 'd.txt', 'e', 'Äpfel.txt'])
  expect(names({ showsHidden: true, sort: { key: 'name', direction: 'asc' } })).toContain('.c')
  // Groups come first and the chosen sort applies within each: `d.txt` is newer than `Äpfel.txt`.
  expect(names({ group: 'kind' })).toEqual(['e', 'd.txt', 'Äpfel.txt', 'b.png'])
  // Surrounding spaces, case and accents don't matter to a search.
  expect(names({ search: { text: ' APFEL', kinds: [] } })).toEqual(['Äpfel.txt'])
  // `e` doesn't match by its own name and is kept for the `apfel.pdf` inside it.
  expect(names({ search: { text: 'apfel', kinds: [] }, looksInside: true })).toEqual(['e', 'Äpfel.txt'])
  expect(names({ search: { text: '', kinds: ['Images'] } })).toEqual(['b.png'])
  const edited = index.files.get('d.txt')
  const touched = buildFileSystemIndex(items.map((item) => (item.path === 'd.txt' ? dated('d.txt', 9) : item)))
  // In `touched` the file `d.txt` is the newest and would jump to the top. Passing its earlier
  // entry as `edited` holds it in second place.
  expect([names({ edited }, touched), names({}, touched)]).toEqual([
    ['b.png', 'd.txt', 'e', 'Äpfel.txt'],
    ['d.txt', 'b.png', 'e', 'Äpfel.txt'],
  ])
  const inside = Array.from(index.children.values()).flat()
  // `e/` is in the list itself, so what lies in it is already covered and is left out.
  expect(outermost(inside).map(({ path }) => path)).not.toContain('e/apfel.pdf')
})
