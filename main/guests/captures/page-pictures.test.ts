/*
 * Checks which page pictures are returned, stored and deleted, using an in-memory desktop and a
 * real temporary folder. Each test gets its own folder, tab entries and set of kept tabs from a
 * shared setup. Building the pictures object again on that same folder stands for a restart, since
 * only the files carry over. Pictures arrive when a test releases them, which makes the order of
 * late results exact.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test } from 'vitest'
import { createEntry, type GuestEntry } from '../guest-entry.ts'
import { createPagePictures } from './page-pictures.ts'

async function start() {
  const folder = mkdtempSync(path.join(tmpdir(), 'pictures-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const { capabilities, windows } = createMemoryDesktop()
  const window = await windows.open({ bootValues: {} })
  const entries = new Map<string, GuestEntry>()
  const kept = new Set<string>()
  const openWindows = ['one', 'two']
  const make = () =>
    createPagePictures({
      entryOf: (id) => entries.get(id),
      folder: () => folder,
      isKeptTab: (key) => kept.has(key),
      openWindows: () => openWindows,
      logger: silentLogger,
    })
  /** A page whose pictures arrive when the test says so. */
  async function page(id: string, address: string) {
    await capabilities.guests.claim(window, id)
    const guest = capabilities.guests.of(id)!
    await guest.load(address)
    const drawn: ((text: string) => void)[] = []
    // Each request adds its own resolver, so `drawn[n]` answers the request with index n on this
    // guest. Latin-1 turns each character into one byte, which keeps the two leading bytes intact;
    // the address comment is inserted right after them.
    guest.smallPicture = () => new Promise((resolve) => drawn.push((text) => resolve(Buffer.from(`\xff\xd8${text}`, 'latin1'))))
    const entry = { ...createEntry(id, window.id), guestContents: guest }
    entries.set(id, entry)
    return { drawn, entry, guest }
  }
  return { entries, files: () => readdirSync(folder).toSorted(), folder, kept, make, page }
}
/**
 * The returned URL holds the picture as it was captured. The address comment is added only to the
 * file.
 */
const pictured = (text: string) => `data:image/jpeg;base64,${Buffer.from(`\xff\xd8${text}`, 'latin1').toString('base64')}`

test('a late picture never replaces a newer one, or shows a page that has moved on', async () => {
  const { files, make, page } = await start()
  const { drawn: drawnBefore, entry } = await page('a', 'http://site.test/')
  const { drawn, guest } = await page('b', 'http://site.test/')
  const pictures = make()
  const ask = () => pictures.take({ key: 'a', targetId: 'a', page: 'http://site.test/' }, 'one')
  // The request reaches `smallPicture` before `ask` returns, so this one is bound to the first
  // guest even though the entry gets another guest next.
  const early = ask()
  // The tab was moved to another window.
  entry.guestContents = guest
  const late = ask()
  drawn[0]!('new')
  expect(await late).toEqual({ page: 'http://site.test/', url: pictured('new') })
  // The entry and the address still match here. It is the capture number that rejects this
  // picture: 1 is lower than the stored 2.
  drawnBefore[0]!('old')
  expect(await early).toBeNull()

  // Both requests are for the same guest, so the second starts only when the first has settled.
  // `drawn[2]` doesn't exist before that.
  const [left, closed] = [ask(), ask()]
  await pictures.forget(['a'], 'one')
  drawn[1]!('closed')
  expect([await left, files()]).toEqual([null, []])
  await guest.go('http://site.test/next')
  drawn[2]!('elsewhere')
  expect([await closed, files()]).toEqual([null, []])
})

test('a tab’s page has its picture after a restart, before it is loaded, and without waking it', async () => {
  const { entries, folder, make, page } = await start()
  // The address goes into the file as UTF-8. The ä takes two bytes, so the comment's length must
  // count bytes, not characters, for the address to read back equal.
  const { drawn, entry } = await page('a', 'http://site.test/ä')
  const ask = { key: 'a', targetId: 'a', page: 'http://site.test/ä' }
  const taken = make().take(ask, 'one')
  drawn[0]!('picture')
  await taken
  entry.asleep = true
  const after = make()
  expect((await after.take(ask, 'one'))?.page).toBe('http://site.test/ä')
  entries.clear()
  expect((await make().take(ask, 'one'))?.url).toContain('data:image/jpeg;base64,')
  // The picture held for this tab is of another address, so it isn't returned.
  expect(await after.take({ ...ask, page: 'http://site.test/b' }, 'one')).toBeNull()
  writeFileSync(path.join(folder, 'b.jpg'), 'damaged')
  expect(await after.take({ ...ask, key: 'b' }, 'one')).toBeNull()
})

test('a starting window only removes pictures of tabs that no window has', async () => {
  const { files, folder, kept, make } = await start()
  const pictures = make()
  // The files are empty, so no address can be read from them. Only their names matter in this
  // test.
  for (const file of ['a.jpg', 'b.jpg', 'c.jpg', 'd.jpg', 'a.jpg.3.partial']) writeFileSync(path.join(folder, file), '')
  kept.add('c')
  // Even a request that returns null records that window two has tab b, and this is what protects
  // `b.jpg` below.
  await pictures.take({ key: 'b', targetId: 'b', page: '' }, 'two')
  await pictures.keepOnly(['a'], 'one')
  expect(files()).toEqual(['a.jpg', 'b.jpg', 'c.jpg'])
  await pictures.take({ key: 'a', targetId: 'a', page: '' }, 'two')
  // Tab a stays because window two has asked for it. Tab c goes although it is in `kept`, because
  // `forget` looks only at open windows.
  await pictures.forget(['a', 'c'], 'one')
  expect(files()).toEqual(['a.jpg', 'b.jpg'])
})
