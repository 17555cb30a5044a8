/*
 * Checks which rows the menu and a new tab offer, in what order and with what details, by calling
 * `menuRows` and `recentGroups` directly. Nothing is rendered: icons, dots and trailing marks are
 * only tested for being there. Most tests search one shared set of sources and replace single
 * parts of it. The expected lists therefore depend on each other's data, and a chat, page or file
 * added there can change several of them.
 */
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { Folder, Globe } from 'lucide-react'
import { workedMs } from '@tesselwick/shared/growth.fixture.ts'
import { expect, test, vi } from 'vitest'
import { folderHref } from '../../../shared/screen-routes.ts'
import { SETTINGS_INDEX } from '../../common/settings/settings-index.ts'
import { settingsNamed } from '../settings/search/other-words.ts'
import { isItem } from './menu-row.ts'
import { menuRows, recentGroups, type MenuActions, type MenuSources } from './rows.tsx'
import { settingsTabsFor } from '../settings/use-settings-tabs.ts'

/**
 * The title is also the id. `placeOfFile` compares the folder names of a path with chat ids, so a
 * file under `chats/Travel plans/` belongs to the chat of that title.
 */
const chat = (title: string, more: Partial<ChatListRow> = {}) => ({ id: title, title, status: 'idle', ...more }) as ChatListRow
/**
 * These do nothing. A test that runs a row puts its own mock in place of the action it watches.
 */
const actions = {
  clearBrowsingData() {},
  goToPlace() {},
  openFile() {},
  openPage() {},
  openTypedPage() {},
  openChat() {},
  openScreen() {},
  openSettings() {},
  runCommand() {},
}
const sources: MenuSources = {
  chats: [
    chat('Travel plans', { working: true, unread: true }),
    chat('Old travel plans', { archived: true, starred: true }),
    chat('Sort the files', { project: 'home', unread: true }),
  ],
  places: [
    { id: 'files', label: 'Files', icon: Folder },
    { id: 'browser', label: 'Browser', icon: Globe },
  ],
  pages: [{ url: 'https://www.rail.example/plans/', title: 'Train times' }, { url: 'https://plans.example/' }],
  apps: [{ slug: 'plans', name: 'Floor plans' }],
  screens: [{ href: '/activity', title: 'Activity', icon: null }],
  settingsTabs: settingsTabsFor(false).map((name) => ({ name })),
  files: [
    { path: '/srv/choir/Floor.pdf', name: 'Floor.pdf' },
    { path: '/srv/.tesselwick/chats/Travel plans/attachments/Ticket.pdf', name: 'Ticket.pdf' },
    { path: '/srv/.tesselwick/drafts/2027-01-12/Map.pdf', name: 'Map.pdf' },
  ],
  commands: [{ id: 'Help/Keyboard Shortcuts', label: 'Keyboard Shortcuts' }],
  // Searches the real settings index, so the ids and titles of settings expected below must exist
  // there.
  findSettings: (words) => settingsNamed(SETTINGS_INDEX, words),
}
const found = (words: string) => menuRows(words, sources, actions).filter(isItem)

// `Ticket.pdf` lies in the folder of `Travel plans` but isn't expected here, because files are
// matched by their names and not by their paths.
test('each kind of result is found by what it shows, and pages also by their address', () => {
  expect(found('plans').map(({ detail, id, label }) => [id, label, detail])).toEqual([
    ['chat:Travel plans', 'Travel plans', undefined],
    ['chat:Old travel plans', 'Old travel plans', 'Archived'],
    ['page:https://plans.example/', 'plans.example', undefined],
    ['page:https://www.rail.example/plans/', 'Train times', 'rail.example/plans'],
    ['app:plans', 'Floor plans', undefined],
  ])
  // For a working chat, only the title shows its state.
  expect(found('plans').map(({ dot, trailing }) => [Boolean(dot), Boolean(trailing)])).toContainEqual([false, true])
  expect(found('sort')[0].dot).toBeTruthy()
  // This chat is unread as well, but `chatRow` leaves out the dot when the mark is `working`.
  expect(found('travel')[0].dot).toBeUndefined()
  // The first has a project to show. The other has no project, star or date, so it gets no
  // trailing element at all.
  expect([found('sort')[0].trailing, found('travel')[0].trailing].map(Boolean)).toEqual([true, false])
})

