/*
 * Checks the history store from outside, through the same calls that the program makes: visits,
 * titles and file openings go in, then lists, counts and suggestions are read back. Most tests use
 * a fresh database in memory and pass small numbers as times, so that order and ranges can be
 * worked out by hand. The last two need a real folder, because they look at the bytes on disk and
 * at a database file that already exists.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createHistoryStore, openHistoryStore, type HistoryStore } from './history-store.ts'
import type { Visit } from './page-history.ts'

const DAY_MS = 24 * 60 * 60_000
const EVER = { since: 0, until: Number.MAX_SAFE_INTEGER }

/**
 * The separator is fixed, so that paths are treated alike on each platform.
 */
const emptyStore = () => createHistoryStore(new DatabaseSync(':memory:'), '/')
/**
 * Returns the id of the visit, which setTitle and fromVisit take. Fields in `more` override the
 * defaults of a person following a link.
 */
const visit = (store: HistoryStore, url: string, at: number, more: Partial<Visit> = {}) =>
  store.addVisit({ url, at, actor: 'user', transition: 'link', isClientRedirect: false, ...more })
const urlsOf = (pages: { url: string }[]) => pages.map(({ url }) => url)

test('a page is listed with its own title, even if its address differs by a slash', () => {
  const store = emptyStore()
  const touched = vi.fn<(urls: unknown) => void>()
  store.subscribe('pages', touched)
  const failed = visit(store, 'https://a.test/', 1, { hiddenBy: 'failed' })
  // Only one visit exists by now, so 99 stands for an unknown id. The title of a failed visit is
  // not used: titleOf answers with the fetched one below.
  store.setTitle([failed, 99], 'Not found')
  store.setFetchedTitle('https://a.test', 'Fetched', 1)
  expect(store.titleOf('https://a.test/')).toBe('Fetched')
  const shown = visit(store, 'https://a.test/', 2, { actor: 'agent' })
  store.setTitle([shown, failed], 'Seen')
  store.setTitle([shown], 'Seen')
  // The title seen on a visit to the address with a slash wins over the title fetched for this
  // exact address. Once this address has a visited title of its own, that one wins.
  expect(store.titleOf('https://a.test')).toBe('Seen')
  store.setTitle([visit(store, 'https://a.test', 3)], 'Exact')
  expect(store.titleOf('https://a.test')).toBe('Exact')
  // Eight changes give seven calls, because setting “Seen” again changes nothing.
  expect(touched.mock.calls.flat()).toEqual([
    ['https://a.test/'],
    ['https://a.test/'],
    ['https://a.test'],
    ['https://a.test/'],
    ['https://a.test/'],
    ['https://a.test'],
    ['https://a.test'],
  ])
})

test('deleted history is gone, and agents’ visits stay if only the person’s were to be deleted', () => {
  const store = emptyStore()
  const first = visit(store, 'https://a.test/', 10)
  visit(store, 'https://a.test/', 20, { actor: 'agent' })
  visit(store, 'https://b.test/', 30, { fromVisit: first })
  visit(store, 'file:///home/x.html', 40)
  visit(store, 'https://b.test/x', 50)
  store.setFrequentHidden('https://b.test/', true, 50)
  store.setTitle([first], 'A')
  // The agent's visit at 20 is not counted. The file page counts towards the 4 but has no host to
  // list.
  expect(store.summary()).toEqual({ count: 4, hosts: ['b.test', 'a.test'] })
  expect(store.summary(40)).toEqual({ count: 2, hosts: ['b.test'] })
  store.remove('https://a.test/')
  expect(urlsOf(store.recent())).toEqual(['https://b.test/x', 'file:///home/x.html', 'https://b.test/'])
  // The agent's visit to this address is still there, and the title with it.
  expect(store.titleOf('https://a.test/')).toBe('A')
  expect(store.clear(40)).toEqual({ removed: 2 })
  expect(urlsOf(store.recent())).toEqual(['https://b.test/'])
  // Without a time, agents' visits go too: the 2 are the person's visit at 30 and the agent's at
  // 20.
  expect(store.clear()).toEqual({ removed: 2 })
  expect([store.recent(), store.titleOf('https://a.test/')]).toEqual([[], undefined])
  // Five visits were made before, so a higher id shows that deleted ids are not given out again,
  // even once the history is empty. An old id held as `fromVisit` can't come to mean another
  // visit.
  expect(visit(store, 'https://c.test/', 60, { fromVisit: first })).toBeGreaterThan(5)
})

