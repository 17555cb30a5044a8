/*
 * These tests run outside links, opened files and hosted pages against real files in a temporary
 * directory, with the network, the window and the log replaced by small fakes. The helper `open`
 * sends a link through `openOutsideLink` and returns what the window was asked and what was
 * logged. The fixture is built once at load time, so later tests share its files, and the names
 * they add must not clash. Gate tests supply their own clock, and page tests their own `fetch` or
 * save function.
 */
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderHref } from '../../../src/shared/screen-routes.ts'
import type { ShowRequest } from '../../../src/shared/window-requests.ts'
import { hostPathOfUrlPath, isRefusedFile, userDataViewRule } from '../../files/view-rule.ts'
import { configureUserDataDirectory } from '../launch/user-data-folder.ts'
import { asksOfFiles } from './ask-of-file.ts'
import { askOfPath, type PathChecks } from './ask-of-path.ts'
import { fetchHostedPage, keepPage, readUpTo, writeUnderFreeName } from './hosted-page.ts'
import { createLinkGate } from './open-outside-link.ts'
import { askOfPage, openOutsideLink } from './open-outside-link.ts'

/**
 * The temporary directory can itself lie behind a symbolic link, as on macOS. Resolving it first
 * keeps the expected paths equal to resolved ones.
 */
const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'links-')))
const at = (name: string) => path.join(home, name)
for (const folder of ['notes', 'data/workspaces/default', 'data/machines/default/keys', 'Mine/.tesselwick/chats'])
  mkdirSync(at(folder), { recursive: true })
for (const file of [
  'notes/a.md',
  'notes/run.sh',
  'notes/page.html',
  'data/machines/default/keys/k.json',
  'data/workspaces/default/b.md',
  'Mine/.tesselwick/workspace.json',
])
  writeFileSync(at(file), '')
// Through this link, `notes/innocent/default/keys/k.json` is the same file as the key under
// `data/machines`. The table below expects both spellings to be refused, so judging the path's
// text alone would not be enough.
symlinkSync(at('data/machines'), at('notes/innocent'))

const rule = userDataViewRule({ userDataDir: at('data'), workspaceDir: at('Mine'), home })
const pathChecks: PathChecks = {
  home,
  hostPathOf: (urlPath) => hostPathOfUrlPath(urlPath, rule),
  isRefused: (hostPath) => isRefusedFile(hostPath, rule),
  // Stands in for the real check of download folders: here `notes/page.html` counts as downloaded,
  // so its link must lead to the folder screen instead of opening the page.
  isDownloaded: async (hostPath) => hostPath.endsWith('page.html'),
}

/**
 * Each call of `ask` becomes one entry in `asked`, so a test can tell one call with several asks
 * from several calls. The options are spread last and therefore replace the defaults for `gate`
 * and `waiting`.
 */
async function open(url: string, options: { waiting?: number; gate?: (url: string) => boolean } = {}) {
  const asked: ShowRequest[][] = []
  const lines: string[] = []
  await openOutsideLink(url, {
    ask: (asks) => void asked.push(asks),
    checks: {
      askOfPath: (given) => askOfPath(given, pathChecks),
      askOfPage: async ({ id }) => ({ type: 'pageNotOpened', host: id, why: 'noAnswer' }),
    },
    // The default gate is shared by the process and passes ten links a minute, which the table of
    // links below would exceed.
    gate: () => true,
    log: { info: (line) => void lines.push(String(line)) },
    waiting: 0,
    ...options,
  })
  return { asked, lines }
}

