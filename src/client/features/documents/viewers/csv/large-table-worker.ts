// Reads, sorts and filters a table that is too large for the window, and keeps its rows.
import { inferAlignment } from '../../../../kit/data-grid/cell-values.ts'
import { toClipboard } from '../../../../kit/data-grid/clipboard-text.ts'
import type { Arrangement, PlacedBlock } from '../../../../kit/data-grid/row-store.ts'
import { MAX_DRAWN_CHARS, type GridColumn, type GridRow } from '../../../../kit/data-grid/types.ts'
import { markdownTable } from '../comments/markdown-cell.ts'
import { cutText, decodedText, type ReadFile } from '../text/text-of.ts'
import { arrangeRows, readDelimited, readJsonLines } from './large-table.ts'
import { blockLabel } from './quote-block.ts'

/** A file without a name has a JSON value on each line. */
export type LargeFile = ReadFile & { filename?: string | undefined; mostChars: number }

export type TableRequest =
  | { open: LargeFile }
  | { arrange: Arrangement }
  | { look: { first: number; last: number } }
  | { copy: PlacedBlock; id: number; withHeaders: boolean }
  | { quote: PlacedBlock; id: number }

/** The rows in view and some around them. */
export type HeldRows = { first: number; numbers: number[]; rows: GridRow[]; rowCount: number; shownCount: number }
export type TableAnswer =
  | { held: HeldRows; table?: { columns: GridColumn[]; isCut: boolean } }
  | { id: number; text: string; label: string }
  /** With an id, only that request failed. */
  | { failed: string; id?: number }

/** The window measures its rows again at every update, so it only gets one when their number has grown by this factor. */
const TOLD_BY = 4
const HELD_CELLS = 20_000
const HELD_BESIDE = { least: 40, most: 200 }

const rows: GridRow[] = []
let columns: GridColumn[] = []
let isCut = false
let arrangement: Arrangement = { words: '' }
/** The numbers of the rows to show, or undefined if all rows are shown in file order. */
let arranged: number[] | undefined
let view = { first: 0, last: 0 }

const answer = (given: TableAnswer) => postMessage(given)
/** Lets the worker handle other requests in between. */
const pause = () => new Promise((resolve) => setTimeout(resolve))
const numberAt = (place: number): number => (arranged ? (arranged[place] ?? -1) : place)

function arrange() {
  arranged = arrangement.sort || arrangement.words ? arrangeRows(rows, arrangement) : undefined
}

function tell(withTable: boolean) {
  const shownCount = arranged?.length ?? rows.length
  const beside = Math.max(HELD_BESIDE.least, Math.min(HELD_BESIDE.most, Math.floor(HELD_CELLS / (columns.length || 1))))
  const first = Math.max(0, Math.min(view.first, shownCount) - beside)
  const end = Math.min(shownCount, view.last + 1 + beside)
  const numbers = Array.from({ length: Math.max(0, end - first) }, (_, index) => numberAt(first + index))
  const drawn = numbers.map((number) => (rows[number] ?? []).map((value) => value && value.slice(0, MAX_DRAWN_CHARS)))
  const held = { first, numbers, rows: drawn, rowCount: rows.length, shownCount }
  answer({ held, ...(withTable && { table: { columns, isCut } }) })
}

async function open({ filename, mostChars, ...file }: LargeFile) {
  const cut = cutText(await decodedText(file), mostChars)
  isCut = cut.isCut
  let told = 0
  for (const { names, rows: next } of filename === undefined ? readJsonLines(cut.text) : readDelimited(filename, cut.text)) {
    for (const row of next) rows.push(row)
    if (names.length !== columns.length || rows.length >= told * TOLD_BY) {
      columns = names.map((name, index) => ({ name, align: inferAlignment({ index, rows }) }))
      arrange()
      tell(true)
      told = rows.length
    }
    await pause()
  }
  arrange()
  tell(true)
}

/** The row numbers and values of a block, with the names of its columns. */
function read({ columns: picked, first, last }: PlacedBlock) {
  const numbers = Array.from({ length: last - first + 1 }, (_, index) => numberAt(first + index))
  const names = picked.map((column) => columns[column]?.name ?? '')
  return { names, numbers, values: numbers.map((number) => picked.map((column) => rows[number]?.[column] ?? '')) }
}

onmessage = async ({ data }: MessageEvent<TableRequest>) => {
  try {
    if ('open' in data) await open(data.open)
    else if ('look' in data) {
      view = data.look
      tell(false)
    } else if ('arrange' in data) {
      arrangement = data.arrange
      await pause()
      // Only the latest of several arrangements is made.
      if (arrangement !== data.arrange) return
      arrange()
      tell(false)
    } else if ('copy' in data) {
      const { names, values } = read(data.copy)
      answer({ id: data.id, label: '', text: toClipboard(data.withHeaders ? [names, ...values] : values) })
    } else {
      const { names, numbers, values } = read(data.quote)
      const label = blockLabel({ rows: numbers, columns: [...data.quote.columns] }, columns, columns.length)
      const text = markdownTable([['Row', ...names], ...values.map((row, index) => [String((numbers[index] ?? 0) + 1), ...row])])
      answer({ id: data.id, label, text })
    }
  } catch (error) {
    answer({ failed: String(error), ...('id' in data && { id: data.id }) })
  }
}
