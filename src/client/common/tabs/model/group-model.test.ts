/*
 * Tests the functions that change a window's tabs, and the reading of kept tabs. The state is one
 * flat list of tabs plus the selected id of each group, and the functions take a state and return
 * the next one, so the tests chain calls by passing results on. Most results are compared through
 * `shape`, which turns a group into letters: `aBc` means three tabs with `b` selected. Where a
 * call must change nothing, `toBe` asks for the very same object, which an equal copy would fail.
 */
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { workedMs } from '@tesselwick/shared/growth.fixture.ts'
import { describe, expect, test } from 'vitest'
import { fileHref } from '../../../../shared/screen-routes.ts'
import { hostGroupOf } from '../../../../shared/tab-groups.ts'
import * as model from './group-model.ts'
import type { WindowTabs } from './group-model.ts'
import { joinTabGroups, normalizeWindowTabs, splitTabGroups } from './kept-groups.ts'
import { isFreshTab, type PageTab, type ScreenTab, type WindowTab } from './window-tab.ts'

const CHAT = 'chat-1'
const DRAFT = 'draft:d'
/**
 * The id is also the file's path, so `file('a')` shows `/a`. `rest` comes last and can replace any
 * of this.
 */
const file = (id: string, rest: Partial<ScreenTab> = {}): ScreenTab => ({
  id,
  kind: 'screen',
  href: `/files?file=/${id}`,
  group: CHAT,
  ...rest,
})
const page = (id: string, rest: Partial<PageTab> = {}): PageTab => ({ id, kind: 'page', url: `https://${id}.test/`, group: CHAT, ...rest })
/**
 * Without `up`, no tab is selected and `shape` gives small letters only. `group` says where `up`
 * is selected, and doesn't put the tabs in that group.
 */
const state = (tabs: WindowTab[], up?: string, group = CHAT): WindowTabs => ({
  tabs,
  activeByGroup: up === undefined ? {} : { [group]: up },
})
/** A group's tabs in order, with the selected one in capitals. */
const shape = (at: WindowTabs, group = CHAT) =>
  model
    .tabsIn(at, group)
    .map(({ id }) => (at.activeByGroup[group] === id ? id.toUpperCase() : id))
    .join('')

describe('opening a screen', () => {
  // `a` shows its file as a screen, `b` shows one as a page through a `file:` URL, and `h` is a
  // selected new tab.
  const start = state([file('a'), page('b', { url: 'file:///b' }), file('h', { href: '/new-tab', isOpened: true })], 'h')
  const open = (href: string, isWaiting = false) => model.openOrFocusScreen(start, { group: CHAT, href, id: 'n', isWaiting, select: true })

  // The first address has an encoded slash and an extra `tree`, so it finds `a` only if the files
  // are compared and not the texts.
  test.each([
    ['a file that is open is shown where it is', open('/files?file=%2Fa&tree=/'), 'a', 'Abh'],
    ['also when its tab has become the page that shows it', open('/files?file=/b'), 'b', 'aBh'],
    ['another one gets a tab', open('/files?file=/c'), 'n', 'abhN'],
    ['in a waiting group it takes the new tab', open('/files?file=/c', true), 'h', 'abH'],
  ])('%s', (_, opened, id, result) => {
    // The returned id is that of the tab really used. The offered `n` counts only when a tab is
    // added.
    expect(opened.id).toBe(id)
    expect(shape(opened.state)).toBe(result)
  })
})

test('a router that repeats itself causes no change', () => {
  const start = state([file('a')])
  const moved = model.screenMoved(start, 'a', {
    href: '/files?file=/b',
    history: { entries: ['/files?file=/a', '/files?file=/b'], index: 1 },
  })
  // The history is a new object with equal entries, so comparing by reference would wrongly see a
  // change.
  expect(
    model.screenMoved(moved, 'a', { href: '/files?file=/b', history: { entries: ['/files?file=/a', '/files?file=/b'], index: 1 } }),
  ).toBe(moved)
  // `%2Fb` and `/b` name the same file, so the visit adds no entry.
  expect(model.visitScreen(moved, 'a', '/files?file=%2Fb')).toBe(moved)
  const back = model.stepTrail(moved, 'a', -1)
  expect(back.href).toBe('/files?file=/a')
  // The trail is already at index 0, so the result carries no `href`.
  expect(model.stepTrail(back.state, 'a', -1)).toEqual({ state: back.state })
  // A visit from the middle drops what lay ahead: at index 0 of `a, b`, going to `c` leaves `a, c`
  // at index 1.
  expect(model.visitScreen(back.state, 'a', '/files?file=/c').tabs[0]).toMatchObject({
    history: { entries: ['/files?file=/a', '/files?file=/c'], index: 1 },
  })
})

