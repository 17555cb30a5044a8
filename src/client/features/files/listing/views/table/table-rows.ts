import type { ReactNode } from 'react'
import type { ListingEntry, ListingViewProps } from '../../contracts.ts'

/** A line of a table. `depth` is 0 for the contents of the current folder. */
export type TableRow =
  | {
      type: 'entry'
      depth: number
      entry: ListingEntry
      /** The heading of the row's group. */
      group?: string
    }
  | { type: 'heading'; depth: 0; label: string; heading: 'gap' | 'name' }
  /** Shown in place of the contents of an expanded folder that can't be read. */
  | { type: 'note'; depth: number; note: ReactNode; path: string }
  | { type: 'loading'; depth: number; path: string }

type Walked = Pick<ListingViewProps, 'childrenOf' | 'entries' | 'groupOf' | 'index' | 'renderUnreadable'> & {
  isUnfolded: (path: string) => boolean
  /** Folders that have been loading for a while. */
  slowLoads: ReadonlySet<string>
}

/** The rows of a table, with the contents of expanded folders below them. */
export function tableRowsOf({ childrenOf, entries, groupOf, index, isUnfolded, renderUnreadable, slowLoads }: Walked): readonly TableRow[] {
  const rows: TableRow[] = []
  const walkInto = (path: string, depth: number) => {
    const hasChildren = index.children.has(path)
    const note = hasChildren ? undefined : renderUnreadable(path, 'inline')
    if (note) rows.push({ type: 'note', depth, note, path })
    else if (!hasChildren && slowLoads.has(path)) rows.push({ type: 'loading', depth, path })
    else for (const entry of childrenOf(path)) addEntry(entry, depth)
  }
  const addEntry = (entry: ListingEntry, depth: number, group?: string) => {
    rows.push({ type: 'entry', depth, entry, ...(group !== undefined && { group }) })
    if (entry.kind === 'folder' && isUnfolded(entry.path)) walkInto(entry.path, depth + 1)
  }
  let before: string | undefined
  for (const entry of entries) {
    const group = groupOf?.(entry).label
    if (group !== undefined && group !== before) {
      if (before !== undefined) rows.push({ type: 'heading', depth: 0, label: group, heading: 'gap' })
      rows.push({ type: 'heading', depth: 0, label: group, heading: 'name' })
      before = group
    }
    addEntry(entry, 0, group)
  }
  return rows
}
