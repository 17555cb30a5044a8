/*
 * Checks the rules for which chips a message gets, from plain tab and draft objects without
 * rendering. Small builders make tabs and drafts, and the tests compare ids, keys or context lines
 * rather than whole items. They cover duplicates, what is offered, how a draft's context follows
 * its tabs, stable chip keys, what the agent is told, and what is cleared after sending. The last
 * test uses its own jotai store, so it shares no state with the others.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { createStore } from 'jotai'
import { expect, test } from 'vitest'
import { fileHref, folderHref, NEW_TAB_HREF } from '../../../../shared/screen-routes.ts'
import type { ScreenTab } from '../../../common/tabs/model/window-tab.ts'
import { contextReaders } from '../drafts/context-readers.ts'
import { contextFollowingBand } from './band-lines.ts'
import type { Finder } from './context-item.ts'
import { linesOfItem } from './context-item.ts'
import { chatSuggestionOf, contextItemOf, draftContextItems, draftSuggestionOf, type DraftInWindow } from './draft-context.ts'
import { lineKeyOf } from './context-lines.ts'
import { drawnChipsOf } from './drawn-chips.ts'
import { settleTakenAlong, takeAlongAtom, takenAlongAtom } from './taken-along.ts'

const GROUP = 'draft:one'
const CHAT = '2026-10-14-plans-x1' as ChatId
/**
 * Pass an empty string for a tab without a group. Passing undefined would select the default,
 * GROUP.
 */
const tab = (id: string, href: string, group: string | undefined = GROUP): ScreenTab => ({
  id,
  kind: 'screen',
  href,
  ...(group && { group }),
})
/**
 * Looked up by tab id, so naming a tab "picking" or "looking" gives it this Finder state. Tabs
 * with other ids have none, and their folder comes from the href.
 */
const finders: Record<string, Finder> = {
  picking: { folder: '/docs', selected: [{ kind: 'file', path: '/docs/a.md' }] },
  looking: { folder: '/docs/', selected: [] },
}
const given = (band: ScreenTab[], draft: DraftInWindow['draft'] = {}): DraftInWindow => ({
  allTabs: band,
  band,
  draft,
  finderOf: ({ id }) => finders[id],
  group: GROUP,
})
/**
 * A link that isn't open gets a made-up tab whose id is its line key, which is why such keys
 * appear among the tab ids.
 */
const keysOf = (shown: DraftInWindow) => draftContextItems(shown).map((item) => (item.kind === 'tab' ? item.tab.id : item.key))

test('each context item of a draft has one chip, however often it is named', () => {
  // The two folder hrefs differ only by a slash and have the same key, so the second tab is
  // covered by the first.
  const twice = [tab('one', folderHref('/docs')), tab('other', folderHref('/docs/')), tab('plan', fileHref('/plan.md'))]
  expect(keysOf(given(twice))).toEqual(['one', 'plan'])
  // The attachment holds the plan tab's only file, which leaves that tab nothing to show.
  expect(keysOf(given(twice, { attached: [{ kind: 'file', path: '/plan.md' }] }))).toEqual(['one'])
  const context = [
    { kind: 'folder' as const, path: '/docs' },
    { kind: 'chat' as const, chat: CHAT },
    { kind: 'chat' as const, chat: CHAT },
    { kind: 'link' as const, url: 'https://a.example' },
  ]
  // The folder line adds no chip, the repeated chat gives one, and the link's key has the slash
  // that URL parsing adds.
  expect(keysOf(given([twice[0]], { context }))).toEqual(['one', `chat:${CHAT}`, 'link:https://a.example/'])
  expect(keysOf(given([tab('start', NEW_TAB_HREF)]))).toEqual([])
})

test('the window’s content is offered until the draft includes it, but never another chat’s', () => {
  const offered = (id: string, href: string, draft: DraftInWindow['draft'] = {}, group?: string) => {
    const item = draftSuggestionOf({ ...given([], draft), inView: { id, kind: 'screen', href, ...(group && { group }) } })
    return item && linesOfItem(item)
  }
  // The path ends in a slash because the Finder's folder is used before the one in the href.
  expect(offered('looking', folderHref('/docs'))).toEqual([{ kind: 'folder', path: '/docs/' }])
  expect(offered('looking', folderHref('/docs'), { context: [{ kind: 'folder', path: '/docs' }] })).toBeUndefined()
  // A selection replaces the folder it is in.
  expect(offered('picking', folderHref('/docs'))).toEqual([{ kind: 'file', path: '/docs/a.md' }])
  expect(offered('file', fileHref('/a.md'), {}, CHAT)).toBeUndefined()
  // The last href is a Files screen whose root isn't a path, so its list of items is empty and
  // there is nothing to offer.
  for (const href of [`/chats/${CHAT}`, '/chats', NEW_TAB_HREF, '/files?root=recents%3A']) expect(offered('up', href)).toBeUndefined()
  // The tab has no group, since one in another chat's group would be refused whatever is held.
  const behind = (held: string[]) =>
    chatSuggestionOf({ chat: CHAT, finderOf: () => undefined, held: new Set(held), inView: tab('up', fileHref('/a.md'), '') })
  expect(behind([])?.items).toEqual([{ kind: 'file', path: '/a.md' }])
  expect(behind(['file:/a.md'])).toBeUndefined()
})