test('a place whose name is being typed comes before chats that only contain the word', () => {
  // `Files` begins with the typed word, which moves the whole "Go to" group above the chats.
  // Single settings still come after both.
  expect(found('files').map(({ id }) => id)).toEqual(['place:files', 'chat:Sort the files', 'settings:Permissions:place:appFiles'])
  expect(found('providers').map(({ detail, id }) => [id, detail])).toEqual([['settings:Providers', 'Settings']])
  expect(settingsTabsFor(false)).not.toContain('Developer')
  expect(found('browsing').map(({ label }) => label)).toEqual(['Clear browsing data'])
  // Screens are listed before the tabs of Settings. Whatever else matches after these two is left
  // out of the comparison.
  expect(
    found('activity')
      .map(({ id }) => id)
      .slice(0, 2),
  ).toEqual(['screen:/activity', 'settings:Activity'])
})

test.each([
  ['choir.example/tour', ['site:https://choir.example/tour']],
  ['localhost:8123', ['site:http://localhost:8123/']],
  ['https://plans.example', ['site:https://plans.example/']],
  ['plans.example', ['page:https://plans.example/']],
  ['rail.example', ['site:https://rail.example/', 'page:https://www.rail.example/plans/']],
  ['rail.example/plans', ['page:https://www.rail.example/plans/', 'site:https://rail.example/plans']],
  ['rail.exa', ['page:https://www.rail.example/plans/', 'site:https://rail.exa/']],
  ['3.5', []],
  ['file:///home/notes', []],
])('a typed web address opens, even if it was never visited: %s', (words, ids) => {
  expect(found(words).map(({ id }) => id)).toEqual(ids)
})

// The three files take the three ways to describe a place: by the folders, by the chat whose id is
// among the folder names, and as a draft. `Theme` doesn't contain "dark", so it has to come from
// `findSettings`.
test.each([
  ['floor.', 'Floor.pdf', 'srv › choir'],
  ['ticket', 'Ticket.pdf', 'Chat › Travel plans'],
  ['map.', 'Map.pdf', 'Not sent yet'],
  ['dark', 'Theme', 'Settings › General'],
  ['shortcuts', 'Keyboard Shortcuts', undefined],
])('%j finds a file, a single setting or a command', (words, label, detail) => {
  expect(found(words).map((row) => [row.label, row.detail])).toContainEqual([label, detail])
})

test('chats are also found by what was said in them, and those with the same title are told apart by their dates', () => {
  // Months count from 0, so these are days in March. Both chats get the same title, which is what
  // makes `datesOfAlike` return a date.
  const dated = (id: string, day: number) =>
    chat('Invoice', { id: id as ChatId, lastUserMessageAt: new Date(2025, 2, day, 9, 5).getTime() })
  const chats = [dated('one', 4), dated('two', 5), chat('Garden', { id: 'three' as ChatId, lastAsk: 'What does it cost?' })]
  // The lines are in the opposite order to the chats. The rows must follow the chats, newest
  // first.
  const lines = new Map([
    ['two' as ChatId, 'It costs 40'],
    ['one' as ChatId, 'The costs are known'],
  ])
  const openChat = vi.fn<MenuActions['openChat']>()
  const rows = menuRows('cost', { places: [], chats, lines }, { ...actions, openChat })
  expect(rows.map((row) => [row.label, isItem(row) ? row.detail : 'heading'])).toEqual([
    ['Mentioned in', 'heading'],
    ['Invoice', 'The costs are known'],
    ['Invoice', 'It costs 40'],
    ['Garden', undefined],
  ])
  expect(rows.filter(isItem).map(({ trailing }) => Boolean(trailing))).toEqual([true, true, false])
  for (const row of rows.filter(isItem)) row.run()
  // `Garden` is found without an entry in `lines`, so its chat opens without a place to go to.
  expect(openChat.mock.calls).toEqual([
    ['one', { line: 'The costs are known', words: 'cost' }],
    ['two', { line: 'It costs 40', words: 'cost' }],
    ['three', undefined],
  ])
})

