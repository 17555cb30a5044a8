import { isRecord } from '@tesselwick/shared/is-record.ts'
import { inferAlignment } from '../../data-grid/cell-values.ts'
import type { GridColumn, GridRow } from '../../data-grid/types.ts'

/** More names than a person reads come of objects that are used as lists. */
const MAX_COLUMNS = 1000
/** For lines that hold no object. */
const VALUE = 'value'

/** A file with a JSON value on each line, as a table of what their objects hold. A line that is no JSON is shown as it is. */
export function parseJsonLines(text: string): { columns: GridColumn[]; rows: GridRow[] } {
  const places = new Map<string, number>()
  const records = text.split(/\r?\n/).flatMap((line) => {
    if (!line.trim()) return []
    const record = recordOf(line)
    for (const name of Object.keys(record)) if (!places.has(name) && places.size < MAX_COLUMNS) places.set(name, places.size)
    return [record]
  })
  const names = [...places.keys()]
  const rows = records.map((record) => names.map((name) => (Object.hasOwn(record, name) ? textOf(record[name]) : '')))
  return { columns: names.map((name, index) => ({ name, align: inferAlignment({ index, rows }) })), rows }
}

function recordOf(line: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(line)
    return isRecord(value) ? value : { [VALUE]: value }
  } catch {
    return { [VALUE]: line }
  }
}

const textOf = (value: unknown): string | null => (typeof value === 'string' || value === null ? value : JSON.stringify(value))
