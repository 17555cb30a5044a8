/*
 * Checks which files local pages and tabs receive, using real files and links in a temporary
 * folder instead of a mocked disk. The tree is built once while the module loads and the tests
 * only read it, so their order doesn't matter. Each test turns names relative to that folder into
 * file addresses, passes them to localFileResponse with the same services and compares the
 * verdict: a file to serve, a redirect or 'block'.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { thisDisk } from '../../files/disk/disk.ts'
import { userDataViewRule } from '../../files/view-rule.ts'
import { localFileResponse } from './confine-local-pages.ts'

/**
 * The temporary directory may itself lie behind a link. Verdicts carry real paths, so without
 * realpathSync the expected paths could differ from them.
 */
const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'file-pages-')))
afterAll(() => rmSync(home, { recursive: true }))
const at = (name: string) => path.join(home, name)
const FILES = [
  'site/index.html',
  'site/sub/own.js',
  'site-2/own.js',
  'secret.txt',
  'Downloads/page.html',
  'Downloads/other.html',
  'data/keys.json',
  'data/workspaces/mine/page.html',
  'data/workspaces/mine/.tesselwick/chats/a.jsonl',
  'data/temp/one/site/page.html',
  'data/temp/one/site/own.png',
  'data/temp/two/site/own.png',
]
for (const name of FILES) {
  mkdirSync(path.dirname(at(name)), { recursive: true })
  writeFileSync(at(name), name)
}
/**
 * Link names are on the left and targets on the right, both relative to home. site/keys leads to a
 * whole folder, so site/keys/keys.json crosses a link partway along its path.
 */
const LINKS = { 'site/out.txt': 'secret.txt', 'site/in.js': 'site/sub/own.js', 'site/keys': 'data', 'site/keys.json': 'data/keys.json' }
for (const [name, target] of Object.entries(LINKS)) symlinkSync(at(target), at(name))

const services = {
  disk: thisDisk,
  downloads: async () => [at('Downloads')],
  viewRule: () => userDataViewRule({ home, userDataDir: at('data'), chatTempsDir: at('data/temp') }),
}
const file = (name: string) => ({ file: at(name) })

// site-2 begins with the same letters as site, which catches a check that merely compares the
// start of paths. %2e%2e is an encoded "..", so that address means secret.txt.
test.each([
  ['site/index.html', 'site/sub/own.js', file('site/sub/own.js')],
  ['site/index.html', 'site/in.js', file('site/sub/own.js')],
  ['site/index.html', 'site/%2e%2e/secret.txt', 'block'],
  ['site/index.html', 'site-2/own.js', 'block'],
  ['site/index.html', 'site/out.txt', 'block'],
  ['site/index.html', 'site/keys/keys.json', 'block'],
  ['site/index.html', 'site/%00', 'block'],
  ['site/sub/own.js', 'site/index.html', 'block'],
  ['Downloads/page.html', 'Downloads/other.html', 'block'],
  ['Downloads/page.html', 'Downloads/page.html', file('Downloads/page.html')],
  ['data/workspaces/mine/page.html', 'data/workspaces/mine/.tesselwick/chats/a.jsonl', 'block'],
  [undefined, 'site/index.html', 'block'],
])('what %s loads of %s', async (page, name, verdict) => {
  const document = page && `file://${at(page)}#part`
  for (const kind of ['xhr', 'subFrame', 'other'] as const)
    expect(await localFileResponse({ address: `file://${home}/${name}?a`, kind, ...(document && { document }) }, services)).toEqual(verdict)
})

// For site/keys/keys.json the real folder of the request is data too, so comparing folders
// wouldn't stop it. The check of the real path against the view rule has to.
test.each([
  ['secret.txt', file('secret.txt')],
  ['none.txt', file('none.txt')],
  ['data/workspaces/mine/page.html', file('data/workspaces/mine/page.html')],
  ['data/keys.json', 'block'],
  ['site/keys.json', 'block'],
  ['site/keys/keys.json', 'block'],
  ['site/out.txt', { redirect: `file://${at('secret.txt')}?a` }],
])('a tab goes to %s', async (name, verdict) => {
  const document = `file://${at('site/index.html')}`
  expect(await localFileResponse({ address: `file://${home}/${name}?a`, kind: 'mainFrame', document }, services)).toEqual(verdict)
})

test('a page in a chat’s temporary folder finds what lies beside it also by the name that the chat has for it', async () => {
  const document = `file://${at('data/temp/one/site/page.html')}`
  const answerTo = (address: string) => localFileResponse({ address, document, kind: 'image' }, services)
  expect(await answerTo('file:///tmp/site/own.png')).toEqual(file('data/temp/one/site/own.png'))
  expect(await answerTo('file:///var/tmp/site/own.png')).toEqual(file('data/temp/one/site/own.png'))
  // The redirect depends on the file being absent from /tmp/site: looking up its real path fails,
  // and only then is the chat's own name for it translated.
  const next = await localFileResponse({ address: 'file:///tmp/site/no-page.html?a', document, kind: 'mainFrame' }, services)
  expect(next).toEqual({ redirect: `file://${at('data/temp/one/site/no-page.html')}?a` })
  for (const other of ['file:///tmp/other.png', `file://${at('data/temp/two/site/own.png')}`]) expect(await answerTo(other)).toBe('block')
})
