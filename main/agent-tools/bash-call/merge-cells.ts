import { delimiterOf } from '../../../src/shared/delimited-text/delimiter-of.ts'
import { applyEdit, noNotes, refOf, type CellChange } from '../../../src/shared/delimited-text/edits.ts'
import { parseCsv } from '../../../src/shared/delimited-text/parse-csv.ts'
import { sameRecords } from '../../../src/shared/delimited-text/same-records.ts'

type Tables = { base: string; file: string; ours: string; theirs: string }

/**
 * Puts the cells that somebody has changed in a table into what a program has made of it. Undefined if they have changed more than cells, or if one
 * has no place there or was changed by both.
 */
export function mergeCells({ base, file, ours, theirs }: Tables): string | undefined {
  const [had, has, made] = [base, theirs, ours].map((text) => parseCsv(text, delimiterOf(file, text)))
  if (had.values.length !== has.values.length || sameRecords(had, has).some((now, at) => now >= 0 && now !== at)) return undefined
  const places = sameRecords(had, made)
  const [names, columns] = [had, made].map(({ headerRecord, values }) => values[headerRecord] ?? [])
  const cells: CellChange[] = []
  for (const [record, row] of had.values.entries())
    for (let column = 0; column < Math.max(row.length, has.values[record].length); column++) {
      const [before, value] = [row[column] ?? '', has.values[record][column] ?? '']
      if (value === before) continue
      const header = names[column] ?? ''
      if (places[record] < 0 || ((columns[column] ?? '') !== header && !columns.includes(header))) return undefined
      cells.push({ ref: refOf(made, places[record]), column, header, before, value })
    }
  const notes = noNotes()
  const merged = applyEdit(made, { kind: 'cells', cells }, notes)
  return notes.keptYours ? undefined : merged?.text
}
