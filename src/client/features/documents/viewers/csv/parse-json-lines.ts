import { isRecord } from '@tesselwick/shared/is-record.ts'
import { inferAlignment } from '../../../../kit/data-grid/cell-values.ts'
import type { GridColumn, GridRow } from '../../../../kit/data-grid/types.ts'

/** Objects that are used as lists produce more names than anybody reads. */
const MAX_COLUMNS = 1000
/** The column for lines that hold no object. */
const VALUE = 'value'

/** Parses a file with a JSON value on each line into a table of their objects' values. A line that isn't JSON is shown as it is. */
export function parseJsonLines(text: string): { columns: GridColumn[]; rows: GridRow[] } {
  const { names, read } = createJsonLinesReader()
  const rows = read(text)
  return { columns: names().map((name, index) => ({ name, align: inferAlignment({ index, rows }) })), rows }
}

/** Reads such a file in stretches. Names that first appear later become columns at the right, so earlier rows are shorter. */
export function createJsonLinesReader() {
  const places = new Map<string, number>()
  const names = () => [...places.keys()]
  return {
    names,
    read: (lines: string): GridRow[] => {
      const records = lines.split(/\r?\n/).flatMap((line) => {
        if (!line.trim()) return []
        const record = recordOf(line)
        for (const name of Object.keys(record)) if (!places.has(name) && places.size < MAX_COLUMNS) places.set(name, places.size)
        return [record]
      })
      const known = names()
      return records.map((record) => known.map((name) => (Object.hasOwn(record, name) ? textOf(record[name]) : '')))
    },
  }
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
