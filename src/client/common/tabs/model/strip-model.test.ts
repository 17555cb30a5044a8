import { describe, expect, test } from 'vitest'
import type { AppTab, TabsModel } from '../../../../shared/kept-tabs.ts'
import { openLinkAddress } from './open-address.ts'
import { firstPinnedFolder, pinnedPlaces } from '../../screen-names/places.ts'
import * as strip from './strip-model.ts'

const tab = (id: string, rest: Partial<AppTab> = {}): AppTab => ({ id, pathname: `/apps/${id}`, ...rest })
const model = (ids: string, up = ids[0], closed = ''): TabsModel => ({
  tabs: ids.split('').map((id) => tab(id)),
  selectedId: up,
  recentlyClosed: closed.split('').map((id, index) => ({ ...tab(id), closedAt: 1, index })),
})
const shape = ({ tabs, selectedId, recentlyClosed }: TabsModel) =>
  [tabs.map(({ id }) => (id === selectedId ? id.toUpperCase() : id)).join(''), recentlyClosed.map(({ id }) => id).join('')].join('|')
const NEW = { id: 'n', pathname: '/new-tab' }

test.each([
  ['the tab up gives way to the next', () => strip.closeTab(model('abc', 'b'), 'b', NEW), 'aC|b'],
  ['the last one gives way to the one before', () => strip.closeTab(model('abc', 'c'), 'c', NEW), 'aB|c'],
  [
    'who closes the tabs that they have just opened is back where they were',
    () => {
      const first = strip.addTab(model('abc'), { ...NEW, select: true })
      const second = strip.addTab(first, { id: 'm', pathname: '/new-tab', select: true })
      return strip.closeTab(strip.closeTab(second, 'm', NEW), 'n', NEW)
    },
    'Abc|',
  ],
  [
    'but not after having gone to another tab',
    () => {
      const opened = strip.addTab(model('abc'), { ...NEW, select: true })
      return strip.closeTab(strip.selectTab(strip.selectTab(opened, 'b'), 'n'), 'n', NEW)
    },
    'abC|',
  ],
  ['another one leaves the tab up alone', () => strip.closeTab(model('abc', 'b'), 'a', NEW), 'Bc|a'],
  ['the only one leaves a new tab', () => strip.closeTab(model('a'), 'a', NEW), 'N|a'],
  ['a new tab is not worth bringing back', () => strip.closeTab(strip.addTab(model('a'), { ...NEW, select: true }), 'n', NEW), 'A|'],
  ['a tab that went to another window is not closed', () => strip.removeTab(model('ab'), 'a', NEW), 'B|'],
  ['a closed one comes back to its place', () => strip.reopenClosed(model('ab', 'a', 'xyz'), { entry: 1, id: 'r' }), 'aRb|xz'],
  ['a place beyond the strip is its end', () => strip.reopenClosed(model('a', 'a', 'xyz'), { entry: 2, id: 'r' }), 'aR|xy'],
  ['all right of one close together', () => strip.closeWhere(model('abcd', 'd'), 'b', (index, kept) => index > kept), 'aB|cd'],
  ['the kept one stays whatever the test says', () => strip.closeWhere(model('abc'), 'b', () => true), 'B|ac'],
  ['a copy stands right of its source', () => strip.duplicateTab(model('ab'), 'a', { newId: 'c' }), 'aCb|'],
])('%s', (_, change, result) => {
  expect(shape(change())).toBe(result)
})

test('an operation with nothing to do returns the same object', () => {
  const start = model('ab')
  expect(strip.closeTab(start, 'x', NEW)).toBe(start)
  expect(strip.closeWhere(start, 'a', () => false)).toBe(start)
  expect(strip.reopenClosed(start, { id: 'r' })).toBe(start)
  expect(strip.selectTab(start, 'a')).toBe(start)
})

test('a closed tab can be restored in its place', () => {
  const entries = ['/sites/s', '/files']
  const start = { ...model('a'), recentlyClosed: [{ id: 'x', pathname: '/files', history: { entries, index: 1 }, closedAt: 1, index: 0 }] }
  const back = strip.reopenClosed(start, { at: '/sites/s', id: 'r' })
  expect(back.tabs[0]).toEqual({ id: 'r', pathname: '/sites/s', history: { entries, index: 0 } })
})

test('closing a tab with a full list drops the oldest entry', () => {
  const full = {
    ...model('ab'),
    recentlyClosed: Array.from({ length: strip.MAX_RECENTLY_CLOSED }, (_, at) => ({ ...tab(`c${at}`), closedAt: at, index: 0 })),
  }
  const closed = strip.closeTab(full, 'a', NEW, 99).recentlyClosed
  expect(closed).toHaveLength(strip.MAX_RECENTLY_CLOSED)
  expect(closed[0]).toEqual({ ...tab('a'), closedAt: 99, index: 0 })
})

