/*
 * Runs the content blocking against an in-memory desktop and a fake `fetch`, while the engine, its
 * worker thread and its file on disk are real. `setUp` builds one such app, and a test plays a
 * page by sending requests, headers and script messages through the session. The engine arrives
 * some time after blocking is enabled, so tests wait for its effects before they check anything
 * that depends on it.
 */
import { mkdtempSync, rmSync, statSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { guests } from '../../guests/registry.ts'
import { createContentBlocking } from './content-blocking.ts'
import { fetchList } from './content-blocking.ts'

/**
 * The two lists include each other, and the relative paths resolve against the list that names
 * them: `../a.txt` in `sub/b.txt` leads back to the first address. The last line names a scriptlet
 * that the app doesn't know, which must be dropped without harming the rest.
 */
const LISTS: Record<string, string> = {
  'https://lists.test/a.txt': `||ads.test^
||site.test/ad.js$script,redirect=noop.js
||site.test^$csp=script-src 'none'
!#include sub/b.txt`,
  'https://lists.test/sub/b.txt': `!#include ../a.txt
site.test##.banner
##.ad-box
site.test##+js(set, app.ads, false)
site.test##+js(unknown-thing, app.ads)`,
}

/**
 * Passing the folder of an earlier call plays a restart of the app, since the new instance finds
 * the engine stored there. The folder is then removed twice at the end, which `force` allows.
 */
function setUp(folder = mkdtempSync(path.join(tmpdir(), 'blocking-')), now = Date.now) {
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const request = vi.fn<typeof fetch>(async (address) => {
    const text = LISTS[new Request(address).url]
    return new Response(text ?? '', { status: text === undefined ? 404 : 200 })
  })
  // An object, so that a test can flip the setting after `isOn` has been handed over.
  const setting = { isOn: true }
  const desktop = createMemoryDesktop()
  const session = desktop.capabilities.partitions.open('persist:test')
  const lists = () => ['https://lists.test/a.txt']
  const blocking = createContentBlocking({ folder: () => folder, isOn: () => setting.isOn, lists, logger: silentLogger, now, request })
  async function openPage(targetId: string) {
    const window = await desktop.windows.open({ bootValues: {} })
    const guest = await desktop.capabilities.guests.claim(window, targetId)
    // Exemptions are looked up through this shared registry. Without the entry, a guest's id would
    // come out as an empty string and turning blocking off for it would have no effect.
    onTestFinished(guests.add({ contents: guest, entry: { targetId } } as unknown as Parameters<typeof guests.add>[0]))
    return guest
  }
  return { blocking, folder, openPage, request, session, setting }
}

test('lists that include each other are fetched once, and if one fails, all fail', async () => {
  const { request } = setUp()
  const text = await fetchList('https://lists.test/a.txt', new Set(), request)
  expect(text.split('\n')).toContain('site.test##.banner')
  expect(request).toHaveBeenCalledTimes(2)
  await expect(fetchList('https://lists.test/none.txt', new Set(), request)).rejects.toThrow('404 fetching https://lists.test/none.txt')
  // Before the person has signed in to a network, it answers everything itself.
  const signIn = '<!doctype html>\n<title>Guest network</title>'
  // The first answer is caught by its content type, the second by the `<` that its text starts
  // with. Both need a fresh set, because an address already seen returns an empty text without a
  // request.
  for (const type of ['text/html; charset=utf-8', 'text/plain']) {
    request.mockResolvedValueOnce(new Response(signIn, { headers: { 'content-type': type } }))
    await expect(fetchList('https://lists.test/a.txt', new Set(), request)).rejects.toThrow('A web page came')
  }
})

test('ads are blocked in every page, except those of an agent that turned it off, while the person has it on', async () => {
  const { blocking, openPage, session, setting } = setUp()
  const [page, agents] = [await openPage('page'), await openPage('agents')]
  blocking.enableContentBlocking(session)
  // The two scripts are added only once an engine is there, so their presence shows that requests
  // are being judged.
  await vi.waitFor(() => expect(session.scripts).toHaveLength(2))
  const document = 'https://site.test/'
  const ask = async (guest = page, address = 'https://ads.test/x.js', kind: 'script' | 'mainFrame' = 'script') =>
    (await session.request({ guest, address, document, kind })).verdict
  expect([
    await ask(),
    await ask(agents),
    await ask(page, 'https://ads.test/', 'mainFrame'),
    await ask(page, 'https://site.test/a.js'),
  ]).toEqual(['block', 'block', 'pass', 'pass'])
  expect(await ask(page, 'https://site.test/ad.js')).toEqual({ redirect: expect.stringMatching(/^data:application\/javascript;base64,/) })

  // Sent twice to show that existing policies of the same name are neither merged nor replaced.
  // The list's policy comes as a third header.
  const own = { name: 'Content-Security-Policy', value: `script-src * 'unsafe-inline'` }
  expect(session.answer({ guest: page, address: document }, { status: 200, headers: [own, own] })).toEqual([
    own,
    own,
    { name: 'content-security-policy', value: `script-src 'none'` },
  ])

  // The order is that in which blocking registers them.
  const [hides, scriptlets] = session.scripts
  // Of these four messages two get a reply. The first asks for the page in general, the second for
  // the features found. `about:blank` has no host name, and a number as address fails the schema.
  hides.say(page, { address: 'https://www.site.test/' })
  hides.say(page, { address: 'https://www.site.test/', features: { classes: ['ad-box'], ids: [], hrefs: [] } })
  hides.say(page, { address: 'about:blank' })
  hides.say(page, { address: 5 })
  expect(hides.sent.map(({ value }) => value)).toEqual([
    { styles: expect.stringContaining('.banner'), watches: true },
    { styles: expect.stringContaining('.ad-box'), watches: false },
  ])
  // Sent once, because a message with features looks up no scriptlets. The alias `set` has become
  // `set-constant`.
  expect(scriptlets.sent.map(({ value }) => value)).toEqual([[{ name: 'set-constant', args: ['app.ads', 'false'] }]])

  expect(blocking.contentBlocking(['agents'], false)).toEqual({ task: false, workspace: true })
  expect([await ask(agents), await ask()]).toEqual(['pass', 'block'])
  hides.say(agents, { address: document })
  expect(hides.sent).toHaveLength(2)
  expect(blocking.contentBlocking(['agents'], true)).toEqual({ task: true, workspace: true })

  // Flipping the setting doesn't remove the hooks; `settingChanged` does. The engine stays in
  // memory, so blocking works again below without a wait.
  setting.isOn = false
  blocking.settingChanged()
  expect([await ask(), session.scripts, blocking.contentBlocking(['agents'])]).toEqual(['pass', [], { task: false, workspace: false }])
  setting.isOn = true
  blocking.settingChanged()
  expect(await ask()).toBe('block')
})

test('lists that could not be fetched are fetched with a later page, and renewed each week while the app runs', async () => {
  // The loader has no timer and compares times when it is called, so moving this clock and then
  // starting a page is enough.
  let now = Date.now()
  const { blocking, openPage, request, session } = setUp(undefined, () => now)
  const guest = await openPage('page')
  request.mockRejectedValueOnce(new Error('offline'))
  blocking.enableContentBlocking(session)
  await vi.waitFor(() => expect(request).toHaveBeenCalledOnce())
  blocking.pageStarted()
  // Just past the ten minutes that must lie between two attempts.
  now += 11 * 60_000
  expect(request).toHaveBeenCalledOnce()
  blocking.pageStarted()
  const ask = async () =>
    (await session.request({ guest, address: 'https://ads.test/x', document: 'https://site.test', kind: 'image' })).verdict
  await vi.waitFor(async () => expect(await ask()).toBe('block'))
  const { length } = request.mock.calls
  blocking.pageStarted()
  expect(request).toHaveBeenCalledTimes(length)
  // Eight days exceed both the seven that lists stay fresh and the wait between attempts.
  now += 8 * 86_400_000
  blocking.pageStarted()
  await vi.waitFor(() => expect(request.mock.calls.length).toBeGreaterThan(length))
})

test('lists are fetched again after a week, and kept if that fails', async () => {
  const first = setUp()
  const file = path.join(first.folder, 'content-blocking-engine.bin')
  const start = async (ageInDays: number, isOffline = false) => {
    const { blocking, openPage, request, session } = setUp(first.folder)
    const before = Date.now() / 1000 - ageInDays * 86_400
    // The file's modification time tells a new instance when its lists were fetched. `utimesSync`
    // takes seconds, hence the division above. At age 0 there is no file yet.
    if (ageInDays) utimesSync(file, before, before)
    if (isOffline) request.mockRejectedValue(new Error('offline'))
    const guest = await openPage('page')
    blocking.enableContentBlocking(session)
    const ask = async () =>
      (await session.request({ guest, address: 'https://ads.test/x', document: 'https://site.test', kind: 'image' })).verdict
    await vi.waitFor(async () => expect(await ask()).toBe('block'))
    return { request, isOld: () => statSync(file).mtimeMs < Date.now() - 86_400_000 }
  }
  const { isOld } = await start(0)
  // The engine is in use before its file is written, so a blocked request doesn't prove that the
  // file exists. Until then `statSync` throws and the wait goes on.
  await vi.waitFor(() => expect(isOld()).toBe(false))
  expect((await start(2)).request).not.toHaveBeenCalled()
  const offline = await start(8, true)
  await vi.waitFor(() => expect(offline.request).toHaveBeenCalled())
  // The file is replaced only after a successful build, so the failed fetch leaves its old time,
  // and the next start tries again.
  expect(isOld()).toBe(true)
  await start(8)
  await vi.waitFor(() => expect(isOld()).toBe(false))
})
