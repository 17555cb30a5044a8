import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import { z } from 'zod'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import { catchUpActivity, COLUMNS, openStore, SELECT_ROW } from './activity-index.ts'
import { ActivityRowSchema, type ActivityRow } from './activity-row.ts'
import { activityFiles } from './month-files.ts'

/** The fields by which requests can be filtered, apart from their time. */
const ACTIVITY_FACETS = ['status', 'kind', 'purpose', 'chatId', 'surface', 'connectionType', 'modelRequested', 'device'] as const
type ActivityFacet = (typeof ACTIVITY_FACETS)[number]

const ActivityFilterSchema = z.object({
  ...(Object.fromEntries(ACTIVITY_FACETS.map((facet) => [facet, z.array(z.string()).optional()])) as Record<
    ActivityFacet,
    z.ZodOptional<z.ZodArray<z.ZodString>>
  >),
  /** The range of time in milliseconds: `since` is included, `until` isn't. */
  since: z.number().optional(),
  until: z.number().optional(),
})
type ActivityFilter = z.infer<typeof ActivityFilterSchema>

const ActivitySortSchema = z.object({ column: ActivityRowSchema.keyof(), direction: z.enum(['asc', 'desc']) })
export type ActivitySort = z.infer<typeof ActivitySortSchema>

type Page = { filter?: ActivityFilter; limit: number; offset?: number; sort?: ActivitySort }
/** The last row of a page. The next page continues with older rows. */
export type ActivityPlace = Pick<ActivityRow, 'id' | 'startedAt'>

/**
 * One page of the requests that match the filter. Rows without a value in the sorted column come last. Without `sort`, the newest come
 * first.
 */
export async function listActivity({ filter = {}, limit, offset = 0, sort }: Page): Promise<ActivityRow[]> {
  if (!sort && !offset) return listNewestActivity({ filter, limit })
  const database = openStore()
  if (!database) return []
  await catchUpActivity(database, await activityFiles(getWorkspaceConfig().rootDir))
  const { column, direction } = sort ?? { column: 'startedAt', direction: 'desc' }
  const sorted = COLUMNS[column]
  const way = direction === 'asc' ? 'ASC' : 'DESC'
  return read(database, filter, `${sorted} IS NULL, ${sorted} ${way}, id ${way} LIMIT ? OFFSET ?`, [limit, offset])
}

/**
 * The newest requests that match the filter and are older than `before`. Reads only as many months as the page needs, so that a workspace
 * that has just arrived on this computer with years of requests shows the first ones at once.
 */
export async function listNewestActivity({
  before,
  filter = {},
  limit,
}: Omit<Page, 'offset' | 'sort'> & { before?: ActivityPlace }): Promise<ActivityRow[]> {
  const database = openStore()
  if (!database) return []
  const { since = -Infinity, until = Infinity } = filter
  const latest = Math.min(until, before?.startedAt ?? Infinity)
  const files = await activityFiles(getWorkspaceConfig().rootDir)
  const months = Map.groupBy(
    files.filter(({ end, start }) => end > since && start <= latest).toSorted((one, other) => other.start - one.start),
    ({ start }) => start,
  )
  const page = () => read(database, filter, 'started_at DESC, id DESC LIMIT ?', [limit], before)
  for (const [start, ofMonth] of months) {
    await catchUpActivity(database, ofMonth)
    const rows = page()
    if (rows.length === limit && rows.at(-1)!.startedAt >= start) return rows
  }
  return page()
}

function read(database: DatabaseSync, filter: ActivityFilter, order: string, bounds: number[], before?: ActivityPlace): ActivityRow[] {
  const { values, where } = conditionsOf(filter, before)
  return database
    .prepare(`SELECT ${SELECT_ROW} FROM activity ${where} ORDER BY ${order}`)
    .all(...values, ...bounds)
    .map((row) => ActivityRowSchema.parse(row))
}

function conditionsOf(filter: ActivityFilter, before?: ActivityPlace): { where: string; values: SQLInputValue[] } {
  const conditions: [string, SQLInputValue[]][] = ACTIVITY_FACETS.flatMap((facet) => {
    const wanted = filter[facet] ?? []
    return wanted.length ? [[`${COLUMNS[facet]} IN (${wanted.map(() => '?').join(', ')})`, wanted]] : []
  })
  if (filter.since !== undefined) conditions.push(['started_at >= ?', [filter.since]])
  if (filter.until !== undefined) conditions.push(['started_at < ?', [filter.until]])
  if (before) conditions.push(['(started_at, id) < (?, ?)', [before.startedAt, before.id]])
  return {
    where: conditions.length ? `WHERE ${conditions.map(([condition]) => condition).join(' AND ')}` : '',
    values: conditions.flatMap(([, values]) => values),
  }
}

const CSV_COLUMNS: [header: string, field: keyof ActivityRow][] = [
  ['Duration (ms)', 'durationMs'],
  ['Status', 'status'],
  ['Error', 'error'],
  ['Kind', 'kind'],
  ['Purpose', 'purpose'],
  ['Chat', 'chatId'],
  ['Session', 'sessionId'],
  ['Surface', 'surface'],
  ['Provider', 'connectionName'],
  ['Provider type', 'connectionType'],
  ['Model', 'modelRequested'],
  ['Model served', 'modelServed'],
  ['Finish reason', 'finishReason'],
  ['Response', 'responseId'],
  ['Image quality', 'imageQuality'],
  ['Input tokens', 'inputTokens'],
  ['Cache read tokens', 'cacheReadTokens'],
  ['Cache write tokens', 'cacheWriteTokens'],
  ['Output tokens', 'outputTokens'],
  ['Reasoning tokens', 'reasoningTokens'],
  ['Total tokens', 'totalTokens'],
  ['Computer', 'device'],
]

/** Spreadsheets run text that begins like a formula. This keeps them from running a provider's error message. */
export function csvCell(value: string | number | null): string {
  if (value === null) return ''
  const text = typeof value === 'string' && /^[=+\-@\t\r]/.test(value) ? `'${value}` : String(value)
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

const CSV_PAGE = 5000

/** The requests that match a filter as CSV, newest first. Every line begins with the time, never in quotes. */
export async function activityCsv(filter: ActivityFilter): Promise<string> {
  const lines = [['Time', ...CSV_COLUMNS.map(([header]) => header)].join(',')]
  for (let before: ActivityPlace | undefined; ;) {
    const rows = await listNewestActivity({ before, filter, limit: CSV_PAGE })
    for (const row of rows) {
      lines.push([new Date(row.startedAt).toISOString(), ...CSV_COLUMNS.map(([, field]) => csvCell(row[field]))].join(','))
    }
    if (rows.length < CSV_PAGE) return `${lines.join('\n')}\n`
    before = rows.at(-1)
  }
}