test('going back from a page without a history leads to the new tab, and forward returns to the page', () => {
  // The tab gets another id when it steps, so `stripKey` has to carry its identity in the strip
  // from one to the other.
  const start = page('p', { stripKey: 'k', isOpened: true })
  const home = model.stepTabVisit(start, -1, 'home')!
  expect(home).toMatchObject({ id: 'home', href: '/new-tab', group: CHAT, stripKey: 'k', isOpened: true })
  expect(isFreshTab(home)).toBe(true)
  expect(model.stepTabVisit(home, -1)).toBeUndefined()
  // The new tab moves into the past, and the page leaves the future, which is then empty.
  expect(model.stepTabVisit(home, 1)).toMatchObject({ id: 'p', url: start.url, stripKey: 'k', past: [{ id: 'home' }], future: [] })
})

// The columns are the title, the state, the id to close, the group to look at and its shape
// afterwards. `N` is the new tab, made with the id `n` that the test passes.
test.each<[string, WindowTabs, string, string, string]>([
  ['the tab up gives way to the one before', state([file('a'), file('b'), file('c')], 'b'), 'b', CHAT, 'Ac'],
  ['or to the first one left', state([file('a'), file('b')], 'a'), 'a', CHAT, 'B'],
  ['another one just goes', state([file('a'), file('b')], 'b'), 'a', CHAT, 'B'],
  ['the last one leaves a chat without', state([file('a')], 'a'), 'a', CHAT, ''],
  ['the last one of a draft leaves a new tab', state([file('a', { group: DRAFT })], 'a', DRAFT), 'a', DRAFT, 'N'],
])('closing: %s', (_, start, id, group, result) => {
  const closed = model.closeTab(start, id, 'n')
  expect(shape(closed, group)).toBe(result)
  // A selected id must belong to a tab that exists, so a chat left without tabs must lose its
  // entry too.
  expect(Object.values(closed.activeByGroup).every((up) => closed.tabs.some((tab) => tab.id === up))).toBe(true)
})

test('a page that asks a question is restored in its place, unless its group was closed with it', () => {
  const start = state([file('a'), page('b'), file('c')], 'a')
  // The tabs from before the closing tell where the page stood, here between `a` and `c`. It also
  // becomes the selected one.
  expect(shape(model.reopenPage(model.closeTab(start, 'b', 'n'), start.tabs, 'b')!)).toBe('aBc')
  // A chat may have no tabs, so closing its last one doesn't count as closing the group.
  const alone = state([page('a')], 'a')
  expect(shape(model.reopenPage(model.closeTab(alone, 'a', 'n'), alone.tabs, 'a')!)).toBe('A')
  // The tab had moved on to a file.
  const past = [
    { id: 'p', kind: 'page' as const },
    { id: 'q', kind: 'page' as const },
  ]
  // `p` and `q` are only in the history of `b`. Each comes back as a tab of its own, without `b`,
  // and `q` goes in before `p`.
  const wentOn = state([file('a'), file('b', { past })], 'b')
  const one = model.reopenPage(model.closeTab(wentOn, 'b', 'n'), wentOn.tabs, 'p')!
  expect([shape(one), shape(model.reopenPage(one, wentOn.tabs, 'q')!)]).toEqual(['aP', 'aQp'])
  const drafts = state([page('a', { group: DRAFT })], 'a', DRAFT)
  expect(model.reopenPage(model.dropGroup(drafts, DRAFT), drafts.tabs, 'a')).toBeUndefined()
})

test('the page of an HTML file closes with its tab, and one that asks a question restores the tab at its file', () => {
  const path = '/home/ann/form.html'
  // The page is in a group that belongs to tab `b`, not in the chat, so `shape` doesn't show it.
  const hosted = page('p', { group: hostGroupOf('b'), url: fileUrlOf(path) })
  const start = state([file('a'), file('b', { href: fileHref(path) }), file('c'), hosted], 'a')
  const closed = model.closeTab(start, 'b', 'n')
  expect(closed.tabs.map(({ id }) => id)).toEqual(['a', 'c'])
  const back = model.reopenPage(closed, start.tabs, 'p')!
  // Two selections change: `b` in the chat, and the page in the group of `b`.
  expect([shape(back), model.selectedTabIn(back, hostGroupOf('b'))?.id]).toEqual(['aBc', 'p'])
  // The tab had moved on to another file.
  const wentOn = model.visitScreen(start, 'b', fileHref('/home/ann/notes.md'))
  // The tab was at `notes.md` when it closed, but the page needs its own file, so the tab returns
  // at `form.html`.
  expect(model.reopenPage(model.closeTab(wentOn, 'b', 'n'), wentOn.tabs, 'p')?.tabs[1]).toMatchObject({ id: 'b', href: fileHref(path) })
  // Nothing was closed here, so there is nothing to restore.
  expect(model.reopenPage(start, start.tabs, 'p')).toBeUndefined()
})

