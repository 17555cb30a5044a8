/*
 * Checks the calculations behind the table, column and icon views: date and cell texts, which
 * columns fit, the trail of folders, the grid of tiles, the table's rows and a folder's
 * information. The functions are called directly with plain data, and nothing is rendered. Tests
 * that need a folder tree build an index from a flat list of items first. Only the date tests
 * replace the clock, and they restore it after each case.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { ListingEntry } from '../contracts.ts'
import { groupingFor } from '../../../../common/files/listing/sorting.ts'
import { buildFileSystemIndex } from '../../../../common/files/listing/listing-index.ts'
import { columnsTrailOf } from './columns/columns-trail.ts'
import { informationOf } from './columns/information.tsx'
import { iconColumnsOf, iconGridOf, ICON_ROW_STRIDE, ICON_TILE_HEIGHT, tilesTouching } from './icons/icon-lines.ts'
import { formatListDate, formatShortListDate, listCellText } from './table/cell-texts.ts'
import { fittingColumns } from './table/list-columns.ts'
import { tableRowsOf } from './table/table-rows.ts'

/**
 * The whole path serves as the name and the parent is the root, so this suits only paths with a
 * single segment.
 */
const entriesOf = (...paths: string[]): ListingEntry[] =>
  paths.map((path) => ({ kind: path.endsWith('/') ? 'folder' : 'file', name: path, parentPath: '', path }))
/**
 * Takes local time with a month that counts from zero: `at(2026, 1, 28, 23, 59)` is 28 February.
 * The faked clock is local too, so the expected days don't depend on the time zone.
 */
const at = (...date: [number, number, number, number, number]) => new Date(...date).toISOString()

describe('dates', () => {
  // Now is 1 March, which puts yesterday in another month. Comparing day numbers alone would fail
  // here.
  beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 2, 1, 9, 30) }))
  afterEach(() => void vi.useRealTimers())

  test.each([
    [at(2026, 2, 1, 8, 5), 'Today at 8:05 AM', '8:05 AM'],
    [at(2026, 1, 28, 23, 59), 'Yesterday at 11:59 PM', 'Yesterday'],
    [at(2026, 0, 4, 12, 0), 'Jan 4, 2026, 12:00 PM', 'Jan 4'],
    [at(2025, 11, 18, 16, 2), 'Dec 18, 2025, 4:02 PM', '12/18/25'],
    [undefined, '--', '--'],
    ['soon', '--', '--'],
  ])('%s is shown as its day', (value, wide, short) => {
    // The formatter may put a narrow no-break space before AM and PM, which looks like a space but
    // isn't equal to one.
    const plain = (text: string) => text.replaceAll('\u202F', ' ')
    expect([formatListDate(value), formatShortListDate(value)].map(plain)).toEqual([wide, short])
  })

  test('under a heading with the day, only the time is shown', () => {
    // Without the option, this date would be shown as "Yesterday".
    expect(formatShortListDate(at(2026, 1, 28, 7, 0), { isDayNamed: true })).toMatch(/^7:00/)
  })
})

test('folders have no size, and neither do programs that are folders', () => {
  const [folder, file] = entriesOf('a/', 'b.txt')
  expect(listCellText({ ...folder, size: 4096 }, 'size')).toBe('--')
  expect(listCellText(file, 'size')).toBe('--')
  // A size of 0 is known and must not be treated like the missing size above.
  expect(listCellText({ ...file, size: 0 }, 'size')).toBe('0 bytes')
})

test('if space is short, the kind is hidden first, then the size, then the date, after columns widened by hand have shrunk', () => {
  const keys = (room: number, widths = {}) => fittingColumns(['updatedAt', 'kind', 'size'], { room, widths }).map(({ key }) => key)
  expect([700, 600, 450, 300].map((room) => keys(room))).toEqual([['updatedAt', 'kind', 'size'], ['updatedAt', 'size'], ['updatedAt'], []])
  const squeezed = fittingColumns(['updatedAt', 'kind', 'size'], { room: 700, widths: { updatedAt: 400 } })
  expect(squeezed.map(({ key }) => key)).toEqual(['updatedAt', 'kind', 'size'])
  // The sum starts with the 248 that these columns must leave free, so their widths have to come
  // to 452 although one alone was set to 400.
  expect(squeezed.reduce((sum, { width }) => sum + width, 248)).toBeCloseTo(700)
})