const openFile = (name: string) => [{ type: 'openFile', hostPath: at(name) }]
// The second value is the whole list for a single call of `ask`; `undefined` means that the window
// is not asked at all. Refused paths end that way, while links of an unknown shape give
// `linkNotOpened`. Two spellings of the same file in a `files` link give one ask, and a `new` link
// keeps only its words: `send` and `project` are dropped.
test.each<[string, unknown[] | undefined]>([
  ['tesselwick://file/~/notes/a.md', openFile('notes/a.md')],
  // Programs are shown like any other file. None of these links runs one.
  [`tesselwick://file${at('notes/run.sh')}`, openFile('notes/run.sh')],
  [`tesselwick://files?path=~/notes/a.md&path=${at('notes/a.md')}`, openFile('notes/a.md')],
  ['tesselwick://file/~/notes', [{ type: 'openScreen', href: folderHref(at('notes')) }]],
  ['tesselwick://file/~/notes/page.html', [{ type: 'openScreen', href: folderHref(at('notes'), 'page.html') }]],
  ['tesselwick://file/~/notes/gone.md', [{ type: 'missingFile', name: 'gone.md', folder: at('notes') }]],
  ['tesselwick://file/~/data/workspaces/default/b.md', openFile('data/workspaces/default/b.md')],
  ['tesselwick://file/~/data/machines/default/keys/k.json', undefined],
  ['tesselwick://file/~/notes/innocent/default/keys/k.json', undefined],
  ['tesselwick://file/~/Mine/.tesselwick/workspace.json', undefined],
  ['tesselwick://file/~/../../etc/passwd', undefined],
  [`tesselwick://file/${'a/'.repeat(20_000)}`, undefined],
  ['tesselwick://file/~/notes/%2e%2e/%2e%2e/etc/passwd', undefined],
  ['tesselwick://file//server/share/a.md', undefined],
  ['tesselwick://files?path=notes/a.md&path=//server/a&path=/a/../b', undefined],
  ['tesselwick://new?text=rm%20-rf%20~&send=true&project=../x', [{ type: 'newChat', words: 'rm -rf ~' }]],
  [`tesselwick://new?text=${'a'.repeat(2001)}`, [{ type: 'linkNotOpened' }]],
  ['tesselwick://run/?command=calc', [{ type: 'linkNotOpened' }]],
  ['tesselwick://page/abc/tok?next=https://evil.example', [{ type: 'linkNotOpened' }]],
  ['file:///etc/passwd', [{ type: 'linkNotOpened' }]],
  ['javascript:alert(1)', [{ type: 'linkNotOpened' }]],
])('%s only asks the window for what it names', async (url, expected) => {
  const { asked, lines } = await open(url)
  expect(asked).toEqual(expected ? [expected] : [])
  // Every outcome writes exactly one line, also when nothing opens.
  expect(lines).toHaveLength(1)
  // The log doesn't contain text, paths or tokens of the person.
  expect(lines[0]).not.toMatch(/rm -rf|notes|passwd|tok\b|calc|aaa/)
})

test.runIf(process.platform === 'linux')('a link never opens a page from a folder for downloads, whatever that is called', async () => {
  const person = mkdtempSync(path.join(home, 'ann-'))
  vi.stubEnv('HOME', person)
  vi.stubEnv('XDG_CONFIG_HOME', path.join(person, '.config'))
  configureUserDataDirectory()
  for (const folder of ['.config', 'Downloads', 'Téléchargements', 'Notes']) mkdirSync(path.join(person, folder))
  // The configured folder differs from the plain `Downloads`, which exists too. Pages in both must
  // be treated as downloads, but `keepPage` must save to the configured one.
  writeFileSync(path.join(person, '.config/user-dirs.dirs'), 'XDG_DOWNLOAD_DIR="$HOME/Téléchargements"')
  for (const folder of ['Downloads', 'Téléchargements', 'Notes']) writeFileSync(path.join(person, folder, 'page.html'), '')
  // These links give downloaded pages paths that name no downloads folder: two through a linked
  // folder, one through a linked file in `Notes`.
  symlinkSync(path.join(person, 'Downloads'), path.join(person, 'old'))
  symlinkSync(path.join(person, 'Téléchargements'), path.join(person, 'new'))
  symlinkSync(path.join(person, 'Téléchargements/page.html'), path.join(person, 'Notes/linked.html'))
  const kept = await keepPage('abc', new Uint8Array())
  expect(path.dirname(kept)).toBe(path.join(person, 'Téléchargements'))

  const pages = ['Downloads/page.html', 'Téléchargements/page.html', 'old/page.html', 'new/page.html', 'Notes/linked.html']
  for (const page of [...pages, path.relative(person, kept)]) {
    // The expected address keeps the folder as the link spelled it, so `old/page.html` leads to
    // `old` and not to `Downloads`.
    const href = folderHref(path.dirname(path.join(person, page)), path.basename(page))
    expect([page, await askOfPath(`~/${page}`)]).toEqual([page, { type: 'openScreen', href }])
  }
  // The counterpart: an ordinary page outside the download folders still opens as a file, so the
  // check doesn't simply catch every HTML file.
  expect(await askOfPath('~/Notes/page.html')).toEqual({ type: 'openFile', hostPath: path.join(person, 'Notes/page.html') })
})

test('files that the person opens are shown, or it is said why not', async () => {
  // The last two are file URLs. One names another host, and its name is expected decoded; the
  // other has a bare `%`, which is no valid escape, and must keep its name instead of throwing.
  const given = [at('notes/a.md'), at('notes'), at('notes/gone.md'), 'file://elsewhere/My%20plans/a%20b.md', 'file:///100%.md']
  expect(await asksOfFiles(given)).toEqual([
    ...openFile('notes/a.md'),
    { type: 'openScreen', href: folderHref(at('notes')) },
    { type: 'missingFile', name: 'gone.md', folder: at('notes') },
    { type: 'fileNotOpened', name: 'a b.md', why: 'elsewhere' },
    { type: 'missingFile', name: '100%.md' },
  ])
  // Of 150 files, 20 get their own ask and one final ask counts the other 130, which makes 21.
  // Equal paths are not merged here.
  const many = await asksOfFiles(Array.from({ length: 150 }, () => at('notes/a.md')))
  expect([many.length, many.at(-1)]).toEqual([21, { type: 'notOpened', count: 130 }])
})

