/*
 * Checks the logic behind the Apps screens by calling it directly, without rendering. It goes from
 * naming apps and finding what they need, through searching and matching pages, to what chats are
 * told, and ends with how tools and their answers are read. Two small builders make partial apps
 * and tools, so a test spells out just the fields that its result depends on. Expected values are
 * often whole lists, because the order and the absence of entries count as much as what is in
 * them.
 */
import { expect, test } from 'vitest'
import type { CatalogMark } from '../../../shared/apps/categories.ts'
import type { AppTool, ListedApp } from '../../../shared/apps/listed-app.ts'
import { contextItemOf } from '../chat/draft-context/draft-context.ts'
import { contextReaders } from '../chat/drafts/context-readers.ts'
import { toldByScreens } from '../chat/drafts/told-by-screens.ts'
import type { WindowTab } from '../../common/tabs/model/window-tab.ts'
import { parseSequence, splitCode } from './answers/answer-text.ts'
import { childrenOf, detailRead, recordsOf, summaryOf, recordTitle } from './answers/records.ts'
import { initialOf } from './app-icon.tsx'
import { appsBySlug } from './apps-by-slug.ts'
import { ownMatches } from './home/own-matches.ts'
import { pagesInApps } from './home/pages-in-apps.ts'
import { signInLeft } from './menus/sign-in-left.ts'
import { capabilitiesOf, firstSentence } from './page/capabilities.ts'
import { appNeedOf } from './page/needs.ts'

/**
 * The name defaults to the slug in capitals, so an expected “MAIL” shows that a name was used and
 * not a slug. The cast allows fields to be left out, such as `status`.
 */
const appOf = (slug: string, given: object = {}) => ({ slug, name: slug.toUpperCase(), type: 'mcp', ...given }) as ListedApp
/**
 * Each name in `required` becomes a required text parameter. `description` describes those
 * parameters, not the tool.
 */
const readOf = (name: string, required: string[] = [], description?: string): AppTool => ({
  name,
  isRead: true,
  params: required.map((param) => ({ name: param, type: 'string', required: true, ...(description && { description }) })),
})

test('the workspace’s apps come before the directory’s services, and accounts of the same service are distinguished', () => {
  const directory = ['mail', 'notes'].map((slug) => ({ slug, name: slug, domain: `${slug}.test` }) as CatalogMark)
  // The slug mail is in both lists, and the workspace's app must win. That works because later
  // entries replace earlier ones in `Object.fromEntries`.
  const known = appsBySlug(directory, [
    appOf('mail', { account: 'me@home.test', service: 'mail', site: 'https://own.test' }),
    appOf('mail-2', { service: 'mail', type: 'mcp-local' }),
    appOf('lone', { account: 'me@home.test', service: 'lone' }),
  ])
  expect(known.mail).toMatchObject({ local: false, name: 'MAIL', site: 'https://own.test', title: 'MAIL · me@home.test' })
  // This app has no account to add, so its title is just its name, although the service has two
  // apps.
  expect(known['mail-2']).toMatchObject({ local: true, title: 'MAIL-2' })
  // It has an account, but no other app shares its service, so the account isn't needed to tell it
  // apart.
  expect(known.lone.title).toBe('LONE')
  // `toEqual` ignores keys that are `undefined`, here `home` and `icon`. A service from the
  // directory has no title.
  expect(known.notes).toEqual({ name: 'notes', site: 'https://notes.test' })
  // Leading spaces are skipped, an accented letter gets its capital, and an emoji stays whole
  // although it takes two UTF-16 units. Blank text gives no initial.
  expect(['  élan', '🎻 strings', ' '].map(initialOf)).toEqual(['É', '🎻', ''])
})

test.each([
  [{ type: 'mcp-local', authKind: 'none' }, 'approval'],
  [{ type: 'mcp-local', authKind: 'env', status: 'needs-key' }, 'key'],
  [{ type: 'mcp', authKind: 'none' }, 'test'],
  [{ type: 'mcp', authKind: 'oauth' }, 'sign-in'],
  [{ type: 'web' }, 'web'],
])('an app from another computer asks at once for what it needs: %o', (given, need) => {
  // Only the second case has a status. In the others the need can come just from `type` and
  // `authKind`.
  expect(appNeedOf(appOf('notes', given))).toBe(need)
})

