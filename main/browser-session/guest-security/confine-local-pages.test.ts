/*
 * Checks what pages in a tab may load, read and navigate to, with real files and links in a
 * temporary folder. openTab registers a stub guest and remembers the page loaded last, so later
 * requests are made in that page's name. Served files arrive as open handles, which the helper
 * turns back into paths relative to home and closes. Page rules and the guest registry are shared
 * by the whole module, so each tab has its own ids. Within a test the order of loads, holds and
 * leads matters, since each changes how the next request is judged.
 */
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { GuestRequest } from '@tesselwick/desktop/types/partitions.ts'
import { setAttributeSync } from '@napi-rs/xattr'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { publisher } from '../../base/publisher.ts'
import { thisDisk } from '../../files/disk/disk.ts'
import { userDataViewRule } from '../../files/view-rule.ts'
import { createEntry } from '../../guests/guest-entry.ts'
import { pageRules } from '../../guests/page-rules.ts'
import { guests, type GuestRecord } from '../../guests/registry.ts'
import { localFileResponse, maySaveFile, SHOW } from './confine-local-pages.ts'

const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'file-pages-')))
afterAll(() => rmSync(home, { recursive: true }))
const at = (name: string) => path.join(home, name)
/**
 * Each file contains its own name. site has an index.html and site-2 has none, and the reading
 * table below expects scripts to read words.txt in the first but not in the second. Documents has
 * an index.html too, yet its words.txt may only be shown.
 */
const FILES = [
  'site/index.html',
  'site/sub/own.js',
  'site-2/own.js',
  'secret.txt',
  'Downloads/page.html',
  'Downloads/other.html',
  'Downloads/page_files/style.css',
  'Downloads/other_files/style.css',
  'data/keys.json',
  'data/workspaces/mine/page.html',
  'data/workspaces/mine/.tesselwick/chats/a.jsonl',
  'data/temp/one/site/page.html',
  'data/temp/one/site/own.png',
  'data/temp/two/site/own.png',
  'page.html',
  'site/marked.html',
  'site/words.txt',
  'site/sub/page.html',
  'site/sub/words.txt',
  'site-2/page.html',
  'site-2/words.txt',
  'data/workspaces/mine/words.txt',
  'Downloads/page_files/words.txt',
  'Documents/index.html',
  'Documents/page.html',
  'Documents/words.txt',
  '.ssh/id',
  '.bash_history',
  '.notes/site/page.html',
  '.notes/site/own.js',
  'dotfiles/netrc',
  'snap/firefox/passwords',
  'snap/firefox/page.html',
]
for (const name of FILES) {
  mkdirSync(path.dirname(at(name)), { recursive: true })
  writeFileSync(at(name), name)
}
/**
 * site-2/words.js is named like code but leads to a text file, so it must be judged by its target.
 * notes is a plain name for a hidden folder, and .netrc is a hidden name for a file in a plain
 * one.
 */
const LINKS = {
  'site/out.txt': 'secret.txt',
  'site/in.js': 'site/sub/own.js',
  'site-2/words.js': 'site-2/words.txt',
  'site/keys': 'data',
  'site/keys.json': 'data/keys.json',
  '.netrc': 'dotfiles/netrc',
  notes: '.notes',
}
for (const [name, target] of Object.entries(LINKS)) symlinkSync(at(target), at(name))
// Records a web address as the file's origin. site/index.html may read words.txt in the same
// folder, while this page may only show it.
setAttributeSync(at('site/marked.html'), 'user.xdg.origin.url', 'https://strange.test/')

const services = {
  disk: thisDisk,
  downloads: async () => [at('Downloads')],
  home,
  viewRule: () => userDataViewRule({ home, userDataDir: at('data'), chatTempsDir: at('data/temp') }),
}

let tabs = 0
/** Opens a tab in which pages load and request files. Results are given by the files' location. */
function openTab() {
  const tab = `tab-${++tabs}`
  // Only the members that these tests reach are present. on returns an empty function because
  // callers expect a way to unsubscribe.
  const guest = { targetId: `guest-${tabs}`, on: () => () => {} } as Partial<Guest> as Guest
  // The cleanup that add returns runs when the test ends, so no tab stays in the registry for the
  // next one.
  onTestFinished(guests.add({ contents: guest, documents: new Map(), entry: createEntry(tab) } as Partial<GuestRecord> as GuestRecord))
  const addressOf = (name: string) => (name.startsWith('file:') ? name : `file://${home}/${name}?a`)
  let page: string | undefined
  // The document defaults to the page loaded last. Before any load it is undefined, and the
  // request then has no document.
  async function ask(name: string, kind: GuestRequest['kind'], document = page) {
    const request = { address: addressOf(name), guest, kind, ...(document !== undefined && { document }) }
    const verdict = await localFileResponse(request, services)
    // 'block', SHOW and redirects are passed on as they are. Only verdicts with a file need
    // translating.
    if (typeof verdict === 'string' || !('file' in verdict)) return verdict
    // A missing file has the verdict { file: null }, so the result is null. Otherwise the
    // descriptor tells where the open file lies now, which differs from the requested path after a
    // link or a rename. It must be read before the file is closed.
    const place = verdict.file && whereIsOpen(verdict.file.fd, '')
    await verdict.file?.close()
    return place && path.relative(home, place)
  }
  return {
    ask,
    guest,
    tab,
    // The request is still made in the name of the previous page. Afterwards the new address
    // counts as the page, even if the answer was 'block' or a redirect.
    load: async (name: string) => {
      const answer = await ask(name, 'mainFrame')
      page = `${addressOf(name)}#part`
      return answer
    },
    lead: (name: string) => pageRules.lead(tab, addressOf(name)),
  }
}