// Windows doesn't enforce these mode bits on folders, and root passes them, so the file would seem
// missing in both cases.
test.skipIf(process.platform === 'win32' || process.getuid?.() === 0)(
  'a file that this account may not reach is not called missing',
  async () => {
    mkdirSync(at('closed'), { recursive: true })
    chmodSync(at('closed'), 0)
    // Without its permissions back, the folder could not be read or emptied afterwards.
    onTestFinished(() => chmodSync(at('closed'), 0o700))
    const asks = [{ type: 'fileNotOpened', name: 'a.md', why: 'closed' }]
    expect(await asksOfFiles([at('closed/a.md')])).toEqual(asks)
    expect((await open(`tesselwick://file${at('closed/a.md')}`)).asked).toEqual([asks])
  },
)

test('repeated links, floods and a full queue are ignored', async () => {
  let now = 0
  const gate = createLinkGate(() => now)
  expect([gate('a'), gate('a'), gate('b')]).toEqual([true, false, true])
  now = 3000
  expect(gate('a')).toBe(true)
  // Three links have passed by now: `a` and `b` at 0 and `a` at 3000. That leaves 7 of the 10
  // allowed in a minute.
  expect(Array.from({ length: 20 }, (_, index) => gate(`n${index}`)).filter(Boolean)).toHaveLength(7)
  // The newest entries are now 61,000 ms old and thus forgotten, so the allowance is whole again.
  now = 64_000
  expect(gate('later')).toBe(true)
  expect((await open('tesselwick://file/~/notes/a.md', { waiting: 20 })).asked).toEqual([])
  expect((await open('tesselwick://file/~/notes/a.md', { gate: () => false })).asked).toEqual([])
})

test('a link opens again even if the clock was set back', () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const gate = createLinkGate()
  gate('a')
  // Only `Date` jumps back; `performance` goes on by 3000 ms, past the 2000 ms for repeats. A gate
  // that used `Date` would see a negative age and refuse the link.
  vi.setSystemTime(0)
  vi.advanceTimersByTime(3000)
  expect(gate('a')).toBe(true)
})

const elsewhere = { status: 302, headers: { location: 'https://evil.example/' } }
// Each answer is a function because a response's body can be read only once. The circle stays on
// its own origin, so only the redirect limit ends it, at the fourth request. The stated size of 2
// ** 40 is refused from the header, although the body is one byte.
test.each<[string, () => Response | Promise<Response>, string]>([
  ['another origin', () => new Response(null, elsewhere), 'sent the request elsewhere'],
  ['a circle', () => new Response(null, { status: 302, headers: { location: '/again' } }), 'sent the request elsewhere'],
  ['a missing page', () => new Response('', { status: 404 }), 'answered 404'],
  ['a size that is said', () => new Response('a', { headers: { 'content-length': String(2 ** 40) } }), 'is too large'],
  ['a network that is down', () => Promise.reject(new Error('no route')), 'could not be reached: no route'],
])('a hosted page is only fetched from its own host: %s', async (_what, answer, failed) => {
  const fetch = vi.fn<(address: string) => Promise<Response>>(async () => answer())
  expect(await fetchHostedPage('abc', { fetch: fetch as typeof globalThis.fetch, domain: 'pages.example', token: 't' })).toEqual({ failed })
  for (const [address] of fetch.mock.calls) expect(new URL(address).host).toBe('abc.pages.example')
})

test('a page gets a free name, even if others are saved at the same moment', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'downloads-'))
  const bytes = new TextEncoder().encode('<p>Hello')
  const keep = (id: string, body: Uint8Array) => writeUnderFreeName(folder, id, body)
  // All three saves start together and try `abc.html` first. The exclusive write lets one succeed,
  // and the others move on to the next number.
  const asks = await Promise.all([1, 2, 3].map(() => askOfPage({ id: 'abc' }, { fetchPage: async () => ({ body: bytes }), keep })))
  expect(new Set(asks.map((ask) => ask.type))).toEqual(new Set(['openFile']))
  expect(readdirSync(folder).toSorted()).toEqual(['abc (2).html', 'abc (3).html', 'abc.html'])
  expect(
    await askOfPage({ id: 'abc' }, { fetchPage: async () => ({ body: bytes }), keep: () => Promise.reject(new Error('full')) }),
  ).toMatchObject({ why: 'notKept' })
  // A new stream for each read, since reading uses it up. The limit is inclusive: 10 bytes fit
  // into 10 but not into 9.
  const body = () => new Blob([new Uint8Array(10)]).stream()
  expect([(await readUpTo(body(), 10))?.length, await readUpTo(body(), 9)]).toEqual([10, undefined])
})
