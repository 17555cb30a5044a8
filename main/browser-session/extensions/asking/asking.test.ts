/*
 * Tests how questions about extensions reach the person and what follows from the answers. The
 * first test runs the question queue alone. The others run the asking code with the app's own
 * records and lifecycle code, on a browser in memory and a store that holds a single package.
 * There, a stub notes each question and gives a fixed answer, so a test can compare what was shown
 * with what was then installed or granted.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryExtensions } from '@tesselwick/desktop/memory/memory-extensions.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ExtensionQuestion } from '../../../../src/shared/browser/extensions.ts'
import { createBrowserExtensions } from '../lifecycle/lifecycle.ts'
import { createExtensionRecords } from '../lifecycle/records.ts'
import { developer, idOf, makePackage, storeKey } from '../packages/signed-package.fixture.ts'
import { verifyPackage } from '../packages/verify-package.ts'
import { createExtensionAsking } from './add-from-store.ts'
import { createExtensionQuestions } from './questions.ts'

const ID = idOf(developer)
/**
 * Only the site a.test leads to a line in the question; `storage` gives none. The optional entries
 * are what the extension may ask for later, while it runs.
 */
const MANIFEST = {
  name: 'Notes',
  version: '1.0',
  manifest_version: 3,
  permissions: ['storage'],
  host_permissions: ['https://a.test/*'],
  optional_permissions: ['tabs', 'alarms'],
  optional_host_permissions: ['https://*.b.test/*'],
}

test('questions are shown one after the other in every window, and the first answer counts', async () => {
  const questions = createExtensionQuestions(200)
  const ask = (name: string) => questions.askWindows({ kind: 'add', name, icon: null, lines: [] })
  const closing = new AbortController()
  const seen: string[] = []
  // Reads like a window would, and flattens the news to the question's name or the word 'settled'.
  const follow = async () => {
    for await (const news of questions.installAsks(closing.signal)) seen.push(news.type === 'asked' ? news.question.name : news.type)
  }
  const first = ask('first')
  const answers = [first, ask('second')]
  // The throw below makes `waitFor` try again until a question is there. What follows it therefore
  // runs once.
  await vi.waitFor(async () => {
    // A reader of its own, used only to learn the id that the answers need.
    const { value } = await questions.installAsks().next()
    if (value?.type !== 'asked') throw new Error('Nothing is asked')
    void follow()
    // An unknown id must change nothing. The same goes for the second answer to the right id two
    // lines on, or the first result would be false.
    questions.answerExtensionInstall('another', false)
    questions.answerExtensionInstall(value.question.askId, true)
    questions.answerExtensionInstall(value.question.askId, false)
  })
  // Nothing here answers the second question; the queue settles it as false by itself.
  expect(await Promise.all(answers)).toEqual([true, false])
  closing.abort()
  // `follow` starts when the first question is already open, so its name in the list shows that a
  // window that joins late still gets it. The second comes only after the first is settled.
  expect(seen).toEqual(['first', 'settled', 'second', 'settled'])
})

/**
 * `says` is the answer to every question. `packaged` is the manifest inside the package, which a
 * test can make differ from the one that the store page passes.
 */
