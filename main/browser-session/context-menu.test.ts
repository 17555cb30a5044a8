/*
 * Checks the page's context menu through `open`, which fills a partial menu up from an empty one
 * and builds the rows with mock functions behind them. The rows come back as one line of text, in
 * which "-" is a separator and "#" marks a disabled row. Tests compare that line, or `pick` a row
 * by its label and look at what the mocks received.
 */
import type { Guest, GuestMenu } from '@tesselwick/desktop/types/guests.ts'
import { expect, test, vi } from 'vitest'
import { contextMenuTemplate, type PageMenuRow, type PageMenuSpelling } from './context-menu.ts'

/**
 * A click on bare page: each test overrides only what its case needs.
 */
const NOTHING: GuestMenu = { x: 0, y: 0, selection: '', isEditable: false, canCopy: false, canCut: false, canPaste: false, document: '' }

type Opening = { address?: string; isDeveloperMode?: boolean; spelling?: PageMenuSpelling }
function open(menu: Partial<GuestMenu>, { address = 'https://site.test/', isDeveloperMode = false, spelling }: Opening = {}) {
  const acted = () => vi.fn<(what: string) => void>()
  const acts = { copyImage: acted(), copyText: acted(), edit: acted(), saveAs: acted() }
  const places = { openInNewTab: acted(), openInNewWindow: acted(), step: acted() }
  const load = vi.fn<(address: string) => Promise<void>>(async () => {})
  const openDeveloperTools = vi.fn<Guest['openDeveloperTools']>()
  // History leads back but not forward, so each menu shows one enabled and one disabled step.
  // There is no `command` here, so picking Reload would throw.
  const guest = { load, openDeveloperTools, state: () => ({ address, canGoBack: true, canGoForward: false }) } as unknown as Guest
  const rows = contextMenuTemplate(guest, { ...NOTHING, ...menu }, { acts, isDeveloperMode, places, spelling })
  const labelOf = (row: PageMenuRow) => ('type' in row ? '-' : `${row.isDisabled ? '#' : ''}${row.label}`)
  // A label that no row has is passed over in silence, so a test must check the mock afterwards.
  const pick = (label: string) => rows.forEach((row) => 'label' in row && row.label === label && row.click())
  return { acts, labels: rows.map(labelOf).join(', '), load, openDeveloperTools, pick, places }
}

const PAGE = 'Back, #Forward, Reload'
const image = { kind: 'image', address: 'https://site.test/cat.png', isLoaded: true } as const
const link = { address: 'https://other.test/', text: '' }
// The film's `blob:` address can't be opened from this page, so its row for a new tab is missing
// although `openInNewTab` is given. Copy Image is for pictures only.
test.each<[string, Partial<GuestMenu>, string]>([
  ['the page itself', {}, `${PAGE}, -, #Copy`],
  ['a field', { isEditable: true, canPaste: true }, `${PAGE}, -, #Cut, #Copy, Paste, -, Select All`],
  [
    'a picture in a link',
    { link, media: image },
    `${PAGE}, -, Open Link, Open Link in New Tab, Open Link in New Window, Copy Link, ` +
      '-, Open Image in New Tab, Save Image As…, Copy Image, Copy Image Address, -, #Copy',
  ],
  [
    'a film of its own',
    { media: { ...image, kind: 'video', address: 'blob:x' } },
    `${PAGE}, -, Save Video As…, Copy Video Address, -, #Copy`,
  ],
])('the menu for %s', (_, menu, labels) => expect(open(menu).labels).toBe(labels))

test('the app’s own link to a file is copied as it is written, but only opens the file from other files', () => {
  const written = { address: 'tesselwick://file/srv/a.html', text: '' }
  // The tab shows a file here, which is what makes the link openable.
  const { acts, load, pick } = open({ link: written }, { address: 'file:///srv/b.html', isDeveloperMode: true })
  pick('Copy Link')
  pick('Open Link')
  // The copy keeps the address as written, while loading gets the `file:` address made from it.
  expect([acts.copyText.mock.lastCall, load.mock.lastCall]).toEqual([[written.address], ['file:///srv/a.html']])
  // From an https page the three rows that open the link are gone, and Copy Link stays.
  expect(open({ link: written }, { isDeveloperMode: true }).labels).toBe(`${PAGE}, -, Copy Link, -, #Copy, -, Inspect Element`)
})

test('a misspelled word comes first, with its corrections if there are any', () => {
  const [correct, addWord] = [vi.fn<(by: string) => void>(), vi.fn<() => void>()]
  const { labels, pick } = open({}, { spelling: { corrections: ['New York', 'new'], correct, addWord } })
  expect(labels).toBe(`New York, new, -, Add to Dictionary, -, ${PAGE}, -, #Copy`)
  pick('New York')
  pick('Add to Dictionary')
  expect([correct.mock.calls, addWord.mock.calls.length]).toEqual([[['New York']], 1])
  // Without corrections, a disabled row takes their place, and the word can still be added.
  expect(open({}, { spelling: { corrections: [], correct, addWord } }).labels).toMatch(/^#No Guesses Found, -, Add to Dictionary, -, Back/)
})

test('developers can inspect the element that they clicked', () => {
  // The coordinates differ, so mixing them up would fail the test.
  const { openDeveloperTools, pick } = open({ x: 30, y: 40 }, { isDeveloperMode: true })
  pick('Inspect Element')
  expect(openDeveloperTools).toHaveBeenCalledExactlyOnceWith({ x: 30, y: 40 })
})
