/*
 * Checks which actions a menu offers for a given selection and what they call. `pageWith` makes a
 * page and services whose callbacks append to `done` instead of doing anything, so a test can run
 * some actions and compare the record in order. Menus are built from the same few entries, one of
 * which counts as hidden by a search.
 */
import { expect, test } from 'vitest'
import type { ListingEntry } from '../listing/contracts.ts'
import type { FilesPage } from '../page/contracts.ts'
import { askTitle, menuActionsFor, openInTabs, overflowActionsFor, type MenuServices } from './menu-actions.ts'

const entry = (path: string) => ({ path, name: path, kind: path.endsWith('/') ? 'folder' : 'file' }) as ListingEntry
const [letter, list, music, hidden] = ['letter.txt', 'list.csv', 'Music/', 'hidden.txt'].map(entry)

function pageWith(selectedItems: readonly ListingEntry[], more: Partial<FilesPage> = {}) {
  const done: unknown[] = []
  // Records the name of the call with its first argument only.
  const tell = (what: string) => (rows: unknown) => void done.push([what, rows])
  const actions = {
    copyFiles: tell('copy'),
    open: tell('open'),
    paste: tell('paste'),
    newFolder: () => done.push('new folder'),
    trash: tell('trash'),
  }
  // Only part of a page, hence the cast. An action that is missing here, such as `duplicate`, does
  // no harm until a test runs it, because the menu only wraps it in a function.
  const page = {
    actions,
    folderOnScreenPath: '/tour',
    // Compares by identity, so tests have to pass the shared `hidden` object itself.
    inSight: (entries: readonly ListingEntry[]) => entries.filter((one) => one !== hidden),
    // Host paths have no slash at the end: Music/ becomes /tour/Music.
    hostPathOf: ({ path }: ListingEntry) => `/tour/${path.replace(/\/$/, '')}`,
    keptReasonOf: () => undefined,
    onQuickLook: tell('look'),
    selectedItem: selectedItems[0],
    selectedItems,
    ...more,
  } as unknown as FilesPage
  const services: MenuServices = {
    askAbout: tell('ask'),
    isPinned: () => false,
    openInNewWindow: (...hrefs) => void done.push(['window', hrefs]),
    openScreen: (href, options) => void done.push([href, options]),
    showInFileManager: tell('show'),
    togglePinned: tell('pin'),
  }
  return { done, page, services }
}

test('a menu on one of several selected rows applies to all of them, on another row only to that, and without a row to the folder', () => {
  const { done, page, services } = pageWith([letter, list])
  const group = menuActionsFor(page, list, services)
  // Renaming, Quick Look, opening outside and pinning exist only for a single row.
  expect([group.group, group.onRename, group.onQuickLook, group.opensOutside, group.pin]).toEqual([
    [letter, list],
    ...Array(4).fill(undefined),
  ])
  group.onTrash?.()
  // Music isn't among the selected rows, so the selection is ignored. As a folder it can be pasted
  // into and pinned, but not converted.
  const alone = menuActionsFor(page, music, services)
  alone.onTrash?.()
  alone.paste?.()
  expect([alone.group, alone.pin?.isPinned, alone.converts]).toEqual([undefined, false, undefined])
  const ofFolder = menuActionsFor(page, undefined, services)
  // Without picked rows, the draft falls back to the folder on screen.
  ofFolder.onNewDraft?.()
  ofFolder.onShowInFileManager?.()
  expect(done).toEqual([
    ['trash', [letter, list]],
    ['trash', [music]],
    ['paste', music],
    ['ask', [{ kind: 'folder', path: '/tour' }]],
    ['show', '/tour'],
  ])
})

test('a menu leaves out selected rows that a search has hidden', () => {
  const menuOf = (...picked: ListingEntry[]) => menuActionsFor(pageWith(picked).page, letter, pageWith([]).services)
  // Three selected rows with one hidden still form a group of two. If only one is left in sight,
  // the menu is that of a single row.
  expect([menuOf(letter, hidden, list).group, menuOf(letter, hidden).group]).toEqual([[letter, list], undefined])
  const toolbarOf = (...picked: ListingEntry[]) => overflowActionsFor(pageWith(picked).page, pageWith([]).services)
  // With its only selected row hidden, the toolbar's menu is just the folder's. Otherwise it takes
  // the first row in sight, not the first selected.
  expect([toolbarOf(hidden).item, toolbarOf(hidden, letter).item]).toEqual([undefined, letter])
})

test('rows open in tabs in order, files next to the folder on screen, and only the first may be selected', () => {
  const { done, page, services } = pageWith([])
  openInTabs(page, [letter, music], { behind: false }, services)
  // The second address is `behind: true` although the call said false, or each new tab would take
  // the place of the one before.
  expect(done).toEqual([
    ['/files?file=%2Ftour%2Fletter.txt&tree=%2Ftour', { behind: false, newTab: true }],
    ['/files?root=%2Ftour%2FMusic', { behind: true, newTab: true }],
  ])
})

test.each([
  [[letter, list], '2 items'],
  [[hidden, letter], 'letter.txt'],
  [[], 'tour'],
])('with %j selected, Ask names "%s"', (selected, named) => {
  // Hidden rows are dropped before counting, so two selected rows can still give one name. With
  // none left, the folder on screen is named.
  expect(askTitle(pageWith(selected).page)).toBe(`Ask about “${named}”`)
})
