import type { ListingColumn } from '../../contracts.ts'
import type { SortKey } from '../../model/sorting.ts'

type Column = {
  label: string
  /** In pixels, for its whole texts and for its short ones. */
  width: number
  shortWidth: number
}
/** In the order in which a table offers them. */
export const LIST_COLUMNS: Readonly<Record<ListingColumn, Column>> = {
  updatedAt: { label: 'Modified', width: 164, shortWidth: 92 },
  createdAt: { label: 'Created', width: 164, shortWidth: 92 },
  openedAt: { label: 'Last opened', width: 164, shortWidth: 92 },
  kind: { label: 'Kind', width: 148, shortWidth: 148 },
  size: { label: 'Size', width: 76, shortWidth: 76 },
}
export const COLUMN_KEYS = Object.keys(LIST_COLUMNS) as ListingColumn[]
export const labelOf = (key: SortKey): string => (key === 'name' ? 'Name' : LIST_COLUMNS[key].label)

/** A name stays readable beside every column. */
export const NARROWEST_NAME = 176
export const NARROWEST_COLUMN = 64
/** The first that go where a table is short of room. */
const GOING_FIRST: readonly ListingColumn[] = ['kind', 'size', 'createdAt', 'openedAt', 'updatedAt']

export type FittedColumn = { key: ListingColumn; width: number }

/**
 * The columns that have room beside the names. What was made wider by hand gives way before a column goes. All of them while `room`
 * is not known.
 */
export function fittingColumns(
  columns: readonly ListingColumn[],
  { room, short = false, widths = {} }: { room?: number; short?: boolean; widths?: Readonly<Partial<Record<SortKey, number>>> },
): readonly FittedColumn[] {
  const ownWidth = (key: ListingColumn) => LIST_COLUMNS[key][short ? 'shortWidth' : 'width']
  let shown = columns.map((key) => ({ key, width: widths[key] ?? ownWidth(key) }))
  if (room === undefined) return shown
  const missing = () => shown.reduce((sum, { width }) => sum + width, NARROWEST_NAME) - room
  const surplusOf = ({ key, width }: FittedColumn) => Math.max(0, width - ownWidth(key))
  for (const key of GOING_FIRST) {
    const surplus = shown.reduce((sum, column) => sum + surplusOf(column), 0)
    if (missing() <= surplus) break
    shown = shown.filter((column) => column.key !== key)
  }
  const over = missing()
  if (over <= 0) return shown
  const surplus = shown.reduce((sum, column) => sum + surplusOf(column), 0)
  return shown.map((column) => ({ ...column, width: column.width - (surplus && (surplusOf(column) * over) / surplus) }))
}
