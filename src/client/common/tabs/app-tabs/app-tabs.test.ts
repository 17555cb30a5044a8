/*
 * Tests the actions on a window's strip of tabs: opening, navigating, going to a place and
 * reopening what was closed. `createStrip` gives a test its own store, so strips share no state,
 * and the tests mostly compare the resulting addresses in order. The last test covers
 * `filesStartHref`, which chooses where Files opens.
 */
import { createStore } from 'jotai'
import { expect, test } from 'vitest'
import type { AppTab, ClosedTab } from '../../../../shared/kept-tabs.ts'
import { filesStartHref } from '../../screen-names/places.ts'
import { appTabsAtom } from './app-tabs-atom.ts'
import { createAppTabs } from './app-tabs.ts'
import { lastChatAtom } from './last-chat.ts'
import { showTabHere } from './walk-tab.ts'

const CHAT = '/chats/2026-10-14-plans-x1'
const OTHER = '/chats/2026-10-15-trip-x2'

/**
 * Tabs get their index as id, and the first one is selected. The two window callbacks open
 * nothing: they record their arguments in `asked`, and `hasClosedWindow` decides whether a closed
 * window counts as reopened.
 */
function createStrip(hrefs: string[], { recentlyClosed = [] as ClosedTab[], hasClosedWindow = false } = {}) {
  const store = createStore()
  const tabs = hrefs.map((pathname, index): AppTab => ({ id: String(index), pathname }))
  store.set(appTabsAtom, { tabs, selectedId: '0', recentlyClosed })
  const asked: unknown[] = []
  const actions = createAppTabs(store, {
    openWindow: (addresses) => void asked.push(addresses),
    reopenClosedWindow: async (after) => {
      asked.push(after)
      return hasClosedWindow
    },
  })
  const model = () => store.get(appTabsAtom)
  // Marks the selected tab with ` *`, so one comparison covers addresses, order and selection.
  const strip = () => model().tabs.map(({ id, pathname }) => `${pathname}${id === model().selectedId ? ' *' : ''}`)
  return { actions, asked, model, store, strip }
}

type Actions = ReturnType<typeof createStrip>['actions']
// The rows give the strip before, the action and the strip after. An existing tab of the same
// screen keeps its own query: `/activity` selects `/activity?show=pages` and leaves the blank tab
// alone. An address that no tab can show changes nothing, including one with two leading slashes,
// which a browser would read as a host.
test.each<[string, string[], (actions: Actions) => void, string[]]>([
  ['a new tab gives way', ['/new-tab'], ({ open }) => open(CHAT, { newTab: 'reuseBlank' }), [`${CHAT} *`]],
  ['a chat goes where a chat is', [OTHER], ({ open }) => open(CHAT, { newTab: 'reuseBlank' }), [`${CHAT} *`]],
  ['another kind of screen gets a tab', ['/files'], ({ open }) => open('/activity', { newTab: 'reuseBlank' }), ['/files', '/activity *']],
  [
    'or the one that it has, as it was left',
    ['/new-tab', '/activity?show=pages'],
    ({ open }) => open('/activity', { newTab: 'reuseBlank' }),
    ['/new-tab', '/activity?show=pages *'],
  ],
  [
    'a new chat leaves a file open',
    ['/files?file=/a.md'],
    ({ showOrNavigate }) => showOrNavigate('/chats'),
    ['/files?file=/a.md', '/chats *'],
  ],
  ['and a page', ['/sites/one'], ({ showOrNavigate }) => showOrNavigate(CHAT), ['/sites/one', `${CHAT} *`]],
  ['but takes the tab of a folder', ['/files?root=/x'], ({ showOrNavigate }) => showOrNavigate('/chats'), ['/chats *']],
  ['no tab can show a setting', ['/files'], ({ open }) => open('/settings/general'), ['/files *']],
  ['nor a page', ['/files'], ({ navigate }) => navigate('//evil.test/x'), ['/files *']],
  [
    'Chat leads to the tab of the chat shown last',
    ['/files', OTHER, CHAT],
    ({ goToPlace }) => goToPlace('chat'),
    ['/files', OTHER, `${CHAT} *`],
  ],
  ['pressed again, to its start', [CHAT], ({ goToPlace }) => goToPlace('chat', { root: true }), ['/chats *']],
  ['a place in a tab behind', [CHAT], ({ goToPlace }) => goToPlace('apps', { behind: true, newTab: true }), [`${CHAT} *`, '/apps']],
])('%s', (_, hrefs, act, result) => {
  const { actions, strip } = createStrip(hrefs)
  act(actions)
  expect(strip()).toEqual(result)
})

// The atom is set in the order in which screens were selected. `/files` leaves the remembered chat
// in place, so Chat selects the existing tab of `CHAT` and doesn't navigate the current one. In
// the second strip `/chats` comes after `CHAT`, and Chat then opens the inbox.
test('Chat leads to the last selected chat, wherever its tab is, and never to a deleted one', () => {
  const { actions, store, strip } = createStrip(['/files', CHAT, OTHER])
  for (const href of [OTHER, CHAT, '/files']) store.set(lastChatAtom, href)
  actions.goToPlace('chat')
  expect(strip()).toEqual(['/files', `${CHAT} *`, OTHER])
  const deleted = createStrip(['/files'])
  for (const href of [CHAT, '/chats', '/files']) deleted.store.set(lastChatAtom, href)
  deleted.actions.goToPlace('chat')
  expect(deleted.strip()).toEqual(['/chats *'])
})