test('signing out of a web app names the other apps and sites that it signs out of', () => {
  const site = (slug: string, signInSites: string[], status = 'connected') =>
    appOf(slug, { type: 'web', endpoint: `https://${slug}.test`, signIn: `https://${slug}.test/in`, signInSites, status })
  const mail = site('mail', ['suite.test', 'video.test'])
  const apps = [mail, site('docs', ['suite.test']), site('maps', ['suite.test'], 'needs-sign-in'), site('news', ['news.test'])]
  // The last argument lists the sites that have cookies. Mail shares suite.test with docs and
  // maps, but maps is signed out already, so only docs is named. The cookies of news.test don't
  // concern mail.
  expect(signInLeft(mail, apps, ['news.test', 'suite.test'])).toMatchObject({
    ends: 'DOCS and everything else on suite.test',
    others: ['docs'],
  })
  // Cookies on video.test alone don't count as a sign-in that is left, though mail lists that site
  // too.
  expect(signInLeft(mail, apps, ['video.test'])).toBeUndefined()
  expect(signInLeft(appOf('mail'), apps, ['suite.test'])).toBeUndefined()
})

test('a search finds the workspace’s own apps, each once', () => {
  const apps = [
    appOf('mail', { name: 'Letters at work', service: 'mail', site: 'https://post.test' }),
    appOf('ledger', { account: 'Parish', site: 'https://ledger.test' }),
  ]
  // The services stand for what the directory search has already found.
  const found = (typed: string, ...services: string[]) =>
    ownMatches(
      typed,
      apps,
      services.map((slug) => ({ slug }) as CatalogMark),
    ).map(({ slug }) => slug)
  // Case and extra spaces don't matter, and the words may match different fields: “work” is in the
  // name and “post.test” in the address.
  expect(found('WORK  post.test')).toEqual(['mail'])
  // The app matches, but its service is among those found already, so it would otherwise appear
  // twice.
  expect(found('work', 'mail')).toEqual([])
  expect(found('parish ledger', 'mail')).toEqual(['ledger'])
  // All words must fit the same app. Here “parish” fits only ledger and “mail” only mail.
  expect(found('parish mail')).toEqual([])
})

test('a page belongs to the app with the most specific matching address', () => {
  const apps = [
    appOf('docs', { home: 'https://docs.suite.test/documents/' }),
    appOf('suite', { site: 'https://www.suite.test' }),
    appOf('suit', { site: 'https://suit.test' }),
  ]
  const pages = [
    'https://docs.suite.test/documents/1',
    'https://docs.suite.test/documentsque',
    'https://notsuit.test/',
    'file:///etc',
    'https://suite.test/a',
  ]
  const visited = pages.map((url) => ({ url, visitedAt: 1 }))
  expect(pagesInApps(visited, apps, 9).map(({ app, page }) => [app.slug, pages.indexOf(page.url)])).toEqual([
    ['docs', 0],
    ['suite', 1],
    ['suite', 4],
  ])
  // The third argument limits how many pages are returned.
  expect(pagesInApps(visited, apps, 1)).toHaveLength(1)
})

test('a message from a chat names the app whose page is next to it', async () => {
  const appsBySlug = { mail: { name: 'Mail', site: 'https://mail.test' } }
  const { tabContext } = contextReaders({ finderOf: () => undefined, names: { appsBySlug }, tabs: [] })
  const tab = (href: string) => tabContext({ href, id: 'tab', kind: 'screen' } as WindowTab, true)
  const app = { name: 'Mail', site: 'https://mail.test', slug: 'mail', standing: 'unknown' }
  // The standing is `unknown` because the readers were given no status for the app. The Apps place
  // itself names no app, so it yields no context.
  expect([await tab('/apps/mail'), await tab('/apps')]).toEqual([{ app, screen: 'apps', url: '/apps/mail' }, undefined])
})

test('a new chat that includes an app’s page mentions the record that is open there', async () => {
  const told = (slug: string) => ({
    screen: 'apps' as const,
    app: { name: slug, slug, standing: 'connected', reading: { title: 'Rehearsal', tool: 'get_event', args: '{"id":"e2"}' } },
  })
  const pages = ['mail', 'dayloom'].map((slug) => ({ id: `tab of ${slug}`, pathname: `/apps/${slug}`, told: told(slug) }))
  const surfaces = Object.fromEntries(pages.map(({ id, told }) => [id, { view: { screen: 'apps' as const, told } }]))
  // The selected tab shows mail, while the mention below is of dayloom. The record must come from
  // the tab of the mentioned app and not from the one in front.
  const toldBy = toldByScreens({ strip: { selectedId: 'tab of mail', tabs: pages }, surfaces })
  const { contextOf } = contextReaders({ finderOf: () => undefined, tabs: [], toldBy })
  const chip = contextItemOf({ kind: 'link', url: 'tesselwick://app/dayloom' }, [])!
  expect(await contextOf('draft:one', [chip])).toMatchObject(told('dayloom'))
})