test('a copy of a site starts over, and any other copy keeps its history', () => {
  const history = { entries: ['/apps', '/apps/a'], index: 1 }
  const start: TabsModel = { ...model('a'), tabs: [tab('a', { history, title: 'A' })] }
  expect(strip.duplicateTab(start, 'a', { newId: 'b' }).tabs[1]).toEqual(tab('b', { pathname: '/apps/a', history, title: 'A' }))
  expect(strip.duplicateTab(start, 'a', { newId: 'b', pathname: '/sites/s' }).tabs[1]).toStrictEqual({
    id: 'b',
    pathname: '/sites/s',
    title: 'A',
  })
})

test('a tab without a router navigates in the model', () => {
  const history = { entries: ['/apps', '/chats', '/files'], index: 1 }
  const walked = strip.walkTab({ ...model('a'), tabs: [tab('a', { pathname: '/chats', history })] }, 'a', '/activity').tabs[0]
  expect(walked).toMatchObject({ pathname: '/activity', history: { entries: ['/apps', '/chats', '/activity'], index: 2 } })
})

test.each([
  [undefined, 'F'],
  [{ tabs: [] }, 'F'],
  [{ ...model('ab'), tabs: [] }, 'F'],
  [{ ...model('ab'), selectedId: 'x' }, 'Ab'],
  [{ ...model('ab'), selectedId: null }, 'Ab'],
  [model('ab', 'b'), 'aB'],
])('the stored strip %j is read with one tab selected', (kept, result) => {
  expect(shape(strip.readTabsModel(kept, strip.freshTabsModel('/chats', 'f')))).toBe(`${result}|`)
})

test('something that is already open is shown where it is, and a tab only navigates to what it does not show', () => {
  const start: TabsModel = { ...model('ab'), tabs: [tab('a'), tab('b', { pathname: '/files?root=/home/me&view=list' })] }
  expect(strip.showTabHere(start, '/files?root=~', '/home/me')).toEqual({ tab: start.tabs[1], walks: false })
  expect(strip.showTabHere(start, '/files?root=~&select=x', '/home/me')?.walks).toBe(true)
  expect(strip.showTabHere(start, '/activity', '/home/me')).toBeUndefined()
})

test('only open tabs of other windows keep their sites', () => {
  const open = tab('a', { history: { entries: ['/sites/one', '/apps'], index: 1 } })
  const closed = { ...tab('b', { pathname: '/sites/two' }), closedAt: 1, index: 0 }
  expect(strip.siteGroupsInStrips([{ tabs: [open], selectedId: 'a', recentlyClosed: [closed] }, 'broken'])).toEqual(new Set(['site:one']))
  expect(strip.isGoneSite('/sites/one', { 'site:one': [] })).toBe(true)
  expect(strip.isGoneSite('/sites/one', { 'site:one': [1] })).toBe(false)
})

describe('the sidebar of Files', () => {
  const defaults = ['/Applications', '/home/me', '/home/me/Documents'].map((path) => ({
    kind: path === '/home/me' ? 'home' : 'folder',
    path,
  }))
  const places = { pinned: ['/x', '/home/me'], unpinned: ['/home/me/Documents'], order: ['/x'] }
  const row = (path: string) => ({ kind: 'folder', path })

  test('lists each place once, in the chosen order', () => {
    expect(pinnedPlaces(defaults, places, row).map(({ path }) => path)).toEqual(['/x', '/Applications', '/home/me'])
  })
  test('starts at the first folder that contains no applications', () => {
    expect(firstPinnedFolder(defaults, { ...places, pinned: [], order: [] })?.path).toBe('/home/me')
    expect(firstPinnedFolder([], { pinned: [], unpinned: [], order: [] })).toBeUndefined()
  })
})

test.each([
  ['/apps/mail#top', '/apps/mail'],
  ['tesselwick://chat/c-1', '/chats/c-1'],
  ['/settings/general', undefined],
  ['//evil.test/apps', undefined],
  ['https://x.test/apps', undefined],
  ['javascript:alert(1)', undefined],
])('a tab opens %s at %s', (address, href) => {
  expect(openLinkAddress(address)).toBe(href)
})

test.each<[string, boolean, string, string, number?]>([
  ['the next file beside its folder', true, '/files?file=a.md&tree=~', '/files?file=b.md&tree=~'],
  ['a row that is selected beside it', false, '/files?file=a.md&tree=~', '/files?file=a.md&tree=~&select=c.md'],
  ['the first letter of a new chat', false, '/chats', '/chats?draft=one'],
  ['its chat, once it is sent', false, '/chats?draft=one', '/chats/2026-10-14-plans-x1'],
  ['a draft chosen from the list', true, '/chats', '/chats?draft=one', 1],
  ['a chat from a new one', true, '/chats', '/chats/2026-10-14-plans-x1', 1],
])('whether the person is elsewhere: %s', (_what, isElsewhere, from, to, index = 0) => {
  const at = (pathname: string, step: number): TabsModel => ({
    ...model('ab'),
    tabs: [tab('a', { pathname, history: { entries: [from, to], index: step } }), tab('b', { pathname: from })],
  })
  expect(strip.isElsewhere(at(from, 0), at(to, index))).toBe(isElsewhere)
  expect(strip.isElsewhere(at(from, 0), strip.selectTab(at(from, 0), 'b'))).toBe(true)
})
