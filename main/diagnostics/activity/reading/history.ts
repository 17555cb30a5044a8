import { setImmediate } from 'node:timers/promises'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../../base/workspace-config.ts'

/** Opening the same thing again within this time doesn't add a row. */
export const HISTORY_REPEAT_MS = 60_000

type Span = { since: number; until: number; limit?: number }
type HistoryRow = Extract<PersonAction, { kind: 'page' | 'file' | 'open-with' | 'download' }>

/** When each thing was last opened, among the rows that are shown. */
type Kept = Map<string, number>

const timeOf = ({ at }: PersonAction) => Date.parse(at)

/**
 * What the person visited, opened and downloaded from `since` to `until`, newest first and without repeats; at most `limit` rows. Which
 * rows are repeats never depends on where a reading begins or ends.
 */
export function history({ limit, since, until }: Span): HistoryRow[] {
  const kept = keptAfter(until)
  if (limit === undefined) return withoutRepeats(readPersonHistory({ since, until }), new Map(kept))
  for (let asked = limit; ; asked *= 2) {
    const rows = readPersonHistory({ limit: asked, since, until })
    const found = withoutRepeats(rows, new Map(kept))
    if (found.length >= limit || rows.length < asked) return found.slice(0, limit)
  }
}

const ROWS_AT_ONCE = 2000

/** Like `history` without a limit, but read in pieces, so that years of history don't block the thread. */
export async function wholeHistory({ since, until }: Omit<Span, 'limit'>): Promise<HistoryRow[]> {
  const found: HistoryRow[] = []
  for (let before = until; ;) {
    const rows = history({ limit: ROWS_AT_ONCE, since, until: before })
    const last = rows.length < ROWS_AT_ONCE ? undefined : rows.at(-1)?.at
    if (last === undefined) return [...found, ...rows]
    // The next piece may contain more rows of the last moment, so it reads that moment again.
    const done = rows.filter(({ at }) => at !== last)
    if (!done.length) return [...found, ...history({ since, until: before })]
    found.push(...done)
    before = Date.parse(last)
    await setImmediate()
  }
}

/**
 * Removes rows that are followed by the same thing within a minute. `rows` are sorted newest first, and `kept` holds what is known about
 * newer ones.
 */
function withoutRepeats(rows: readonly HistoryRow[], kept: Kept = new Map()): HistoryRow[] {
  return rows.filter((row) => {
    const thing = sameness(row)
    const later = kept.get(thing)
    const at = timeOf(row)
    if (later !== undefined && later - at < HISTORY_REPEAT_MS) return false
    kept.set(thing, at)
    return true
  })
}

function sameness(row: HistoryRow): string {
  const place = row.kind === 'page' ? row.url : row.path
  return JSON.stringify([row.kind, place, row.kind === 'open-with' ? row.app : undefined])
}

/** The first row of a page may repeat one on the page before. So this reads on until it is clear which of the newer rows are shown. */
function keptAfter(until: number): Kept {
  for (let reach = 10 * HISTORY_REPEAT_MS; ; reach *= 4) {
    const rows = readPersonHistory({ since: until + 1, until: until + reach })
    const isNear = (row: HistoryRow) => timeOf(row) < until + HISTORY_REPEAT_MS
    const near = new Set(rows.filter(isNear).map(sameness))
    // Something opened again and again can only be judged starting from its newest row: a later one might still change the result.
    const isOpenEnded = rows.some((row) => near.has(sameness(row)) && timeOf(row) > until + reach - HISTORY_REPEAT_MS)
    if (isOpenEnded && until + reach < Date.now()) continue
    const kept: Kept = new Map()
    withoutRepeats(rows, kept)
    return kept
  }
}

/** The history and downloads as stored, newest first. Empty if there are no stores. */
function readPersonHistory(span: Span): HistoryRow[] {
  const { downloads, openings } = hasWorkspaceConfig() ? getWorkspaceConfig() : {}
  const opened: HistoryRow[] = openings?.personHistory(span) ?? []
  const downloaded = downloads?.downloadsBetween(span) ?? []
  if (!downloaded.length) return opened
  return [...opened, ...downloaded].toSorted((one, other) => timeOf(other) - timeOf(one)).slice(0, span.limit)
}