test('a page that was a download goes back, closes, or stays if it is the only one', () => {
  const alone = state([page('a')], 'a')
  expect(model.pageBecameDownload(alone, 'a', 'n')).toBe(alone)
  expect(shape(model.pageBecameDownload(state([file('f'), page('a')], 'a'), 'a', 'n'))).toBe('F')
  const future = [{ id: 'x', kind: 'page' as const }]
  const behind = state([page('a', { past: [{ id: 'b', kind: 'page', url: 'https://b.test/' }], future })], 'a')
  // The page before takes over and leaves the past, while the future stays. The tab had no
  // `stripKey`, so its old id `a` becomes the key.
  expect(model.pageBecameDownload(behind, 'a', 'n').tabs[0]).toMatchObject({ id: 'b', past: [], future, stripKey: 'a' })
})

test('a draft’s tabs move to its chat, whose own stay', () => {
  const start: WindowTabs = {
    tabs: [file('a', { group: DRAFT }), page('t'), file('b', { group: DRAFT })],
    activeByGroup: { [DRAFT]: 'b', [CHAT]: 't' },
  }
  // The draft's tabs go behind `t`, although `a` stood before it in the list. The draft's
  // selection replaces the chat's, and its own entry disappears.
  const adopted = model.adoptGroup(start, { from: DRAFT, to: CHAT })
  expect(shape(adopted)).toBe('taB')
  expect(adopted.activeByGroup).toEqual({ [CHAT]: 'b' })
})

test('an order must contain every tab once', () => {
  const start = state([file('a'), page('x', { group: 'other' }), file('b', { stripKey: 'k' })])
  // Keys are the `stripKey`, or the id of a tab without one. `x` belongs to another group and
  // keeps its place in the middle while the two around it swap.
  expect(model.reorderGroup(start, CHAT, ['k', 'a']).tabs.map(({ id }) => id)).toEqual(['b', 'x', 'a'])
  // In turn: one key missing, one given twice, an id in place of the `stripKey`, and a tab of
  // another group.
  for (const keys of [['a'], ['a', 'a'], ['a', 'b'], ['a', 'k', 'x']]) expect(model.reorderGroup(start, CHAT, keys)).toBe(start)
})

test('a page replaces its file tab', () => {
  const html = '/files?file=/C%23/a.html'
  const history = { entries: ['/files?root=/', html], index: 1 }
  const start = state([file('f', { href: html, history }), page('p', { group: 'host:f', url: 'file:///C%23/a.html' })], 'f')
  // The page leaves the group of `f` and takes over that tab's chat, place, selection and key.
  const over = model.pageTakesOver(start, { page: 'p', tab: 'f', url: 'file:///C%23/a.html' })
  // Back skips the address that only passed the file on.
  expect(over).toEqual(
    state(
      [
        {
          id: 'p',
          kind: 'page',
          url: 'file:///C%23/a.html',
          group: CHAT,
          stripKey: 'f',
          past: [{ id: 'f', kind: 'screen', href: '/files?root=/', history: { entries: ['/files?root=/'], index: 0 } }],
        },
      ],
      'p',
    ),
  )
  // The page has a `file:` URL, yet the file's screen address must still find it, or opening the
  // file again would add a second tab.
  expect(model.tabShowingIn(over, CHAT, html)?.id).toBe('p')
})

test('a page opens in place of a tab, or with a new tab in its history', () => {
  const start = state([file('a'), file('b')], 'a')
  // The replaced tab becomes the page's past, so the new tab `h` isn't needed.
  const replacing = model.openPage(start, { homeId: 'h', page: { id: 'p', url: 'https://p.test' }, replacing: start.tabs[0], select: true })
  expect(shape(replacing)).toBe('Pb')
  expect(replacing.tabs[0].past).toMatchObject([{ id: 'a' }])
  // With nothing to replace, the page goes to the end, and `h` gives it somewhere to go back to.
  // `a` stays selected.
  const added = model.openPage(start, { group: CHAT, homeId: 'h', page: { id: 'p' }, select: false })
  expect(shape(added)).toBe('Abp')
  expect(added.tabs[2].past).toEqual([{ id: 'h', kind: 'screen', href: '/new-tab' }])
  expect(model.patchPage(added, 'p', { title: undefined })).toBe(added)
})

