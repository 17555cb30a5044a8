/*
 * Ties a comment to the table cells it was made on and finds those cells again after the text has
 * changed. Placing a block stores its columns by place and name and its rows as runs of record
 * references, next to a quote and a label. To find it again, the runs are turned back into
 * records, through the earlier version if that holds them and through their keys otherwise. The
 * result is then placed afresh, so the references fit the new document.
 */
import { linesLabel } from '../../../../common/comments/comment-lines.ts'
import type { CommentedCells } from '../../../../common/comments/commented-cells.ts'
import type { GridBlock } from '../../../../kit/data-grid/types.ts'
import { onlyRecord, refOf, type RecordRef } from '../../../../../shared/delimited-text/edits.ts'
import { matchRecords } from '../../../../../shared/delimited-text/match-records.ts'
import { hasKey, recordKey, widthOf, type ParsedCsv } from '../../../../../shared/delimited-text/parse-csv.ts'
import { blockLabel, quoteBlock } from './quote-block.ts'

/** What a comment says of a block of cells. */
type PlacedCells = { cells: CommentedCells; excerpt: string; target: string }

export function placeBlock(doc: ParsedCsv, { columns, rows }: GridBlock): PlacedCells {
  const header = doc.values[doc.headerRecord] ?? []
  const named = Array.from({ length: widthOf(doc) }, (_, column) => ({ name: header[column] ?? '' }))
  const { lines, quote } = quoteBlock(doc, { columns, rows }, named)
  const runs: CommentedCells['runs'] = []
  for (const [index, row] of rows.entries()) {
    const ref = refOf(doc, doc.rowRecords[row] ?? -1)
    const run = runs.at(-1)
    // A row right after the previous one extends the last run, and any other starts a new one:
    // rows 2, 3, 4 and 7 give the runs 2 to 4 and 7 to 7.
    if (run && row === (rows[index - 1] ?? -1) + 1) run.last = ref
    else runs.push({ first: ref, last: ref })
  }
  // The length of the text is kept so that `findRuns` can tell whether the record numbers may
  // still hold.
  return {
    cells: { columns: columns.map((column) => ({ column, name: header[column] ?? '' })), runs, outOf: doc.text.length },
    excerpt: quote,
    target: [blockLabel({ columns, rows }, named, named.length), ...(lines ? [linesLabel(lines)] : [])].join(' · '),
  }
}

/**
 * Finds cells again in another version of their table. From the version `before`, rows can be followed even if they were changed. Otherwise they are found by
 * their text. Returns undefined if they are gone or can't be told from others.
 */
export function placeCells(doc: ParsedCsv, cells: CommentedCells, before?: ParsedCsv): PlacedCells | undefined {
  // The range is checked first, so that `hasKey` is only asked about records that the version has.
  const isOf = (version: ParsedCsv, { key, record }: RecordRef) => record < version.values.length && hasKey(version, record, key)
  const isKnown = before && cells.runs.every(({ first, last }) => isOf(before, first) && isOf(before, last))
  const records = isKnown ? followRuns(doc, cells, before) : findRuns(doc, cells, isOf)
  // Records that aren't among the rows give -1 here and drop out.
  const rows = records?.map((record) => doc.rowRecords.indexOf(record)).filter((row) => row >= 0)
  const columns = cells.columns.map((column) => columnNow(doc, column, isKnown ? before : undefined))
  const areThere = columns.every((column) => column !== undefined)
  // One column that can't be found gives up the whole block, while some lost rows only make it
  // smaller.
  return rows?.length && areThere ? placeBlock(doc, { columns, rows }) : undefined
}

function followRuns(doc: ParsedCsv, { runs }: CommentedCells, before: ParsedCsv): number[] {
  const recordsOf = (version: ParsedCsv) => ({ ...version, keyOf: (record: number) => recordKey(version, record) })
  const places = matchRecords(recordsOf(before), recordsOf(doc))
  // Each record of a run is followed by itself, so a run can shrink or break up. A negative place
  // means that the record has no counterpart.
  return runs
    .flatMap(({ first, last }) => recordsBetween(first.record, last.record))
    .flatMap((record) => (places[record] < 0 ? [] : places[record]))
}

function findRuns(doc: ParsedCsv, { outOf, runs }: CommentedCells, isOf: (version: ParsedCsv, ref: RecordRef) => boolean) {
  // Record numbers are only tried if the length is unchanged, and then the key must match too.
  // Otherwise the key alone has to lead to the record.
  const isSame = doc.text.length === outOf
  const find = (ref: RecordRef) => (isSame && isOf(doc, ref) ? ref.record : onlyRecord(doc, ref.key))
  const found = runs.map(({ first, last }) => {
    const [from, to] = [find(first), find(last)]
    // Ends that now stand in reverse order no longer enclose a range.
    return from === undefined || to === undefined || to < from ? undefined : recordsBetween(from, to)
  })
  // A single run that isn't found makes the whole search fail, unlike in `followRuns`.
  return found.every((records) => records !== undefined) ? found.flat() : undefined
}

/**
 * Both ends are included: 3 and 5 give 3, 4, 5.
 */
const recordsBetween = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, index) => first + index)

/** A column keeps its place if it was only renamed. */
function columnNow(doc: ParsedCsv, { column, name }: CommentedCells['columns'][number], before: ParsedCsv | undefined): number | undefined {
  const header = doc.values[doc.headerRecord] ?? []
  if ((header[column] ?? '') === name) return column
  const only = header.indexOf(name)
  // Equal first and last positions mean that the name occurs once, so the column has moved there.
  if (only >= 0 && header.lastIndexOf(name) === only) return only
  // With as many columns as before, a name that is gone or ambiguous is taken for a rename.
  return before && widthOf(before) === widthOf(doc) ? column : undefined
}
