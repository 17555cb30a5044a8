import type { SQLInputValue } from 'node:sqlite'
import { z } from 'zod'
import { catchUpActivity, COLUMNS, openStore, SELECT_ROW } from './activity-index.ts'
import { ActivityRowSchema, type ActivityRow } from './activity-row.ts'

/** What requests can be narrowed by, beside their time. */
export const ACTIVITY_FACETS = ['status', 'kind', 'purpose', 'chatId', 'surface', 'connectionType', 'modelRequested', 'device'] as const
export type ActivityFacet = (typeof ACTIVITY_FACETS)[number]

export const ActivityFilterSchema = z.object({
  ...(Object.fromEntries(ACTIVITY_FACETS.map((facet) => [facet, z.array(z.string()).optional()])) as Record<
    ActivityFacet,
    z.ZodOptional<z.ZodArray<z.ZodString>>
  >),
  /** The first moment that counts, and the first that no longer does, in milliseconds. */
  since: z.number().optional(),
  until: z.number().optional(),
})
export type ActivityFilter = z.infer<typeof ActivityFilterSchema>

export const ActivitySortSchema = z.object({ column: ActivityRowSchema.keyof(), direction: z.enum(['asc', 'desc']) })
export type ActivitySort = z.infer<typeof ActivitySortSchema>

const NEWEST_FIRST: ActivitySort = { column: 'startedAt', direction: 'desc' }

type Page = { filter?: ActivityFilter; limit: number; offset?: number; sort?: ActivitySort }

/** A page of the requests that pass the filter. Those without a value in the sorted column come last. */
export async function listActivity({ filter = {}, limit, offset = 0, sort = NEWEST_FIRST }: Page): Promise<ActivityRow[]> {
  const database = openStore()
  if (!database) return []
  await catchUpActivity(database)
  const { values, where } = conditionsOf(filter)
  const column = COLUMNS[sort.column]
  const direction = sort.direction === 'asc' ? 'ASC' : 'DESC'
  const order = `${column} IS NULL, ${column} ${direction}, id ${direction}`
  return database
    .prepare(`SELECT ${SELECT_ROW} FROM activity ${where} ORDER BY ${order} LIMIT ? OFFSET ?`)
    .all(...values, limit, offset)
    .map((row) => ActivityRowSchema.parse(row))
}

function conditionsOf(filter: ActivityFilter): { where: string; values: SQLInputValue[] } {
  const conditions: [string, SQLInputValue[]][] = ACTIVITY_FACETS.flatMap((facet) => {
    const wanted = filter[facet] ?? []
    return wanted.length ? [[`${COLUMNS[facet]} IN (${wanted.map(() => '?').join(', ')})`, wanted]] : []
  })
  if (filter.since !== undefined) conditions.push(['started_at >= ?', [filter.since]])
  if (filter.until !== undefined) conditions.push(['started_at < ?', [filter.until]])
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

/** A spreadsheet would run a text that begins like a formula: a provider's error message must not be one. */
export function csvCell(value: string | number | null): string {
  if (value === null) return ''
  const text = typeof value === 'string' && /^[=+\-@\t\r]/.test(value) ? `'${value}` : String(value)
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

const CSV_PAGE = 5000

/** The requests under a filter as a table, the newest first. Every line begins with the moment, never in quotes. */
export async function activityCsv(filter: ActivityFilter): Promise<string> {
  const lines = [['Time', ...CSV_COLUMNS.map(([header]) => header)].join(',')]
  for (let offset = 0; ; offset += CSV_PAGE) {
    const rows = await listActivity({ filter, limit: CSV_PAGE, offset })
    for (const row of rows) {
      lines.push([new Date(row.startedAt).toISOString(), ...CSV_COLUMNS.map(([, field]) => csvCell(row[field]))].join(','))
    }
    if (rows.length < CSV_PAGE) return `${lines.join('\n')}\n`
  }
}
