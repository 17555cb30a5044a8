import { delimiterOf } from '../delimited-text/delimiter-of.ts'
import { parseCsv } from '../delimited-text/parse-csv.ts'

/** A save while somebody else was writing: what the file held before and after it. */
export type Save = { had: string; has: string }

/**
 * The text from which a writer has come while others saved: the last save that they had read, or else what the first one replaced. They had read a
 * save if their text has all that it brought and nothing that it took away. Formatters write lines anew, but keep their words. In a table, the same
 * word may be in many cells, so there it has to be in the same one.
 */
export function baseOfWriter(text: string, saves: readonly [Save, ...Save[]], table?: { file: string }): string {
  const kinds = [linesOf, table ? cellsOf(table.file) : wordsOf]
  const read = saves.findLast(({ had, has }) => kinds.some((partsOf) => isIn(partsOf(text), partsOf(had), partsOf(has))))
  return read ? read.has : saves[0].had
}

type Parts = ReadonlySet<string>

function isIn(text: Parts, had: Parts, has: Parts): boolean {
  const [gone, come] = [had.difference(has), has.difference(had)]
  // A save without anything new tells nothing.
  return gone.size + come.size > 0 && come.isSubsetOf(text) && gone.isDisjointFrom(text)
}

/** Without blank lines, which stand in any text. */
const linesOf = (text: string): Parts =>
  new Set(
    text
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean),
  )
const wordsOf = (text: string): Parts => new Set(text.match(/[\p{L}\p{M}\p{N}]+/gu))
const cellsOf =
  (file: string) =>
  (text: string): Parts => {
    const { headerRecord, values } = parseCsv(text, delimiterOf(file, text))
    const names = values[headerRecord] ?? []
    return new Set(values.flatMap((row, record) => row.map((value, column) => [record, names[column], value].join('\0'))))
  }