test('a draft’s context follows its tabs, and keeps what none of them ever showed', () => {
  const [a, b] = [
    { kind: 'file' as const, path: '/a' },
    { kind: 'file' as const, path: '/b' },
  ]
  const chat = { kind: 'chat' as const, chat: CHAT }
  // When last checked, tab "one" showed /a. Only keys recorded here can be dropped, which is why
  // the chat line survives each case.
  const seen = new Map([['one', ['file:/a']]])
  expect(contextFollowingBand([chat], new Map([['one', [a]]]), new Map())).toEqual([chat, a])
  expect(contextFollowingBand([chat, a], new Map([['one', [b]]]), seen)).toEqual([chat, b])
  // A closed tab is missing from the map, which differs from a tab with an empty list: its old
  // lines are dropped.
  expect(contextFollowingBand([chat, a], new Map(), seen)).toEqual([chat])
  // Another tab shows /a now, so it isn't gone, and it is already in the context, so nothing is
  // added either.
  expect(contextFollowingBand([chat, a], new Map([['two', [a]]]), seen)).toBeUndefined()
  // The tab is moving from one page to the next.
  expect(contextFollowingBand([chat, a], new Map([['one', []]]), seen)).toBeUndefined()
})

test('a chip whose item opens in a tab keeps its place', () => {
  const url = 'https://a.example'
  const named = draftContextItems(given([], { context: [{ kind: 'link', url }] }))
  const drawn = drawnChipsOf(named, [])
  // The item's own key is now "new" instead of the link's, so the keys can only match if
  // drawnChipsOf recognises the same target.
  const opened = drawnChipsOf([{ kind: 'tab', key: 'new', owned: true, tab: { id: 'new', kind: 'page', group: GROUP, url } }], drawn)
  expect(opened.map(({ key }) => key)).toEqual(drawn.map(({ key }) => key))
})

test('with a page from elsewhere, the agent is told about the chat’s own tabs, each in its place', async () => {
  const own = { group: CHAT, id: 'own', kind: 'page' as const, title: 'Rooms', url: 'https://a.example/rooms' }
  const { contextOf } = contextReaders({ finderOf: () => undefined, tabs: [own, tab('plan', fileHref('/plan.md'), CHAT)] })
  // The assertion is sound because contextItemOf returns undefined only for files and folders. No
  // tabs are passed, so the page gets a made-up tab.
  const taken = contextItemOf({ kind: 'link', url: 'https://b.example' }, [])!
  expect((await contextOf(CHAT, [taken]))?.page?.tabs).toEqual([
    { id: 'own', title: 'Rooms', url: 'https://a.example/rooms' },
    { id: 'plan', title: 'plan.md', url: '/plan.md' },
  ])
})

test('the agent is told that nothing is beside a reply any more', async () => {
  const { contextOf } = contextReaders({ finderOf: () => undefined, tabs: [] })
  expect(await contextOf(CHAT, [])).toEqual({ screen: 'conversation' })
})

test('an included page is sent with one message, and one added in the meantime with the next', () => {
  const store = createStore()
  const [rooms, songs] = ['https://a.example/rooms', 'https://a.example/songs'].map((url) => ({ kind: 'link' as const, url }))
  const mail = { kind: 'link' as const, url: 'tesselwick://app/mail' }
  const plan = { kind: 'file' as const, path: '/plan.md' }
  store.set(takeAlongAtom, CHAT, () => [rooms, mail, songs])
  // The mail screen is written as an app link when taken and as a route when sent, and both must
  // count as the same thing. The plan was not taken along, but still has to end up in `sent`.
  const attached = [
    { kind: 'page' as const, title: 'Rooms', url: rooms.url },
    { kind: 'screen' as const, title: 'Mail', url: '/apps/mail' },
    { kind: 'paths' as const, items: [plan] },
  ]
  settleTakenAlong(CHAT, { attached }, store)
  // A message with nothing attached must leave both lists as they are, so the songs page still
  // waits for the next one.
  settleTakenAlong(CHAT, {}, store)
  const { lines, sent } = store.get(takenAlongAtom)[CHAT]
  expect([lines, sent]).toEqual([[songs], [rooms, mail, plan].map(lineKeyOf)])
})
