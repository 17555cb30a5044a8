/*
 * Lists an entry's dates and, for a folder, its number of items. The rows are worked out apart
 * from the drawing, as label and text, and a row without text is left out.
 */
import { formatNumber } from '../../../../../kit/tools/format-number.ts'
import { formatTimestamp } from '../../../../../kit/tools/format-time.ts'
import type { ListingEntry, ListingIndex } from '../../contracts.ts'

type InformationRow = readonly [label: string, text: string]

/** The information about an entry below its name in a preview. */
export const FileSystemInformation = ({ entry, index }: { entry: ListingEntry; index: ListingIndex }) => (
  <FileSystemInformationRows rows={informationOf(entry, index)} />
)

export function informationOf({ createdAt, kind, path, updatedAt }: ListingEntry, { children }: ListingIndex): readonly InformationRow[] {
  // Undefined for a file and for a folder whose children aren't in the index, which leaves the row
  // out. An empty folder that is in the index gives 0, and since the filter tests text, it is
  // still shown.
  const count = kind === 'folder' ? children.get(path)?.length : undefined
  const rows: InformationRow[] = [
    ['Created', formatTimestamp(createdAt)],
    ['Modified', formatTimestamp(updatedAt)],
    ['Items', count === undefined ? '' : formatNumber(count)],
  ]
  return rows.filter(([, text]) => text)
}

/**
 * With no rows, the heading isn't drawn either.
 */
const FileSystemInformationRows = ({ rows }: { rows: readonly InformationRow[] }) =>
  rows.length > 0 && (
    <section className="border-t border-border pt-3 text-xs">
      <h3 className="mb-1 font-medium">Information</h3>
      <dl>
        {rows.map(([label, text]) => (
          <div className="flex justify-between gap-3 py-0.75" key={label}>
            <dt className="shrink-0 text-muted-foreground">{label}</dt>
            <dd className="min-w-0 text-end tabular-nums">{text}</dd>
          </div>
        ))}
      </dl>
    </section>
  )
