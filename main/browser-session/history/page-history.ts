import type { DatabaseSync, SQLOutputValue } from 'node:sqlite'
import { inTransaction } from '@tesselwick/workspace/lib/database/workspace-db.ts'
import type { Places } from '../../base/files/moves/move-trail.ts'
import { movedAddress, movedPath } from '../../base/files/moves/moved-path.ts'
import type { HistoryOpening, HistoryPage, HistorySummary, StartPages } from '../../../src/shared/browser/history.ts'

/** How a visit came about. "typed" counts more than the others. */
export type Transition = 'typed' | 'link'
/**
 * Why a visit isn't shown: it was a step of a redirect, the page failed to load, another page replaced it, or it belongs to the app's own
 * sign-in.
 */
export type HiddenBy = 'redirect' | 'failed' | 'replaced' | 'sign-in'

export type Visit = {
  url: string
  /** In milliseconds, like every time here. */
  at: number
  actor: 'user' | 'agent'
  transition: Transition
  isClientRedirect: boolean
  fromVisit?: number | undefined
  status?: number | undefined
  hiddenBy?: HiddenBy | undefined
  /** Earlier visits whose entry in the tab's history this one replaced. They are no longer shown. */
  replaces?: readonly number[] | undefined
}

export type PageHistory = {
  /** Returns the visit's id. */
  addVisit: (visit: Visit) => number
  /** Sets the title for the addresses of these visits. Ignores visits that have been deleted. */
  setTitle: (visits: readonly number[], title: string) => void
  setFavicon: (visits: readonly number[], favicon: string) => void
  /** The known title of a page. Finds it whether or not the address ends in a slash. */
  titleOf: (url: string) => string | undefined
  /** Stores a title that was fetched from the page. */
  setFetchedTitle: (url: string, title: string, at: number) => void
  /** Keeps the visits to pages on this computer when their files move. */
  movePages: (move: Places) => void
  /** Deletes the person's visits to a page. Agents' visits stay. */
  remove: (url: string) => void
  /** Hides a page's whole site from the frequent ones on the start page, or shows it again. */
  setFrequentHidden: (url: string, isHidden: boolean, at: number) => void
  /** Deletes everyone's visits since that time, or all. */
  clear: (since?: number) => { removed: number }
  summary: (since?: number) => HistorySummary
  startPages: (excludedUrls: readonly string[], now: number) => StartPages
  /** Suggestions for the address field: pages that were typed, or visited often or recently, latest first. */
  significant: (limit: number | undefined, now: number) => HistoryPage[]
  /** The person's pages, latest first. */
  recent: (limit?: number) => HistoryPage[]
}

/** The condition for visits in the person's own history. Partial indexes work only with exactly this text. */
export const SHOWN = `actor = 'user' AND hidden_by IS NULL`

// Ids of deleted visits are never reused, since a tab may still refer to them. There are no foreign keys, so that clearing everything is
// fast.
const TABLES = `
  CREATE TABLE IF NOT EXISTS urls (
    id INTEGER PRIMARY KEY,
    url TEXT NOT NULL UNIQUE,
    title TEXT,
    favicon TEXT,
    visit_count INTEGER NOT NULL DEFAULT 0,
    typed_count INTEGER NOT NULL DEFAULT 0,
    last_visit INTEGER
  ) STRICT;
  CREATE TABLE IF NOT EXISTS visits (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    url_id INTEGER NOT NULL,
    at INTEGER NOT NULL,
    actor TEXT NOT NULL,
    transition TEXT NOT NULL,
    client_redirect INTEGER NOT NULL,
    from_visit INTEGER,
    status INTEGER,
    hidden_by TEXT
  ) STRICT;
  CREATE TABLE IF NOT EXISTS fetched_titles (url TEXT PRIMARY KEY, title TEXT NOT NULL, at INTEGER NOT NULL) STRICT;
  CREATE TABLE IF NOT EXISTS frequent_hidden (host TEXT PRIMARY KEY, at INTEGER NOT NULL) STRICT;
  CREATE INDEX IF NOT EXISTS urls_by_last_visit ON urls (last_visit);
  CREATE INDEX IF NOT EXISTS urls_by_visit_count ON urls (visit_count);
  CREATE INDEX IF NOT EXISTS visits_by_url ON visits (url_id);
  CREATE INDEX IF NOT EXISTS visits_by_time ON visits (at);
  CREATE INDEX IF NOT EXISTS visits_by_origin ON visits (from_visit);
  CREATE INDEX IF NOT EXISTS shown_visits ON visits (url_id, at, transition) WHERE ${SHOWN};
`