// The first group holds five files: `Floor.pdf`, which was opened before and is listed once
// although it is also in `found`, and numbers 0 to 3. Numbers 4 to 8 come later.
test('files that were never opened are found with their folder, after those that were, and crowd nothing out', () => {
  const files = Array.from({ length: 9 }, (_, number) => ({ path: `/srv/old/${number}/Floor.txt`, name: 'Floor.txt' }))
  const labels = (words: string, more: Partial<MenuSources> = {}) =>
    menuRows(words, { ...sources, found: [{ path: '/srv/choir/Floor.pdf', name: 'Floor.pdf' }, ...files], ...more }, actions).map((row) =>
      isItem(row) ? `${row.label} ${row.detail ?? ''}`.trim() : `# ${row.label}`,
    )
  const place = (number: number) => `Floor.txt srv › old › ${number}`
  const [first, rest] = [[0, 1, 2, 3].map(place), [4, 5, 6, 7, 8].map(place)]
  expect(labels('floor')).toEqual(['# Files', 'Floor.pdf srv › choir', ...first, '# Apps', 'Floor plans', '# More files', ...rest])
  // Without the app, the last row so far is the last file shown, so the rest continues that group
  // without a second heading.
  expect(labels('floor', { apps: [] })).toEqual(['# Files', 'Floor.pdf srv › choir', ...first, ...rest])
  // These were found for the letters before.
  expect(labels('floor.pdf')).toEqual(['# Files', 'Floor.pdf srv › choir'])
  // A file's name is no web address, whether or not the file was found yet.
  expect(labels('letter.docx')).toEqual([])
})

test('a folder that is found opens in Files', () => {
  const openScreen = vi.fn<(href: string) => void>()
  const folder = { path: '/srv/Flyers', name: 'Flyers', isFolder: true } as const
  const [row] = menuRows('flyers', { ...sources, found: [folder] }, { ...actions, openScreen }).filter(isItem)
  row.run()
  expect(openScreen).toHaveBeenCalledWith(folderHref('/srv/Flyers'))
})

// `Floor.pdf` is already among the recent files, so its page is dropped. This must happen before
// the pages are cut to four, or `plans.example` would be missing from the list.
test('next to the inbox, a new tab lists files and pages instead of the same chats, and a page file once', () => {
  const home = { url: 'file:///srv/choir/Spring%20tour.html', title: 'Invitation' }
  const untitled = { url: 'file:///srv/.tesselwick/chats/Travel%20plans/attachments/Route.html' }
  const opened = { url: 'file:///srv/choir/Floor.pdf', title: 'The floor' }
  const told = (hasChatsBeside: boolean) =>
    recentGroups({ ...sources, pages: [opened, home, untitled, ...sources.pages!] }, actions, hasChatsBeside).map(({ items, label }) => [
      label,
      ...items.map((item) => `${item.label} | ${item.detail ?? ''}`),
    ])
  expect(told(true)).toEqual([
    ['Recent files', 'Floor.pdf | srv › choir', 'Ticket.pdf | Chat › Travel plans', 'Map.pdf | Not sent yet'],
    [
      'Recent pages',
      'Invitation | srv › choir',
      'Route.html | Chat › Travel plans',
      'Train times | rail.example/plans',
      'plans.example | ',
    ],
  ])
  expect(told(false)).toEqual([['Recent chats', 'Travel plans | ', 'Sort the files | ']])
})

test('before anything is typed, recent chats are listed', () => {
  // A space counts as no words. The archived chat is left out.
  expect(found(' ').map(({ label }) => label)).toEqual(['Travel plans', 'Sort the files'])
})

test('one of 10,000 chats is found in less than half a frame, whatever part of its name was typed', () => {
  const titles = ['Letter to the landlord', 'Choir tour budget', 'Soup for eleven people', 'Train to Gothenburg']
  // The titles take turns, so number 9877 gets the second one, as 9877 % 4 is 1.
  const many = { ...sources, chats: Array.from({ length: 10_000 }, (_, number) => chat(`${titles[number % 4]}, number ${number}`)) }
  // Every beginning of the text, from `c` to the whole of it, as if it were typed letter by
  // letter.
  const typed = Array.from('choir number 9877', (_, end) => 'choir number 9877'.slice(0, end + 1))
  const once = (words: string) => {
    const began = workedMs()
    menuRows(words, many, actions)
    return workedMs() - began
  }
  // The fastest of several runs, because other programs on the computer don't matter here.
  const slowest = Math.max(...typed.map((words) => Math.min(...Array.from({ length: 9 }, () => once(words)))))
  expect(menuRows('choir number 9877', many, actions).filter(isItem)[0].label).toBe('Choir tour budget, number 9877')
  // Half a frame at 60 frames a second is about 8.3 ms. The slowest of the beginnings has to stay
  // below it.
  expect(slowest).toBeLessThan(1000 / 60 / 2)
})