// The second tab is already in Files at `/elsewhere`, which must not affect the first: the memory
// belongs to a tab. With `root`, the expected address is `filesStartHref()` without arguments, the
// home folder, and not the `/start` passed in. A new tab does use `/start`.
test('Files leads back to where this tab was in it, and pressed again or in a new tab to its start', () => {
  const { actions, strip } = createStrip([CHAT, '/files?root=/elsewhere'])
  const goToFiles = (more = {}) => {
    actions.goToPlace('files', { filesStart: '/files?root=/start', ...more })
    return strip()[0]
  }
  expect(goToFiles()).toBe('/files?root=/start *')
  actions.navigate('/files?root=/choir')
  actions.navigate(CHAT)
  expect(goToFiles()).toBe('/files?root=/choir *')
  expect(goToFiles({ root: true })).toBe(`${filesStartHref()} *`)
  goToFiles({ newTab: true })
  expect(strip().at(-1)).toBe('/files?root=/start *')
})

// `/sites/other` in the second tab must not count as this tab's last page, so the first visit
// opens `/browser`.
test('Browser leads back to this tab’s last page, and pressed again or in a new tab to its start', () => {
  const { actions, strip } = createStrip(['/files', '/sites/other'])
  const goToBrowser = (more = {}) => {
    actions.goToPlace('browser', more)
    return strip()[0]
  }
  expect(goToBrowser()).toBe('/browser *')
  actions.navigate('/sites/one')
  actions.navigate(CHAT)
  expect(goToBrowser()).toBe('/sites/one *')
  expect(goToBrowser({ root: true })).toBe('/browser *')
  goToBrowser({ newTab: true })
  expect(strip().at(-1)).toBe('/browser *')
})

// A tab has no `history` until it goes to a second address. Replacing `/apps` overwrites its
// entry, so the index stays at 1 and going back would lead to `/files`.
test('going to a tab’s current address adds no step, and an entry can replace the current one', () => {
  const { actions, model } = createStrip(['/files'])
  actions.navigate('/files')
  expect(model().tabs[0].history).toBeUndefined()
  actions.navigate('/apps')
  actions.navigate('/activity', { replace: true })
  expect(model().tabs[0].history).toEqual({ entries: ['/files', '/activity'], index: 1 })
})

// The site was closed last, at 9, but is passed over, so the callback gets 5, the time of
// `/activity`. If a window reopens, the strip stays as it is.
test('what was closed last is restored first: a window before a tab, and no site whose pages are gone', async () => {
  const recentlyClosed = [
    { id: 's', pathname: '/sites/gone', closedAt: 9, index: 0 },
    { id: 't', pathname: '/activity', closedAt: 5, index: 0 },
  ]
  const window = createStrip(['/files'], { recentlyClosed, hasClosedWindow: true })
  await window.actions.reopenLastClosed()
  expect([window.asked, window.strip()]).toEqual([[5], ['/files *']])
  const tab = createStrip(['/files'], { recentlyClosed })
  // Both calls start before either is awaited, and still `/activity` must come back once, at its
  // old index 0. The site stays in the list of closed tabs.
  const both = [tab.actions.reopenLastClosed(), tab.actions.reopenLastClosed()]
  await Promise.all(both)
  expect(tab.strip()).toEqual(['/activity *', '/files'])
  expect(tab.model().recentlyClosed.map(({ id }) => id)).toEqual(['s'])
})

// `select=a` doesn't count when tabs are compared. With `select: false` the tab found takes the
// new address but stays behind; the later call without `select=a` selects it and keeps the address
// it had. `/apps` has no tab, so the result is false and none is added.
test('the main process finds a tab by what it shows, wherever it is in the strip', () => {
  const { store, strip } = createStrip(['/activity', '/files?root=/x'])
  expect(showTabHere('/files?root=/x&select=a', { select: false, store })).toBe(true)
  expect(strip()).toEqual(['/activity *', '/files?root=/x&select=a'])
  expect([showTabHere('/apps', { store }), showTabHere('/files?root=/x', { store })]).toEqual([false, true])
  expect(strip()).toEqual(['/activity', '/files?root=/x&select=a *'])
})

// Places without the sidebar's changes aren't enough, so the first two calls give `~`, encoded as
// `%7E`. In the third, `/work` has rank 0 and `/home/me`, missing from `order`, has rank 1, so
// `/work` comes first.
test('Files starts at the first pinned folder once the places are known', () => {
  const places = ['/home/me', '/work'].map((path) => ({ kind: path === '/work' ? 'folder' : 'home', path }))
  const sidebar = { pinned: [], unpinned: [], order: ['/work'] }
  expect([filesStartHref(), filesStartHref(places), filesStartHref(places, sidebar, '/home/me')]).toEqual([
    '/files?root=%7E',
    '/files?root=%7E',
    '/files?root=%2Fwork',
  ])
})