const TALLY = `
  UPDATE urls SET (visit_count, typed_count, last_visit) =
    (SELECT count(*), count(*) FILTER (WHERE transition = 'typed'), max(at) FROM visits WHERE url_id = urls.id AND ${SHOWN})`

const PAGE = 'SELECT url, title, favicon, last_visit FROM urls'
const DAY_MS = 24 * 60 * 60_000
const SIGNIFICANT_DAYS = 3
const SIGNIFICANT_VISITS = 4
const START_PAGES = 8
const FREQUENT_VISITS = 2
const FREQUENT_DAYS = 90

/** `changed` is called after each change with the affected addresses, or without any if all may be affected. */
export function createPageHistory(database: DatabaseSync, changed: (urls?: readonly string[]) => void) {
  database.exec(TABLES)
  const addressRow = database.prepare('INSERT INTO urls (url) VALUES (?) ON CONFLICT (url) DO UPDATE SET url = excluded.url RETURNING id')
  // The visit that led here may have been deleted meanwhile.
  const insertVisit = database.prepare(`
    INSERT INTO visits (url_id, at, actor, transition, client_redirect, from_visit, status, hidden_by)
    VALUES (?, ?, ?, ?, ?, (SELECT id FROM visits WHERE id = ?), ?, ?) RETURNING id`)
  const hideVisit = database.prepare('UPDATE visits SET hidden_by = ? WHERE id = ? AND hidden_by IS NULL RETURNING url_id')
  const tally = database.prepare(`${TALLY} WHERE id = ? RETURNING url`)
  const detach = database.prepare('UPDATE visits SET from_visit = NULL WHERE from_visit = ?')
  const dropUnvisited = database.prepare('DELETE FROM urls WHERE id = ? AND NOT EXISTS (SELECT 1 FROM visits WHERE url_id = urls.id)')
  const localPages = database.prepare(`SELECT id, url FROM urls WHERE url >= 'file:' AND url < 'file;'`)
  const moveVisits = database.prepare('UPDATE visits SET url_id = ? WHERE url_id = ?')
  const takeLooks = database.prepare('UPDATE urls SET (title, favicon) = (SELECT title, favicon FROM urls WHERE id = :from) WHERE id = :to')
  const giveOnce = (column: 'favicon' | 'title') =>
    database.prepare(`
      UPDATE urls SET ${column} = :text WHERE id = (SELECT url_id FROM visits WHERE id = :visit) AND ${column} IS NOT :text RETURNING url`)
  const give = { title: giveOnce('title'), favicon: giveOnce('favicon') }
  const seenTitle = database.prepare(`
    SELECT title FROM urls WHERE url IN (:url, :twin) AND title <> ''
      AND EXISTS (SELECT 1 FROM visits WHERE url_id = urls.id AND hidden_by IS NULL)
    ORDER BY url = :url DESC LIMIT 1`)
  const fetchedTitle = database.prepare('SELECT title FROM fetched_titles WHERE url IN (:url, :twin) ORDER BY url = :url DESC LIMIT 1')
  const keepTitle = database.prepare('INSERT OR REPLACE INTO fetched_titles (url, title, at) VALUES (?, ?, ?)')
  const recent = database.prepare(`${PAGE} WHERE last_visit IS NOT NULL ORDER BY last_visit DESC, id DESC LIMIT ?`)
  const significant = database.prepare(`
    ${PAGE} WHERE last_visit IS NOT NULL AND (typed_count > 0 OR visit_count >= ${SIGNIFICANT_VISITS} OR last_visit >= ?)
    ORDER BY last_visit DESC, id DESC LIMIT ?`)
  const frequent = database.prepare(`
    ${PAGE} WHERE visit_count >= ${FREQUENT_VISITS} AND last_visit >= ? ORDER BY visit_count DESC, last_visit DESC`)

  function giveAll(column: keyof typeof give, visits: readonly number[], text: string) {
    const touched: string[] = []
    inTransaction(database, () => {
      for (const visit of visits) {
        const row = give[column].get({ text, visit })
        if (row) touched.push(String(row.url))
      }
    })
    if (touched.length) changed(touched)
  }

  /** Deletes visits and everything that only they refer to. Returns how many visits there were. Call it within a transaction. */
  function forget(which: string, ...values: (number | string)[]): number {
    const gone = database.prepare(`DELETE FROM visits WHERE ${which} RETURNING id, url_id`).all(...values)
    for (const { id } of gone) detach.run(Number(id))
    for (const address of new Set(gone.map(({ url_id: id }) => Number(id)))) if (!dropUnvisited.run(address).changes) tally.get(address)
    return gone.length
  }

  const pages: PageHistory = {
    addVisit({ actor, at, fromVisit, hiddenBy, isClientRedirect, replaces = [], status, transition, url }) {
      const touched: string[] = []
      let visit = 0
      const recount = (address: number) => touched.push(String(tally.get(address)?.url))
      inTransaction(database, () => {
        const address = Number(addressRow.get(url)?.id)
        const row = insertVisit.get(
          address,
          at,
          actor,
          transition,
          isClientRedirect ? 1 : 0,
          fromVisit ?? null,
          status ?? null,
          hiddenBy ?? null,
        )
        visit = Number(row?.id)
        recount(address)
        for (const replaced of replaces) {
          const hidden = hideVisit.get(isClientRedirect ? 'redirect' : 'replaced', replaced)
          if (hidden) recount(Number(hidden.url_id))
        }
      })
      changed(touched)
      return visit
    },
    setTitle: (visits, title) => giveAll('title', visits, title),
    setFavicon: (visits, favicon) => giveAll('favicon', visits, favicon),
    titleOf(url) {
      const names = { url, twin: urlWithOtherEnding(url) }
      return (seenTitle.get(names) ?? fetchedTitle.get(names))?.title as string | undefined
    },
    setFetchedTitle(url, title, at) {
      keepTitle.run(url, title, at)
      changed([url])
    },
    movePages(move) {
      const moved = localPages.all().flatMap((row) => {
        const [id, url] = [Number(row.id), String(row.url)]
        const now = movedAddress(url, (place) => movedPath(place, move))
        return now === url ? [] : [{ id, now, url }]
      })
      if (!moved.length) return
      inTransaction(database, () => {
        for (const { id, now } of moved) {
          // An earlier page may have had the new address.
          const there = Number(addressRow.get(now)?.id)
          moveVisits.run(there, id)
          takeLooks.run({ from: id, to: there })
          dropUnvisited.run(id)
          tally.get(there)
        }
      })
      changed(moved.flatMap(({ now, url }) => [url, now]))
    },
    remove(url) {
      let isKnown = false
      inTransaction(database, () => {
        database.prepare('DELETE FROM fetched_titles WHERE url = ?').run(url)
        const address = database.prepare('SELECT id FROM urls WHERE url = ?').get(url)
        if (!address) return
        isKnown = true
        forget(`url_id = ? AND actor = 'user'`, Number(address.id))
      })
      if (isKnown) changed([url])
    },
    setFrequentHidden(url, isHidden, at) {
      const host = hostOf(url)
      if (!host) return
      if (isHidden) database.prepare('INSERT OR REPLACE INTO frequent_hidden (host, at) VALUES (?, ?)').run(host, at)
      else database.prepare('DELETE FROM frequent_hidden WHERE host = ?').run(host)
      changed()
    },
    clear(since) {
      let removed = 0
      inTransaction(database, () => {
        if (since === undefined) {
          removed = Number(database.prepare('DELETE FROM visits').run().changes)
          database.exec('DELETE FROM urls')
        } else removed = forget('at >= ?', since)
        for (const table of ['fetched_titles', 'frequent_hidden']) database.prepare(`DELETE FROM ${table} WHERE at >= ?`).run(since ?? 0)
      })
      changed()
      return { removed }
    },
    summary(since) {
      // A time range is read entirely from an index.
      const visited =
        since === undefined
          ? database.prepare('SELECT url, visit_count AS visits FROM urls WHERE visit_count > 0').all()
          : database
              .prepare(`
                SELECT url, visits FROM urls JOIN
                  (SELECT url_id, count(*) AS visits FROM visits INDEXED BY shown_visits WHERE ${SHOWN} AND at >= ? GROUP BY url_id)
                ON urls.id = url_id`)
              .all(since)
      const ofOrigin = Map.groupBy(visited, ({ url }) => /^[^/]*\/\/[^/?#]*/.exec(String(url))?.[0] ?? '')
      const visitsOf = new Map<string, number>()
      // Many pages share few sites, and parsing an address is slow.
      for (const [origin, pages] of ofOrigin) {
        const host = hostOf(origin)
        if (host)
          visitsOf.set(
            host,
            pages.reduce((sum, { visits }) => sum + Number(visits), visitsOf.get(host) ?? 0),
          )
      }
      const hosts = Array.from(visitsOf).toSorted(([a, ofA], [b, ofB]) => ofB - ofA || a.localeCompare(b))
      return { count: visited.length, hosts: hosts.map(([host]) => host) }
    },
    startPages(excludedUrls, now) {
      const excluded = new Set(excludedUrls)
      const hidden = new Set(
        database
          .prepare('SELECT host FROM frequent_hidden')
          .all()
          .map(({ host }) => host),
      )
      const sites = new Set<string>()
      return {
        recent: firstOf(recent.iterate(-1), ({ url }) => !excluded.has(url)),
        // Only one page per site, since a single site could otherwise fill all places.
        frequent: firstOf(frequent.iterate(now - FREQUENT_DAYS * DAY_MS), ({ url }) => {
          const host = hostOf(url)
          if (excluded.has(url) || hidden.has(host) || sites.has(host || url)) return false
          sites.add(host || url)
          return true
        }),
      }
    },
    significant: (limit = -1, now) => significant.all(now - SIGNIFICANT_DAYS * DAY_MS, limit).map(pageOf),
    recent: (limit = -1) => recent.all(limit).map(pageOf),
  }

  return {
    pages,
    /** Deletes the person's visits that these rows represent. Call it within a transaction. */
    removeVisits: (openings: readonly Extract<HistoryOpening, { kind: 'page' }>[]): number =>
      openings.reduce(
        (sum, { at, since, url }) =>
          sum + forget(`url_id = (SELECT id FROM urls WHERE url = ?) AND ${SHOWN} AND at BETWEEN ? AND ?`, url, since, at),
        0,
      ),
  }
}

/** The other spelling of a page's address, with or without a slash at the end. */
export const urlWithOtherEnding = (url: string): string => (url.endsWith('/') ? url.slice(0, -1) : `${url}/`)

const hostOf = (url: string) => URL.parse(url)?.hostname ?? ''

type Row = Record<string, SQLOutputValue>
const pageOf = ({ favicon, last_visit: visitedAt, title, url }: Row): HistoryPage => ({
  url: String(url),
  ...(typeof title === 'string' && title && { title }),
  ...(typeof favicon === 'string' && favicon && { favicon }),
  visitedAt: Number(visitedAt),
})

function firstOf(rows: Iterable<Row>, isWanted: (page: HistoryPage) => boolean): HistoryPage[] {
  const found: HistoryPage[] = []
  for (const row of rows) {
    const page = pageOf(row)
    if (isWanted(page)) found.push(page)
    if (found.length === START_PAGES) break
  }
  return found
}
