import type { ListingColumn } from '../../contracts.ts'
import type { SortKey } from '../../../../../common/files/listing/sorting.ts'

type Column = {
  label: string
  /** The width in pixels for its long texts. `shortWidth` is for the short ones. */
  width: number
  shortWidth: number
}
/** In the order in which a table offers them. */
const LIST_COLUMNS: Readonly<Record<ListingColumn, Column>> = {
  updatedAt: { label: 'Modified', width: 164, shortWidth: 92 },
  createdAt: { label: 'Created', width: 164, shortWidth: 92 },
  openedAt: { label: 'Last opened', width: 164, shortWidth: 92 },
  kind: { label: 'Kind', width: 148, shortWidth: 148 },
  size: { label: 'Size', width: 76, shortWidth: 76 },
}
export const COLUMN_KEYS = Object.keys(LIST_COLUMNS) as ListingColumn[]
export const labelOf = (key: SortKey): string => (key === 'name' ? 'Name' : LIST_COLUMNS[key].label)

/**
 * The minimum width of the names, so that they stay readable. Beside a single column it may be smaller, because its date helps to tell
 * names apart.
 */
export const minNameWidth = (columns: number): number => (columns > 1 ? 248 : 160)
export const NARROWEST_COLUMN = 64
/** The order in which columns are dropped when a table is too narrow. */
const GOING_FIRST: readonly ListingColumn[] = ['kind', 'size', 'createdAt', 'openedAt', 'updatedAt']

export type FittedColumn = { key: ListingColumn; width: number }
type Fitting = { room?: number; short?: boolean; widths?: Readonly<Partial<Record<SortKey, number>>> }

/**
 * The columns that fit beside the names. Columns that the person has widened shrink before any column is dropped. Returns all columns while
 * `room` is unknown.
 */
export function fittingColumns(
  columns: readonly ListingColumn[],
  { room = Infinity, short = false, widths = {} }: Fitting,
): readonly FittedColumn[] {
  const ownWidth = (key: ListingColumn) => LIST_COLUMNS[key][short ? 'shortWidth' : 'width']
  const surplusOf = ({ key, width }: FittedColumn) => Math.max(0, width - ownWidth(key))
  let shown = columns.map((key) => ({ key, width: widths[key] ?? ownWidth(key) }))
  for (;;) {
    const over = shown.reduce((sum, { width }) => sum + width, minNameWidth(shown.length)) - room
    const surplus = shown.reduce((sum, column) => sum + surplusOf(column), 0)
    if (over <= 0 || !shown.length) return shown
    if (over <= surplus) return shown.map((column) => ({ ...column, width: column.width - (surplusOf(column) * over) / surplus }))
    const going = GOING_FIRST.find((key) => shown.some((column) => column.key === key))
    shown = shown.filter(({ key }) => key !== going)
  }
}