async function newBrowser(says: boolean, packaged: object = MANIFEST) {
  const folder = mkdtempSync(path.join(tmpdir(), 'extension-asking-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const { bytes, named } = await makePackage({ files: { 'manifest.json': JSON.stringify(packaged) } })
  const asked: Omit<ExtensionQuestion, 'askId'>[] = []
  const browser = createMemoryExtensions()
  // The lifecycle and the asking code must share the same records: `confirmPermissions` looks up
  // what was recorded when the extension was added.
  const shared = {
    extensionsDir: path.join(folder, 'extensions'),
    records: createExtensionRecords(folder),
    webStore: {
      // Any other id gets an empty list, which the asking code reports as a missing package.
      fetchStorePackages: async ([id]: readonly string[]) => (id === ID ? [named] : []),
      downloadStorePackage: () => verifyPackage(bytes, named, storeKey),
    },
  }
  const extensions = createBrowserExtensions({
    ...shared,
    browser: () => browser,
    desktopApps: { checkExtensionConnection: async () => null, desktopAppOf: () => null, openDesktopApp: async () => {} },
    unpinned: { get: () => [], set: () => {} },
  })
  const askWindows = async (question: Omit<ExtensionQuestion, 'askId'>) => {
    // Noted before answering, so that declined questions are counted too.
    asked.push(question)
    return says
  }
  return { ...shared, ...createExtensionAsking({ ...shared, extensions, questions: { askWindows } }), asked, browser }
}

/**
 * The same question is expected from both ways of adding. The package contains nothing but its
 * manifest, so it has no icon either.
 */
const ADD = { kind: 'add', name: 'Notes', icon: null, lines: ['Read and change what you see on a.test'] }
const page = (id = ID, manifest: object = MANIFEST) => ({ id, manifest: JSON.stringify(manifest), name: 'Notes', icon: null })

test('an extension is added from its store page once the person has seen what it may do', async () => {
  const yes = await newBrowser(true)
  expect(await yes.confirmInstall(page())).toEqual({ action: 'allow' })
  expect([yes.asked, yes.browser.list().map(({ id }) => id)]).toEqual([[ADD], [ID]])
  // This has to follow the comparison above: the person is asked before the download, so this
  // attempt adds another entry to `asked`.
  await expect(yes.confirmInstall(page('b'.repeat(32)))).rejects.toThrow('the store has no package for it')
  const no = await newBrowser(false)
  expect([await no.confirmInstall(page()), no.browser.list()]).toEqual([{ action: 'deny' }, []])
  // The page shows `storage` but the package wants `history`. The person has agreed to less, so
  // adding it fails despite the yes.
  const other = await newBrowser(true, { ...MANIFEST, permissions: ['history'] })
  await expect(other.confirmInstall(page())).rejects.toThrow('the package asks for more than its store page said')
})

test('the person is not asked about an extension that can’t run', async () => {
  for (const [manifest, reason] of [
    [{ ...MANIFEST, manifest_version: 2 }, 'made for older browsers'],
    [{ ...MANIFEST, permissions: ['debugger'] }, 'control every page'],
  ] as const) {
    // Both sides get the bad manifest, because `confirmInstall` judges the one from the page and
    // `addByAddress` the one in the package.
    const app = await newBrowser(true, manifest)
    await expect(app.confirmInstall(page(ID, manifest))).rejects.toThrow(reason)
    await expect(app.addByAddress(ID)).rejects.toThrow(reason)
    expect(app.asked).toEqual([])
  }
})

test('the address of a store page is enough to add an extension, but no other address is', async () => {
  const yes = await newBrowser(true)
  expect(await yes.addByAddress(` https://chromewebstore.google.com/detail/notes/${ID}?hl=de `)).toBe(true)
  expect([yes.asked, yes.browser.list().length]).toEqual([[ADD], 1])
  // In turn: a valid id on a foreign host, the right host without an id, and a text that is
  // neither an address nor an id.
  for (const address of [`https://store.test/detail/${ID}`, 'https://chromewebstore.google.com/', 'notes']) {
    await expect(yes.addByAddress(address)).rejects.toThrow('not the address of an extension')
  }
  const no = await newBrowser(false)
  expect([await no.addByAddress(ID), no.browser.list()]).toEqual([false, []])
})

test('a running extension only gets permissions that its manifest names, and only asks for noticeable ones', async () => {
  const app = await newBrowser(true)
  await app.confirmInstall(page())
  // The listed entry carries the folder by which `confirmPermissions` finds the installed version.
  const [extension] = app.browser.list()
  const ask = (asked: object) => app.confirmPermissions(extension!, asked)
  // The manifest doesn't name `history`, and c.test is outside its sites, so both are turned down
  // without a question.
  expect(await ask({ permissions: ['history'] })).toBe(false)
  expect(await ask({ origins: ['https://c.test/*'] })).toBe(false)
  expect(await ask({ permissions: ['alarms'] })).toBe(true)
  // The one question is that from adding. `alarms` was granted silently, as it has no line to
  // show.
  expect(app.asked).toHaveLength(1)
  // x.b.test is covered by the optional pattern for `*.b.test`, so this time the person is asked.
  expect(await ask({ origins: ['https://x.b.test/*'], permissions: ['tabs'] })).toBe(true)
  expect(app.asked[1]).toEqual({
    ...ADD,
    kind: 'allow-more',
    lines: ['Read and change what you see on x.b.test', 'See which pages you visit'],
  })
  // The silent grant is kept and joined with the later one.
  expect(app.records.extensionRecord(ID)?.optional).toEqual({ origins: ['https://x.b.test/*'], permissions: ['alarms', 'tabs'] })
  // `tabs` is already granted, so there is no new line and no third question.
  expect(await ask({ permissions: ['tabs'] })).toBe(true)
  expect(app.asked).toHaveLength(2)
})