test('rows of the person’s activity can be read and deleted separately', () => {
  const store = emptyStore()
  const at = (ms: number) => new Date(ms).toISOString()
  store.setTitle([visit(store, 'https://a.test/', 5)], 'A')
  visit(store, 'https://a.test/', 7)
  visit(store, 'https://a.test/', 7, { hiddenBy: 'redirect' })
  store.addFileOpen({ path: '/a.txt', at: 5, via: 'files' })
  store.addFileOpen({ path: '/a.txt', at: 5, via: 'external' })
  store.addFileOpen({ path: '/a.txt', at: 6, via: 'external', app: 'Notes' })
  // At equal times the kind decides, in descending alphabetical order: page, open-with, file. The
  // redirected visit at 7 is left out, and both page rows carry the title because it belongs to
  // the address.
  const rows = [
    { kind: 'page', at: at(7), url: 'https://a.test/', title: 'A' },
    { kind: 'open-with', at: at(6), path: '/a.txt', app: 'Notes' },
    { kind: 'page', at: at(5), url: 'https://a.test/', title: 'A' },
    { kind: 'open-with', at: at(5), path: '/a.txt' },
    { kind: 'file', at: at(5), path: '/a.txt' },
  ]
  expect(store.personHistory(EVER)).toEqual(rows)
  expect(store.personHistory({ since: 5, until: 6, limit: 2 })).toEqual(rows.slice(1, 3))
  // The second row names no app, so it matches only the external opening at 5 that has none. The
  // one by Notes at 6 is in its range but stays.
  expect(
    store.removeOpenings([
      { kind: 'page', url: 'https://a.test/', since: 6, at: 7 },
      { kind: 'open-with', path: '/a.txt', since: 0, at: 9 },
    ]),
  ).toEqual({ removed: 2 })
  expect(store.personHistory(EVER)).toEqual([rows[1], rows[2], rows[4]])
  expect(store.clearFileOpens(6)).toEqual({ removed: 1 })
  // With the opening at 6 deleted, the file's last opening is worked out again from those that
  // remain, which gives 5.
  expect(store.openedFiles()).toEqual([{ path: '/a.txt', openedAt: 5 }])
  expect(store.removeOpenings([{ kind: 'file', path: '/a.txt', since: 5, at: 5 }])).toEqual({ removed: 1 })
  // A file leaves the list with its last opening.
  expect(store.openedFiles()).toEqual([])
})

test('the start page and the address field suggest the pages that the person visits', () => {
  const store = emptyStore()
  const now = 200 * DAY_MS
  // Spreads the visits a millisecond apart from the start of the given day.
  const often = (url: string, times: number, day: number) => {
    for (let time = 0; time < times; time++) visit(store, url, day * DAY_MS + time)
  }
  often('https://news.test/', 5, 190)
  often('https://news.test/today', 3, 199)
  often('https://mail.test/', 4, 191)
  often('https://hidden.test/', 9, 192)
  often('https://kept.test/', 9, 192)
  often('https://old.test/', 9, 5)
  often('https://once.test/', 1, 150)
  visit(store, 'https://typed.test/', 140 * DAY_MS, { transition: 'typed' })
  // Another page of the same host is enough to hide the site. The file address has no host and
  // must be accepted without an error.
  store.setFrequentHidden('https://hidden.test/about', true, now)
  store.setFrequentHidden('file:///x', true, now)
  const { frequent, recent } = store.startPages(['https://kept.test/'], now)
  // A host appears once, so news.test/today has no entry of its own. The page passed in as kept is
  // left out despite its 9 visits, and so is the old one, last visited 195 days before.
  expect(urlsOf(frequent)).toEqual(['https://news.test/', 'https://mail.test/'])
  // Hiding affects the frequent pages only.
  expect(urlsOf(recent)).toContain('https://hidden.test/')
  expect(urlsOf(recent)).not.toContain('https://kept.test/')
  store.setFrequentHidden('https://hidden.test/', false, now)
  expect(urlsOf(store.startPages([], now).frequent)).toContain('https://hidden.test/')
  // Both pages have a single visit, and the typed one is even older, so it is the typing that
  // makes it significant.
  expect(urlsOf(store.significant(undefined, now))).not.toContain('https://once.test/')
  expect(urlsOf(store.significant(undefined, now))).toContain('https://typed.test/')
  expect(store.significant(2, now)).toHaveLength(2)
})

