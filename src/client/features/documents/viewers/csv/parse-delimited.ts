/*
 * Turns delimited text into the columns and rows of a data grid. The delimiter is chosen from the
 * filename and the text, the text is parsed into records, and these are laid out as a rectangular
 * table.
 */
import { delimiterOf } from '../../../../../shared/delimited-text/delimiter-of.ts'
import { parseCsv, widthOf, type ParsedCsv } from '../../../../../shared/delimited-text/parse-csv.ts'
import { inferAlignment } from '../../../../kit/data-grid/cell-values.ts'
import type { GridColumn } from '../../../../kit/data-grid/types.ts'

type DelimitedTable = { columns: GridColumn[]; rows: string[][] }

export const parseDelimited = (filename: string, text: string): DelimitedTable => tableOf(parseCsv(text, delimiterOf(filename, text)))

/** The first record names the columns. Short rows are filled up with empty cells. */
export function tableOf(doc: ParsedCsv): DelimitedTable {
  const width = widthOf(doc)
  const rows = doc.rowRecords.map((record) => {
    const values = doc.values[record] ?? []
    // With a width of 3, `['a']` becomes `['a', '', '']`. A full row is passed on as the same
    // array, not a copy.
    return values.length < width ? [...values, ...Array.from({ length: width - values.length }, () => '')] : values
  })
  const header = doc.values[doc.headerRecord] ?? []
  // Alignment is inferred from the filled rows, so these have to exist first. Columns beyond the
  // end of the header get an empty name.
  const columns = Array.from({ length: width }, (_, index) => ({ name: header[index] ?? '', align: inferAlignment({ index, rows }) }))
  return { columns, rows }
}
