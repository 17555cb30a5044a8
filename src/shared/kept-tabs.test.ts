/*
 * Checks the rules for kept state: which file names are accepted, which file a tab group belongs
 * to, how a damaged tab history is read, and which window is chosen for an address. The groups are
 * built with the helpers of tab-groups.ts, so the tests don't depend on how their names are
 * written.
 */
import { expect, test } from 'vitest'
import { isKeptFile, memberKey, WINDOW_TABS_KEY } from './kept-files.ts'
import { stripShowing, TabsModelSchema, type TabsModel } from './kept-tabs.ts'
import {
  fileOfTabGroup,
  isHostedPageKey,
  chatOfGroup,
  draftGroupOf,
  draftOfGroup,
  hostGroupOf,
  isGroupScreenHref,
  newSiteGroup,
  NO_GROUP,
  pageHrefOf,
  siteGroupsOf,
} from './tab-groups.ts'

// "constructor" would pass if names were looked up on a plain object, where it is inherited.
test.each([
  ['layout', true],
  ['window', true],
  ['constructor', false],
  ['../view', false],
  [3, false],
])('%j is a kept file: %s', (name, is) => {
  expect(isKeptFile(name)).toBe(is)
})

test('only pages drawn inside a window stay in its own file', () => {
  const groups = ['2026-10-14-plans-x1', draftGroupOf('d'), newSiteGroup(), hostGroupOf('t'), NO_GROUP]
  expect(groups.map(fileOfTabGroup)).toEqual(['layout', 'layout', 'layout', 'window', 'window'])
  expect(isHostedPageKey(memberKey(WINDOW_TABS_KEY, hostGroupOf('t')))).toBe(true)
  expect(isHostedPageKey(memberKey(WINDOW_TABS_KEY, draftGroupOf('t')))).toBe(false)
  // A chat's group is named by the chat's own id, so it comes back unchanged, while the other
  // kinds of group give undefined.
  expect(groups.map(chatOfGroup)).toEqual(['2026-10-14-plans-x1', undefined, undefined, undefined, undefined])
  expect(draftOfGroup(draftGroupOf('d'))).toBe('d')
})

test('a site group is found again by its address', () => {
  const group = newSiteGroup()
  // The chats address adds nothing to the set, so just the one group is left.
  expect(siteGroupsOf(['/chats', pageHrefOf(group)])).toEqual(new Set([group]))
})

test.each([
  ['/files?file=/a', true],
  ['/new-tab', true],
  ['/tasks?chat=2026-10-14-plans-x1', true],
  ['/release-notes', false],
  ['/apps/mail', true],
  ['/chats', false],
])('a group may contain %s: %s', (href, may) => {
  expect(isGroupScreenHref(href)).toBe(may)
})

test('a damaged history does not affect the tab', () => {
  const tab = { id: 'a', pathname: '/apps' }
  const read = (history: unknown) =>
    TabsModelSchema.parse({ tabs: [{ ...tab, history }], selectedId: 'a', recentlyClosed: [] }).tabs[0].history
  // The index is clamped to the entries: with one entry, 7 becomes 0.
  expect(read({ entries: ['/apps'], index: 7 })).toEqual({ entries: ['/apps'], index: 0 })
  // An empty list fails the schema, and the catch turns that into a missing history instead of
  // rejecting the whole strip.
  expect(read({ entries: [], index: 0 })).toBeUndefined()
})

test('a window whose selected tab shows something is preferred to one with it in the background', () => {
  // Both strips hold the same tabs and differ just in the selection, so nothing else can decide
  // between the windows.
  const strip = (selectedId: string): TabsModel => ({
    tabs: [
      { id: 'a', pathname: '/files?root=~&view=list' },
      { id: 'b', pathname: '/apps' },
    ],
    selectedId,
    recentlyClosed: [],
  })
  const strips = [
    { model: strip('b'), window: 1 },
    { model: strip('a'), window: 2 },
  ]
  // The "~" in the tab matches the written-out home folder, and its list view makes no difference.
  // Window 2 wins although window 1 comes first.
  expect(stripShowing('/files?root=/home/me', strips, '/home/me')).toBe(2)
  expect(stripShowing('/files?root=/home/me', strips.slice(0, 1), '/home/me')).toBe(1)
  expect(stripShowing('/chats', strips, '/home/me')).toBeUndefined()
})