test('an app’s abilities are described by the first sentence of each tool, with those that can be browsed first', () => {
  // 60 times five characters plus “end.” makes 304. The first 139 end with a complete “word”, so
  // with the ellipsis the result has 140 characters.
  const long = `${'word '.repeat(60)}end.`
  // Markup goes, including the underscore in `one_mail`. A line break ends a sentence that has no
  // full stop, text of markup alone gives `undefined`, and the dot in 2.1 doesn't end anything.
  expect(
    ['# \n\n> **Reads** `one_mail`. Then more.', 'No end\nsecond', '\n # \n', 'Version 2.1 of it! Yes.', long].map(firstSentence),
  ).toEqual(['Reads onemail.', 'No end', undefined, 'Version 2.1 of it!', `${long.slice(0, 139).trimEnd()}…`])
  const tools = [
    readOf('search', ['query']),
    readOf('whoami'),
    readOf('list_mails'),
    readOf('listFolders', ['of']),
    { ...readOf('send'), isRead: false },
  ]
  const { does, finds } = capabilitiesOf(tools)
  // Tools that need no arguments come first, and within both groups the lists lead: list_mails,
  // whoami, listFolders, search. Labels lose the leading “list” in either spelling.
  expect(finds.map(({ label }) => label)).toEqual(['Mails', 'Whoami', 'Folders', 'Search'])
  expect(does).toEqual([{ name: 'send', label: 'Send', runsAsIs: false }])
})

test('answers are split into their records', () => {
  // The list that holds a record is preferred to the list of numbers, and a loose value in it is
  // wrapped as `value`.
  expect(recordsOf({ page: 1, of: [1, 2], items: [{ id: 'a' }, 'b'] })).toEqual([{ id: 'a' }, { value: 'b' }])
  // An empty list means no records, whereas a plain value or an object without a list counts as
  // one record.
  expect([recordsOf({ items: [] }), recordsOf(7), recordsOf({ total: 7 })]).toEqual([[], [{ value: 7 }], [{ total: 7 }]])
  // A file name beats an id, and a blank title is passed over for the id. A boolean can't be a
  // title, so the city is used. With just a number, the field's name serves.
  expect(
    [{ fileName: 'a.txt', id: 'x' }, { num_items: 3 }, { title: ' ', id: 'x' }, { ok: true, city: 'Ghent' }, {}].map(recordTitle),
  ).toEqual(['a.txt', 'num items', 'x', 'Ghent', 'Empty'])
  const twelve = Array.from({ length: 12 }, (_, index) => ({ name: `n${index}` }))
  // At most three titles are shown, and the ellipsis appears only if there are more. “2 fields”
  // counts the name that is already shown.
  expect(
    [twelve, twelve.slice(0, 3), [[1]], { name: 'A', b: 1 }, { b: 1 }].map((value) => summaryOf(value, childrenOf(value)!.length)),
  ).toEqual(['n0, n1, n2, … (12)', 'n0, n1, n2 (3)', '1 items', 'A · 2 fields', '1 field'])
  expect([childrenOf(['a', null]), childrenOf({}), childrenOf('a')]).toEqual([undefined, undefined, undefined])
})

test('a listed record is loaded completely by the tool about the same kind of records', () => {
  const record = { id: '7', title: 'Leak', url: 'https://x.test/7' }
  const source = readOf('list_issues')
  const reads = [source, readOf('get_user', ['user_id']), readOf('get_issue', ['issue_id']), readOf('search', ['query'])]
  // `list_issues` and `get_issue` concern the same kind of thing, so the record's id goes in as
  // `issue_id`. `get_user` takes an id too, but of another kind, and isn't chosen even when it is
  // the only one left.
  expect(detailRead(reads, source, record)).toEqual({ args: { issue_id: '7' }, score: 1, tool: 'get_issue' })
  expect(detailRead([source, reads[1]], source, record)).toBeUndefined()
  // The parameter's name says nothing, but its description mentions a URL, so it receives the
  // record's address.
  expect(detailRead([readOf('fetch', ['target'], 'The page’s URL.')], source, record)?.args).toEqual({ target: 'https://x.test/7' })
  // “paid” ends in the letters “id” without being an id.
  expect(detailRead([readOf('see', ['paid'])], source, record)).toBeUndefined()
})

test('texts with several values, or with code followed by text, are split', () => {
  const read = ['{"a":1}\n{"b":"}"}', '{"a":1}', '{"a":1} and', '{"a":1} "x" [2]', '{"a":1}{"b":', '{"a":1}{b}', ']{}{}'].map(parseSequence)
  // A brace inside quotes doesn't close a value. One value alone isn't a sequence, and neither is
  // one followed by a bare word. In the fourth text the quoted “x” is dropped between the two
  // values. Unfinished or invalid parts make the whole result `undefined`.
  expect(read).toEqual([[{ a: 1 }, { b: '}' }], undefined, undefined, [{ a: 1 }, [2]], undefined, undefined, undefined])
  expect(splitCode('{\n "a": 1\n}\nThere is more. Ask on.\nYes')).toEqual({ code: '{\n "a": 1\n}', prose: 'There is more. Ask on.\nYes' })
  // The line after the code isn't taken for prose here, so `prose` stays empty.
  expect(splitCode('f({\n})\nlower case').prose).toBe('')
})