// page.html lies in home itself, so everything is below it. It still must not get hidden files,
// whether by their own name, through the link notes or at the target of .netrc.
test.each([
  ['site/index.html', 'site/sub/own.js', 'site/sub/own.js'],
  ['site/index.html', 'site/in.js', 'site/sub/own.js'],
  ['site/index.html', 'site/%2e%2e/secret.txt', 'block'],
  ['site/index.html', 'site-2/own.js', 'block'],
  ['site/index.html', 'site/out.txt', 'block'],
  ['site/index.html', 'site/keys/keys.json', 'block'],
  ['site/index.html', 'site/%00', 'block'],
  ['site/sub/own.js', 'site/index.html', 'block'],
  ['Downloads/page.html', 'Downloads/other.html', 'block'],
  ['Downloads/page.html', 'Downloads/page_files/style.css', 'Downloads/page_files/style.css'],
  ['Downloads/page.html', 'Downloads/other_files/style.css', 'block'],
  ['Downloads/page.html', 'Downloads/page_files/../other.html', 'block'],
  ['Downloads/page.html', 'Downloads/page.html', 'Downloads/page.html'],
  ['data/workspaces/mine/page.html', 'data/workspaces/mine/.tesselwick/chats/a.jsonl', 'block'],
  ['page.html', 'site/sub/own.js', 'site/sub/own.js'],
  ['page.html', '.ssh/id', 'block'],
  ['page.html', '.bash_history', 'block'],
  ['page.html', 'dotfiles/netrc', 'block'],
  ['page.html', 'notes/site/own.js', 'block'],
  ['.notes/site/page.html', '.notes/site/own.js', '.notes/site/own.js'],
  ['snap/firefox/page.html', 'snap/firefox/passwords', 'block'],
  [undefined, 'site/index.html', 'block'],
])('what %s can load from %s', async (page, name, answer) => {
  const { ask, load } = openTab()
  if (page !== undefined) await load(page)
  // xhr is left out because it has stricter rules. page.html can't read site, yet it gets own.js:
  // as a frame because it isn't a PDF, and as 'other' because it is page code.
  for (const kind of ['subFrame', 'other'] as const) expect(await ask(name, kind)).toBe(answer)
})

test.each([
  ['site/index.html', 'site/words.txt', 'site/words.txt'],
  ['site/sub/page.html', 'site/sub/words.txt', 'site/sub/words.txt'],
  ['data/workspaces/mine/page.html', 'data/workspaces/mine/words.txt', 'data/workspaces/mine/words.txt'],
  ['data/temp/one/site/page.html', 'data/temp/one/site/own.png', 'data/temp/one/site/own.png'],
  ['site/marked.html', 'site/words.txt', SHOW],
  ['Downloads/page.html', 'Downloads/page_files/words.txt', 'Downloads/page_files/words.txt'],
  ['site-2/page.html', 'site-2/words.txt', SHOW],
  ['site-2/page.html', 'site-2/words.js', SHOW],
  ['page.html', 'site/words.txt', SHOW],
  ['Documents/page.html', 'Documents/words.txt', SHOW],
])('what the scripts of %s can read in %s', async (page, name, answer) => {
  const { ask, load } = openTab()
  await load(page)
  // A file that may only be shown gives SHOW for an image, but 'block' for xhr, which would hand
  // its contents to the script. Readable files give the same answer for both.
  expect([await ask(name, 'image'), await ask(name, 'xhr')]).toEqual([answer, answer === SHOW ? 'block' : answer])
})

test.each([
  ['secret.txt', 'secret.txt'],
  ['none.txt', null],
  ['data/workspaces/mine/page.html', 'data/workspaces/mine/page.html'],
  ['data/keys.json', 'block'],
  ['site/keys.json', 'block'],
  ['site/keys/keys.json', 'block'],
  ['site/out.txt', { redirect: `file://${at('secret.txt')}?a` }],
])('a tab goes to %s', async (name, answer) => {
  const { load } = openTab()
  // The tab starts on a page, so each navigation below carries a document.
  await load('site/index.html')
  expect(await load(name)).toEqual(answer)
})

