import type { DatabaseTable, DatabaseValue } from '../../../../../../main/files/databases/database-jobs.ts'
import { displayLocale } from '../../../../kit/tools/display-locale.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { inferAlignment } from '../../../../kit/data-grid/cell-values.ts'
import type { GridColumn, GridRow } from '../../../../kit/data-grid/types.ts'

export type TableContent = { columns: GridColumn[]; rows: GridRow[]; note?: string }

const NUMERIC_TYPE = /INT|REAL|FLOA|DOUB|NUMERIC|DEC/i
const numbers = new Intl.NumberFormat(displayLocale)

type ReadTable = { path: string; table: DatabaseTable['name']; signal: AbortSignal; onFirst: (content: TableContent) => void }

/** Reads a table or view, and passes its first rows to `onFirst` as soon as they have arrived. */
export async function readTable({ onFirst, path, signal, table }: ReadTable): Promise<TableContent> {
  let declared: { name: string; type: string }[] = []
  const rows: GridRow[] = []
  let note: string | undefined
  try {
    for await (const part of await rpcClient.files.databases.rows.call({ path, table }, { signal })) {
      if ('columns' in part) declared = part.columns
      else if ('rows' in part) {
        const isFirst = !rows.length
        for (const values of part.rows) rows.push(values.map(formatValue))
        if (isFirst) onFirst({ columns: columnsOf(declared, rows), rows: rows.slice() })
      } else if (part.isCut) note = noteOf(rows.length, part.total)
    }
  } catch (error) {
    // Show the rows that a slow view returned before it failed.
    if (signal.aborted || !rows.length) throw error
    note = `${noteOf(rows.length)}. ${error instanceof Error ? error.message : ''}`
  }
  return { columns: columnsOf(declared, rows), rows, ...(note !== undefined && { note }) }
}

const formatValue = (value: DatabaseValue): string | null => (typeof value === 'number' ? `<${numbers.format(value)} bytes>` : value)

const noteOf = (shown: number, total?: number): string =>
  total === undefined ? `first ${numbers.format(shown)} rows` : `first ${numbers.format(shown)} of ${numbers.format(total)}`

const columnsOf = (declared: { name: string; type: string }[], rows: GridRow[]): GridColumn[] =>
  declared.map(({ name, type }, index) => ({
    name,
    align: NUMERIC_TYPE.test(type) ? 'right' : inferAlignment({ index, rows }),
    ...(type && { type }),
  }))