test('the columns lead from the first folder to the selection', () => {
  const trail = (selectedPath: string | null, columnsFrom = 'a/', folder = 'a/b/', isSeveral = false) => {
    const { active, isStanding, paths } = columnsTrailOf({ columnsFrom, folder, isSeveral, selectedPath })
    // The root's path is empty, so a trail that starts there begins with a space.
    return [paths.join(' '), active, isStanding]
  }
  expect(trail('a/b/')).toEqual(['a/ a/b/', 'a/', true])
  expect(trail('a/b/c/d.txt')).toEqual(['a/ a/b/ a/b/c/', 'a/b/c/', true])
  expect(trail(null)).toEqual(['a/ a/b/', 'a/b/', false])
  // A selection outside the first folder is ignored, as if nothing were selected.
  expect(trail('x/y.txt')).toEqual(['a/ a/b/', 'a/b/', false])
  // The selected folder is itself the first column, so no column holds its row and nothing counts
  // as standing.
  expect(trail('a/', 'a/', 'a/')).toEqual(['a/', 'a/', false])
  // With several rows selected, a folder gets no column of its own: a/c/ ends the trail at a/.
  expect(trail('a/c/', '', '', true)).toEqual([' a/', 'a/', true])
})

test('tiles fill rows, each group starts a new one, and a box selects what it touches', () => {
  // There is at least one column, even at width 0 before anything has been measured.
  expect([0, 100, 132, 239, 240, 348].map(iconColumnsOf)).toEqual([1, 1, 1, 2, 2, 3])
  const entries = entriesOf('a.pdf', 'b.pdf', 'c.pdf', 'd.mp3')
  const grid = iconGridOf(entries, 2)
  const box = (left: number, top: number, right: number, bottom: number) => tilesTouching(grid, { bottom, left, right, top }, 206)
  expect(box(0, 0, 500, 10)).toEqual([0, 1])
  // The box begins right of the first column and ends exactly where the second row starts, which
  // already counts as touching it.
  expect(box(150, 0, 500, ICON_ROW_STRIDE)).toEqual([1, 3])
  // This box lies wholly in the gap between two rows.
  expect(box(0, ICON_TILE_HEIGHT + 1, 500, ICON_ROW_STRIDE - 1)).toEqual([])
  const grouped = iconGridOf(entries, 2, groupingFor('kind'))
  // `from` is included and `to` is not. Three PDFs in two columns leave a row with one tile, and
  // the next group doesn't fill it up.
  expect(grouped.lines.map((line) => (line.type === 'tiles' ? [line.from, line.to] : line.group))).toEqual([
    'PDF documents',
    [0, 2],
    [2, 3],
    'Music',
    [3, 4],
  ])
})

test('a table shows the content of expanded folders, why one cannot be read, and that one is loading', () => {
  const index = buildFileSystemIndex([
    { kind: 'folder', path: 'a/' },
    { kind: 'file', path: 'a/inner.txt' },
    { kind: 'folder', path: 'empty/' },
    { kind: 'folder', path: 'locked/' },
    { kind: 'folder', path: 'slow/' },
  ])
  const rows = tableRowsOf({
    childrenOf: (path) => index.children.get(path) ?? [],
    entries: index.children.get('')!,
    index,
    isUnfolded: () => true,
    renderUnreadable: (path) => path === 'locked/' && 'No',
    slowLoads: new Set(['a/', 'slow/']),
  })
  // Known content wins over loading: a/ is slow too, but shows its file and no loading row. An
  // unfolded folder that is merely empty adds nothing below itself.
  expect(rows.map((row) => `${row.depth} ${row.type === 'entry' ? row.entry.path : row.type}`)).toEqual([
    '0 a/',
    '1 a/inner.txt',
    '0 empty/',
    '0 locked/',
    '1 note',
    '0 slow/',
    '1 loading',
  ])
})

test('a preview counts the known content of a folder', () => {
  // a/ isn't listed, so the index has to derive it from the path of its file.
  const index = buildFileSystemIndex([
    { kind: 'file', path: 'a/b.txt' },
    { kind: 'folder', path: 'c/' },
  ])
  expect(informationOf(index.folders.get('a/')!, index)).toEqual([['Items', '1']])
  // Without known content there is no count at all, not a count of 0.
  expect(informationOf(index.folders.get('c/')!, index)).toEqual([])
})
