import { existsSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { getAttributeSync } from '@napi-rs/xattr'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DownloadRecord } from '../../../src/shared/browser/downloads.ts'
import { isMarkedAsDownloaded } from '../../files/page-contents.ts'
import { createEntry } from '../../guests/guest-entry.ts'
import { presses } from '../../guests/presses.ts'
import type { GuestRecord } from '../../guests/registry.ts'
import type { AskToOpenServices } from '../links/external-app-links.ts'
import { applyDownloadBehavior } from './agent-downloads.ts'
import { createAskForDownloads } from './ask-for-downloads.ts'
import { createAskedSaves } from './asked-saves.ts'
import { availableFilename } from '../../base/files/available-filename.ts'
import { createDownloadList, getDownloadsStore, type DownloadOrigin } from './download-list.ts'
import { downloadPlace, freePlaceIn } from './download-place.ts'
import { markDownloaded } from './mark-downloaded.ts'
import { routeGuestDownloads } from './route-guest-downloads.ts'

const temporaryFolder = () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'downloads-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

async function start({ chosen, kept = [] }: { chosen?: string | Error; kept?: DownloadRecord[] } = {}) {
  const folder = temporaryFolder()
  const agentFolder = path.join(folder, 'agent')
  const { partitions } = createMemoryDesktop().capabilities
  const session = partitions.open('pages')
  const store = getDownloadsStore(path.join(folder, 'data'))
  if (kept.length) store.set('downloads', kept)
  const ended = vi.fn<(entry: DownloadRecord, origin: DownloadOrigin) => void>()
  const list = createDownloadList({ ended, logger: silentLogger, store })
  const askedSaves = createAskedSaves()
  const contents = { targetId: 'contents' } as Guest
  const entry = Object.assign(createEntry('tab', 'window'), { shown: true })
  const record: GuestRecord = { contents, entry, committed: true, documents: new Map(), htmlFullScreen: false, wasScrolled: false }
  const told: unknown[] = []
  entry.eventListeners.add((method, params) => told.push([method, params]))
  const records = new Map([[contents.targetId, record]])
  const marked = vi.fn<(file: string, address: string) => Promise<void>>(async () => {})
  const ask = vi.fn<AskToOpenServices['ask']>(async () => ({ button: 'Allow' }))
  const becameDownload = vi.fn<(targetId: string) => void>()
  routeGuestDownloads(session, {
    askedSaves,
    async chooseSavePath() {
      if (chosen instanceof Error) throw chosen
      return chosen
    },
    folder: async () => path.join(folder, 'Downloads'),
    guests: records,
    list: () => list,
    logger: silentLogger,
    markDownloaded: marked,
    mayDownload: createAskForDownloads({ ask }).mayDownload,
    pageBecameDownload: becameDownload,
    refusesFile: async (_, address) => address.includes('closed'),
  })
  const download = (address = 'https://site.test/a.pdf', guest: Guest | undefined = contents) => session.startDownload({ address, guest })
  const press = () => presses.note('tab', { by: 'person', at: Date.now() })
  onTestFinished(() => presses.forget('tab'))
  const allow = (at?: number) => applyDownloadBehavior(entry, { behavior: 'allowAndName', downloadPath: agentFolder }, at)
  const seen = { ask, becameDownload, ended, marked, told }
  return { ...seen, agentFolder, allow, askedSaves, contents, download, entry, folder, list, press, record, records, store }
}

test('the person’s downloads go to their folder with a free name and to their list, even after a restart', async () => {
  const { download, ended, folder, list, marked, store, told } = await start()
  const [one, other] = await Promise.all([download(), download()])
  expect([one.place, other.place]).toEqual(['a.pdf', 'a-2.pdf'].map((name) => path.join(folder, 'Downloads', name)))
  one.move({ receivedBytes: 5, totalBytes: 9 })
  expect(list.all()).toMatchObject([{ state: 'progressing' }, { path: one.place, receivedBytes: 5, totalBytes: 9 }])
  one.move({ state: 'completed', receivedBytes: 9 })
  await vi.waitFor(() => expect(marked).toHaveBeenCalledExactlyOnceWith(one.place, one.address))
  expect(told).toEqual([])
  const theirs = expect.objectContaining({ path: one.place, state: 'completed' }) as DownloadRecord
  expect(ended.mock.calls).toEqual([[theirs, { targetId: 'tab', windowId: 'window' }]])

  // The app ends in the middle of the other download.
  const again = createDownloadList({ logger: silentLogger, store })
  expect(again.all().map(({ path: place, state }) => [place, state])).toEqual([
    [other.place, 'failed'],
    [one.place, 'completed'],
  ])
  await vi.waitFor(() => expect(existsSync(other.place!)).toBe(false))
})

