import { describe, expect, test } from 'vitest'
import { chatOfHref, fileHref, folderHref, matchScreen, pathOf, sameHref, taskHref, tasksHref, tasksOfHref } from './screen-routes.ts'
import { asksMoreThan, tabIdentityOf } from './tab-identity.ts'

/**
 * `chat.read` tries the chat schema before the session schema. This id must fail the first and
 * pass the second, and `CHAT` must pass the first, or the rows below would give another kind.
 */
const SESSION = 'ses_01JAAAAAAAAAAAAAAAAAAAAAAA'
const CHAT = '2026-10-14-plans-x1'

// An empty `draft` is dropped, but an empty `file` is kept as an empty text. `/tasks/x` does match
// a path, and its reader then refuses the id. `/settings/grok-account` matches no screen and is
// found among the link addresses.
test.each([
  ['/new-tab', { kind: 'newTab' }],
  ['/apps/', { kind: 'apps' }],
  ['/apps/a%20b', { kind: 'app', slug: 'a b' }],
  ['/apps/a/b', { kind: 'unknown' }],
  ['/chats', { kind: 'inbox' }],
  ['/chats?draft=', { kind: 'inbox' }],
  ['/chats?draft=d1', { kind: 'inbox', draft: 'd1' }],
  [`/chats/${CHAT}`, { kind: 'chat', chat: CHAT }],
  [`/chats/${SESSION}`, { kind: 'chatOfSession', session: SESSION }],
  ['/chats/Old%20chat', { kind: 'chatLink', segment: 'Old chat' }],
  ['/files', { kind: 'computer', root: '~', path: '' }],
  ['/files?file=&tree=%2Fa', { kind: 'computer', root: '~', path: '', file: '', tree: '/a' }],
  [`/tasks/${SESSION}?chat=${CHAT}`, { kind: 'task', task: SESSION, chat: CHAT }],
  [`/tasks/x?chat=${CHAT}`, { kind: 'unknown' }],
  [`/tasks?chat=${CHAT}`, { kind: 'tasks', chat: CHAT }],
  ['/tasks', { kind: 'unknown' }],
  ['/debug/components', { kind: 'debug', pathname: '/debug/components' }],
  ['/settings/grok-account', { kind: 'setting', name: 'grok-account' }],
  ['/chats/100%', { kind: 'chatLink', segment: '100%' }],
  ['https://', { kind: 'unknown' }],
])('%s is the screen %o', (href, screen) => {
  expect(matchScreen(href)).toEqual(screen)
})

describe('the one thing an address shows', () => {
  test.each([
    ['/chats', undefined],
    ['/chats?draft=d1', 'draft:d1'],
    [`/chats/${SESSION}`, `chat:${SESSION}`],
    ['/files?root=~&path=Documents', 'folder:/home/me/Documents'],
    ['/files?root=/home/me/&path=Documents', 'folder:/home/me/Documents'],
    ['/files?file=', 'folder:/home/me'],
    ['/files?file=~/a.md', 'file:/home/me/a.md'],
    ['/files?file=/a/b.md&version=/kept/b.md', 'file:/kept/b.md'],
    ['/files?root=/', 'folder:/'],
    ['/files?root=/&path=etc', 'folder:/etc'],
    ['/files?root=C:\\', 'folder:c:/'],
    ['/files?root=c:/&path=Users', 'folder:c:/users'],
    ['/files?root=\\\\Server\\share\\', 'folder://server/share'],
    ['/files/x', undefined],
    ['/apps/a/b', undefined],
    ['/sites/s', undefined],
    ['https://', undefined],
  ])('%s: %s', (href, identity) => {
    expect(tabIdentityOf(href, '/home/me')).toBe(identity)
  })

  test('two files whose names store an accent differently are the same one, but not on Linux', () => {
    const [one, other] = (['NFC', 'NFD'] as const).map((form) => tabIdentityOf(fileHref(`/a/Café.md`.normalize(form))))
    expect(one === other).toBe(process.platform !== 'linux')
  })
})

// Parameters that only the shown address has don't count, but a missing or different `since` or
// `tree` does. The row that differs in `root` gives false: `root` is one of the `identifying`
// parameters of Files.
test.each([
  ['/release-notes?since=1.2', '/release-notes', true],
  ['/files?root=/a', '/files?root=/a&view=list&select=b', false],
  ['/files?file=/a/b&tree=/a', '/files?file=/a/b&tree=/', true],
  ['/files?root=~', '/files?root=/home/me', false],
  ['https://', '/apps', false],
])('%s asks for more than %s shows: %s', (asked, shown, more) => {
  expect(asksMoreThan(asked, shown)).toBe(more)
})

// The path holds characters with a meaning in addresses: unencoded, `#` would end the search, `&`
// would split it and `+` would become a space. The slash in `a/b?` must stay encoded until the
// path has been split, or the slug would become two segments and match no app.
test('addresses are read back into their parts', () => {
  const path = '/a b/C# & why?/100%+1.md'
  expect(matchScreen(fileHref(path, '/a b'))).toMatchObject({ file: path, tree: '/a b' })
  expect(matchScreen(folderHref(path))).toMatchObject({ root: path })
  expect(matchScreen(pathOf('/apps/$slug', { slug: 'a/b?' }))).toEqual({ kind: 'app', slug: 'a/b?' })
  expect(tasksOfHref(taskHref(SESSION, CHAT))).toEqual({ chat: CHAT, task: SESSION })
  expect(tasksOfHref(tasksHref(CHAT))).toEqual({ chat: CHAT })
  expect(chatOfHref(`/chats/${CHAT}`)).toBe(CHAT)
})

// The first pair differs in a trailing slash, the encoding and the order of parameters, none of
// which counts. Equal texts are the same address even if they can't be parsed.
test.each([
  ['/files?root=/a&view=list', '/files/?view=list&root=%2Fa', true],
  ['/files?root=/a', '/files?root=/b', false],
  ['https://', 'https://', true],
])('%s and %s are the same address: %s', (left, right, same) => {
  expect(sameHref(left, right)).toBe(same)
})