describe('kept groups', () => {
  test('are restored as they were', () => {
    const start: WindowTabs = {
      tabs: [file('a'), page('x', { group: undefined }), file('b', { group: DRAFT })],
      activeByGroup: { [CHAT]: 'a', [DRAFT]: 'b' },
    }
    // A map turns into an empty object in JSON, so it is written as a list of pairs.
    const kept: unknown = JSON.parse(JSON.stringify(Array.from(splitTabGroups(start))))
    const read = normalizeWindowTabs(joinTabGroups(new Map(kept as [string, unknown][])))
    expect(splitTabGroups(read)).toEqual(splitTabGroups(JSON.parse(JSON.stringify(start)) as WindowTabs))
  })

  const ULID = '01JAAAAAAAAAAAAAAAAAAAAAAA'
  // A function, so that each reading starts from fresh objects. This form has one `group` with an
  // `activeId`, and `trail` with `at` in place of `history`.
  const earlier = () => ({
    group: CHAT,
    activeId: 'screen-1',
    tabs: [
      { id: `ses_${ULID}`, kind: 'page', group: CHAT, past: [{ id: 'screen-1', kind: 'screen', href: '/files' }] },
      { id: 'screen-1', kind: 'screen', group: CHAT, href: '/files', trail: ['/files', '/files?file=/a'], at: 9, stripKey: 'screen-1' },
      { id: 'screen-2', kind: 'screen', group: CHAT, href: '/files?file=/b', at: 0 },
    ],
  })

  test('of earlier builds get this build’s ids, the same at every reading', () => {
    const read = normalizeWindowTabs(earlier())
    const id = read.tabs[1].id
    // Ids must follow from the old ones. Random ids would differ between two readings of the same
    // tabs.
    expect(read).toEqual(normalizeWindowTabs(earlier()))
    // A ULID's 26 characters could hold 130 bits but it has only 128, so the first one is at most
    // 7.
    expect(id).toMatch(/^tab_[0-7][0-9A-HJKMNP-TV-Z]{25}$/)
    expect(read.tabs[2].id).not.toBe(id)
    expect(read.activeByGroup).toEqual({ [CHAT]: id })
    // An id that already contains a ULID keeps it and changes only its prefix. The past must use
    // the same new id as the tab it refers to.
    expect(read.tabs[0]).toMatchObject({ id: `tab_${ULID}`, past: [{ id }] })
    // `at` is 9 but there are two entries, so the index is limited to 1. The next tab has no
    // `trail`, so its `href` becomes the only entry.
    expect(read.tabs[1]).toMatchObject({ stripKey: id, history: { entries: ['/files', '/files?file=/a'], index: 1 } })
    expect(read.tabs[2]).toMatchObject({ history: { entries: ['/files?file=/b'], index: 0 } })
  })

  test('whose selected tab can no longer exist show the next one', () => {
    const gone = file('x', { href: '/release-notes' })
    const read = (tabs: unknown[], up: string, group = CHAT) => normalizeWindowTabs({ tabs, activeByGroup: { [group]: up } })
    // The selection goes to `c`, which followed the lost tab, and not back to `b`.
    expect(shape(read([file('a'), file('b'), gone, file('c')], 'x'))).toBe('aBc')
    // Entries that aren't tabs are dropped as well, without spoiling the rest.
    expect(shape(read([gone, file('c'), 'broken', { id: 4 }], 'x'))).toBe('C')
    expect(read([gone], 'x')).toEqual({ tabs: [], activeByGroup: {} })
    // A draft can't be empty, so it gets a new tab. Its id is made during the reading, so the test
    // takes it from the selection.
    const draft = read([{ ...gone, group: DRAFT }], 'x', DRAFT)
    expect(draft.tabs).toMatchObject([{ href: '/new-tab', group: DRAFT, id: draft.activeByGroup[DRAFT] }])
  })

  test('of ten thousand chats are read quickly', () => {
    const tabs = Array.from({ length: 30_000 }, (_, index) => file(`t${index}`, { group: `chat-${index % 10_000}` }))
    // The first 10,000 tabs are each in a different chat, so every chat gets one selected tab out
    // of its three.
    const kept = { tabs, activeByGroup: Object.fromEntries(tabs.slice(0, 10_000).map(({ id, group }) => [group, id])) }
    const first = normalizeWindowTabs(kept)
    const start = workedMs()
    // The second reading must return the same tab object as the first, so tabs that are already in
    // order aren't copied.
    expect(normalizeWindowTabs(kept).tabs[0]).toBe(first.tabs[0])
    // Ten times the usual time, so this only fails if the time grows faster than the number of tabs.
    expect(workedMs() - start).toBeLessThan(500)
  })
})