function temporaryFolder() {
  const folder = mkdtempSync(path.join(tmpdir(), 'history-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

test('deleted history is no longer on the disk', () => {
  const browserDir = temporaryFolder()
  const store = openHistoryStore(browserDir)
  // Searches the raw bytes of each file in the folder, so that leftovers in the write-ahead log
  // are found as well. The store stays open meanwhile, since closing it could empty that log.
  const isThere = (text: string) => readdirSync(browserDir).some((name) => readFileSync(path.join(browserDir, name)).includes(text))
  // Times 0 to 19 go to kept.test, 20 to 24 to picked.test and 25 to 299 to lately.test, so each
  // way of deleting below has its own addresses.
  for (let at = 0; at < 300; at++) visit(store, `https://${at < 20 ? 'kept' : at < 25 ? 'picked' : 'lately'}.test/${at}`, at)
  store.addFileOpen({ path: '/private.txt', at: 5, via: 'files' })
  expect(store.startPages([], 300).recent).toHaveLength(8)
  for (let at = 20; at < 24; at++) store.remove(`https://picked.test/${at}`)
  store.removeOpenings([{ kind: 'page', url: 'https://picked.test/24', at: 24, since: 24 }])
  store.clear(25)
  store.clearFileOpens()
  // That kept.test is found proves that the search can see stored text at all.
  expect(['kept.test', 'picked.test', 'lately.test', 'private.txt'].map(isThere)).toEqual([true, false, false, false])
})

test('a history that an earlier build started continues', () => {
  const browserDir = temporaryFolder()
  const earlier = new DatabaseSync(path.join(browserDir, 'history.db'))
  // There are no tables for visits here, so the store has to add its own beside these and leave
  // the existing rows alone.
  earlier.exec(`
    CREATE TABLE files (id INTEGER PRIMARY KEY, path TEXT NOT NULL UNIQUE, open_count INTEGER NOT NULL, last_open INTEGER NOT NULL) STRICT;
    CREATE TABLE file_opens (id INTEGER PRIMARY KEY, file_id INTEGER NOT NULL REFERENCES files (id) ON DELETE CASCADE,
      at INTEGER NOT NULL, via TEXT NOT NULL, app TEXT) STRICT;
    CREATE TABLE fetched_titles (url TEXT PRIMARY KEY, title TEXT NOT NULL, at INTEGER NOT NULL) STRICT;
    INSERT INTO files VALUES (1, '/a.txt', 1, 5);
    INSERT INTO file_opens VALUES (1, 1, 5, 'files', NULL);
    INSERT INTO fetched_titles VALUES ('https://a.test/', 'A', 5);`)
  earlier.close()
  const store = openHistoryStore(browserDir)
  visit(store, 'https://b.test/', 6)
  expect(store.personHistory(EVER)).toMatchObject([{ url: 'https://b.test/' }, { path: '/a.txt' }])
  // The title was stored for the address with a slash and is found without it.
  expect(store.titleOf('https://a.test')).toBe('A')
})