test.runIf(process.platform === 'linux')(
  'a downloaded page is known as one wherever it is moved, and its mark holds no login',
  async () => {
    const folder = temporaryFolder()
    const [page, moved] = ['page.html', 'moved.html'].map((name) => path.join(folder, name))
    writeFileSync(page, '')
    expect(await isMarkedAsDownloaded(page)).toBe(false)
    await markDownloaded(page, 'https://me:secret@site.test/page?token=secret')
    renameSync(page, moved)
    expect(await isMarkedAsDownloaded(moved)).toBe(true)
    expect(getAttributeSync(moved, 'user.xdg.origin.url')?.toString()).toBe('https://site.test')
  },
)

test('an agent gets the one download that it requested, in its own folder, and the person’s downloads stay theirs', async () => {
  const { agentFolder, allow, download, entry, list, record, told } = await start()
  allow()
  const its = await download()
  expect(its.place).toBe(path.join(agentFolder, its.id))
  expect(entry.downloadsRunning).toBe(1)
  // The page requests the next download before the first has ended.
  allow()
  its.move({ state: 'completed', receivedBytes: 7 })
  const progress = { guid: its.id, receivedBytes: 7, state: 'completed', totalBytes: 7 }
  await vi.waitFor(() => expect(told.at(-1)).toEqual(['Page.downloadProgress', progress]))
  expect(entry).toMatchObject({ authorizedDownloadPath: agentFolder, downloadsRunning: 0 })
  expect(list.all()).toEqual([])

  record.userInputAt = Date.now() + 10
  expect((await download()).place).toMatch(/Downloads\/a\.pdf$/)
  expect(told).toHaveLength(2)

  allow(Date.now() + 1000)
  const next = await download()
  next.move({ state: 'completed' })
  expect(entry.authorizedDownloadPath).toBeNull()
  expect((await download()).place).toMatch(/Downloads\/a-2\.pdf$/)
})

test('a page that was replaced in the meantime reports nothing to its old agent, and forbidden downloads are refused', async () => {
  const { allow, contents, download, list, records, told } = await start()
  allow()
  const its = await download()
  records.delete(contents.targetId)
  its.move({ state: 'completed' })
  expect((await download()).place).toBeUndefined()
  expect([told.length, list.all().length]).toEqual([1, 0])

  const other = await start()
  other.allow()
  expect((await other.download('file:///closed/a.txt')).progress().state).toBe('canceled')
  expect(other.told.at(-1)).toMatchObject(['Page.downloadProgress', { state: 'canceled' }])
})

test('the person chooses where a picture goes, and a tab without a page closes if its address was a file', async () => {
  const chosen = path.join(temporaryFolder(), 'cat.png')
  const { askedSaves, becameDownload, contents, download, list, record } = await start({ chosen })
  const forget = askedSaves.noteAskedSave(contents.targetId, 'https://site.test/dog')
  forget()
  askedSaves.noteAskedSave(contents.targetId, 'https://site.test/cat')
  expect((await download('https://site.test/dog')).place).not.toBe(chosen)
  const saved = await download('https://site.test/cat')
  expect([saved.place, list.all()[0]?.path, becameDownload.mock.calls.length]).toEqual([chosen, chosen, 0])
  record.committed = false
  await download('https://site.test/cat')
  expect(becameDownload).toHaveBeenCalledExactlyOnceWith('tab')
  expect(list.all()[0]?.path).toMatch(/Downloads\/cat$/)

  const { askedSaves: asked, contents: page, ...cancelled } = await start()
  asked.noteAskedSave(page.targetId, 'https://site.test/cat')
  await cancelled.download('https://site.test/cat')
  expect(cancelled.list.all()).toMatchObject([{ path: null, state: 'canceled' }])

  // The system may have no file dialog.
  const unasked = await start({ chosen: new Error('No such program') })
  unasked.askedSaves.noteAskedSave(unasked.contents.targetId, 'https://site.test/cat')
  expect((await unasked.download('https://site.test/cat')).place).toMatch(/Downloads\/cat$/)
})

test('one press in a page covers one download, and for more the person is asked once for each site', async () => {
  const { allow, ask, download, entry, press } = await start()
  entry.shown = false
  expect((await download()).place).toBeUndefined()
  expect(ask).not.toHaveBeenCalled()
  entry.shown = true
  ask.mockResolvedValueOnce({ button: 'Don’t Allow' })
  press()
  expect((await download()).place).toMatch(/a\.pdf$/)
  expect(ask).not.toHaveBeenCalled()
  const more = Array.from({ length: 9 }, (_, index) => download(`https://cdn${index}.site.test/b.pdf`))
  expect((await Promise.all(more)).map(({ place }) => place)).toEqual(more.map(() => undefined))
  expect(ask).toHaveBeenCalledExactlyOnceWith(expect.anything(), expect.objectContaining({ message: 'Let site.test download more files?' }))
  press()
  expect((await download()).place).toMatch(/a-2\.pdf$/)
  expect((await download('https://other.example/c.pdf')).place).toMatch(/c\.pdf$/)
  expect((await download('https://other.example/c.pdf')).place).toMatch(/c-2\.pdf$/)
  expect(ask).toHaveBeenCalledTimes(2)
  allow()
  expect((await download()).place).toMatch(/agent/)
})