test('a page in a chat’s temporary folder can load files next to it by the chat’s own path too', async () => {
  const { ask, load } = openTab()
  await load('data/temp/one/site/page.html')
  expect(await ask('file:///tmp/site/own.png', 'image')).toBe('data/temp/one/site/own.png')
  expect(await ask('file:///var/tmp/site/own.png', 'image')).toBe('data/temp/one/site/own.png')
  const next = await ask('file:///tmp/site/no-page.html?a', 'mainFrame')
  expect(next).toEqual({ redirect: `file://${at('data/temp/one/site/no-page.html')}?a` })
  // The navigation above went to a missing page. Loading the first page again makes sure that the
  // refusals below are judged for it.
  await load('data/temp/one/site/page.html')
  for (const other of ['file:///tmp/other.png', 'data/temp/two/site/own.png']) expect(await ask(other, 'image')).toBe('block')
})

test('a page keeps reading the folder in which it was loaded, and nothing that replaces the folder', async () => {
  const { ask, guest, load } = openTab()
  // home is here a folder inside the temporary one. It later takes the place of build, and
  // part/own.js exists in both, so the answer shows which folder was read.
  for (const name of ['build/index.html', 'build/part/frame.html', 'build/part/own.js', 'home/keys', 'home/part/own.js']) {
    mkdirSync(path.dirname(at(name)), { recursive: true })
    writeFileSync(at(name), name)
  }
  await load('build/index.html')
  await ask('build/part/frame.html', 'subFrame')
  renameSync(at('build'), at('build-before'))
  // The old path now leads to home, while the loaded page still belongs to the renamed folder.
  symlinkSync(at('home'), at('build'))
  const frame = `file://${at('build/part/frame.html')}?a`
  // keys exists only in the replacement and is refused. own.js comes from build-before, for the
  // page as well as for its frame.
  expect([
    await ask('build/keys', 'xhr'),
    await ask('build/part/own.js', 'script'),
    await ask('build/part/own.js', 'script', frame),
  ]).toEqual(['block', 'build-before/part/own.js', 'build-before/part/own.js'])
  // Saving follows the same limit as loading, so a download can't fetch what the page was just
  // refused.
  expect(await maySaveFile(guest, `file://${at('build/keys')}`, `file://${at('build/index.html')}?a`, services)).toBe(false)
  // A rebuilt folder is a different one. The next load finds it.
  unlinkSync(at('build'))
  mkdirSync(at('build'))
  for (const name of ['build/index.html', 'build/new.js']) writeFileSync(at(name), name)
  // new.js exists at this path, but the page is still tied to the folder that it was loaded from.
  expect(await ask('build/new.js', 'script')).toBe('block')
  await load('build/index.html')
  expect(await ask('build/new.js', 'script')).toBe('build/new.js')
})

test('a page that an agent opened or used follows the chat’s rules, until the person navigates elsewhere', async () => {
  const told = vi.fn<(refused: { targetId: string }) => void>()
  onTestFinished(publisher.subscribe('browser.navigation-refused', told))
  // own.js lies below site/index.html, so the folder limit alone would serve it. A 'block' for it
  // therefore shows that the chat's rule is in force.
  const isSite = (real: string) => isAtOrIn(at('site'), real) && real !== at('site/sub/own.js')
  const own = openTab()
  await own.load('site-2/own.js')
  pageRules.hold(own.tab, isSite)
  // The person's own page, which the agent may not see, and the pages that it leads to.
  expect([await own.ask('site-2/own.js', 'xhr'), await own.load('secret.txt')]).toEqual(['site-2/own.js', 'secret.txt'])

  const { ask, lead, load, tab } = openTab()
  pageRules.hold(tab, isSite)
  expect([await load('site/index.html'), await ask('site/sub/own.js', 'script')]).toEqual(['site/index.html', 'block'])
  pageRules.letGo(tab)
  // Letting go doesn't lift the rule from the page. none.txt gives 'block' rather than null,
  // because the rule is checked before the file's absence is reported.
  expect([await ask('site/sub/own.js', 'script'), await load('secret.txt'), await load('none.txt')]).toEqual(['block', 'block', 'block'])
  expect(told).toHaveBeenCalledWith({ targetId: tab })
  // When it is restored after a crash, it is the same page.
  pageRules.restore(tab, `file://${home}/site/index.html?a`)
  // Leading to the address that the tab already has doesn't count as going elsewhere, so the rule
  // stays.
  lead('site/index.html')
  await load('site/index.html')
  expect(await ask('site/sub/own.js', 'script')).toBe('block')
  lead('secret.txt')
  expect([await load('secret.txt'), await load('site/index.html'), await ask('site/sub/own.js', 'script')]).toEqual([
    'secret.txt',
    'site/index.html',
    'site/sub/own.js',
  ])
  // An agent with its own rules that uses the person's page can only read what the agent itself may read.
  pageRules.hold(tab, (real) => isSite(real))
  // The new hold applies at once to the page that is already loaded.
  expect(await ask('site/sub/own.js', 'script')).toBe('block')

  // The rule is announced for a file's path before the tab exists. The tab that is led there takes
  // it over without a hold of its own.
  pageRules.announce(at('site/index.html'), isSite)
  const shown = openTab()
  shown.lead('site/index.html')
  await shown.load('site/index.html')
  expect(await shown.ask('site/sub/own.js', 'script')).toBe('block')
})