const ended = (id: string, rest: Partial<DownloadRecord> = {}): DownloadRecord => ({
  id,
  filename: id,
  path: `/d/${id}`,
  url: `https://site.test/${id}?key=secret`,
  receivedBytes: 1,
  totalBytes: 1,
  startedAt: 1,
  endedAt: 10,
  state: 'completed',
  ...rest,
})

test('a download that failed because the disk is full says so, also after a restart', async () => {
  const { download, ended, store } = await start()
  const film = await download()
  film.move({ state: 'failed', isDiskFull: true })
  const full = expect.objectContaining({ state: 'failed', isDiskFull: true }) as DownloadRecord
  expect([ended.mock.lastCall?.[0], ...createDownloadList({ logger: silentLogger, store }).all()]).toEqual([full, full])
})

test('the list keeps a thousand downloads, and deleting activity removes finished ones from it, but never a running one', async () => {
  const { download, list } = await start({ kept: Array.from({ length: 1000 }, (_, index) => ended(`f${index}`)) })
  const running = await download()
  expect([list.all().length, list.all().at(-1)?.id]).toEqual([1000, 'f998'])
  const at = { at: Infinity, since: 0 }
  list.removeDownloadsAt([
    { ...at, path: running.place! },
    { path: '/d/f0', at: 9, since: 9 },
    { path: '/d/f1', at: 10, since: 10 },
  ])
  expect([list.all().length, list.all()[1]?.id, list.all()[2]?.id]).toEqual([999, 'f0', 'f2'])
  await list.loseTransfers()
  expect(list.all()[0]?.state).toBe('failed')
})

test('activity only shows finished files, without the signatures of their links', async () => {
  const kept = [
    ended('a', { endedAt: 5 }),
    ended('b', { endedAt: 6, url: 'data:text/plain,x' }),
    ended('c', { state: 'canceled', endedAt: 6 }),
    ended('d', { path: null }),
    ended('e', { endedAt: 99 }),
  ]
  const { list } = await start({ kept })
  expect(list.downloadsBetween({ since: 5, until: 10 })).toEqual([
    { at: new Date(6).toISOString(), kind: 'download', path: '/d/b' },
    { at: new Date(5).toISOString(), kind: 'download', path: '/d/a', url: 'https://site.test/a' },
  ])
  expect(list.downloadsBetween({ since: 5, until: 10, limit: 1 })).toHaveLength(1)
})

test('a finished download takes the place of no file that came there meanwhile, and is kept if its folder has gone', async () => {
  const folder = temporaryFolder()
  const [taken, own] = [path.join(folder, 'taken'), path.join(folder, 'Downloads')]
  const places = []
  for (const name of ['a.bin', 'b.bin', 'c.bin']) {
    places.push(await downloadPlace(await freePlaceIn(taken, name), async () => own))
    writeFileSync(path.join(folder, name), 'done')
  }
  const [a, b, c] = places
  writeFileSync(a.path, 'Notes')
  expect(await a.put(path.join(folder, 'a.bin'))).toBe(path.join(taken, 'a-2.bin'))
  expect(await b.put(path.join(folder, 'b.bin'))).toBe(path.join(taken, 'b.bin'))
  renameSync(taken, `${taken} away`)
  expect(await c.put(path.join(folder, 'c.bin'))).toBe(path.join(own, 'c.bin'))
  const texts = ['taken away/a.bin', 'taken away/a-2.bin', 'taken away/b.bin', 'Downloads/c.bin'].map((name) =>
    readFileSync(path.join(folder, name), 'utf8'),
  )
  expect(texts).toEqual(['Notes', 'done', 'done', 'done'])
})

test('a name that is taken gets a number before its extension', async () => {
  const folder = temporaryFolder()
  for (const name of ['a.tar.gz', 'a.tar-2.gz', 'read me']) writeFileSync(path.join(folder, name), '')
  expect([await availableFilename(folder, 'a.tar.gz'), await availableFilename(folder, 'read me')]).toEqual(['a.tar-3.gz', 'read me-2'])
  expect(readdirSync(folder)).toHaveLength(5)
})
