/*
 * Turns a listing into table rows and answers the arrow keys, once as a flat list and once as a
 * tree. Both views build rows with `tableRowsOf` and hand them to `EntriesTable` with a `move`
 * function, which returns false for a key it leaves alone, true for one handled without moving, or
 * the entry to go to. Open folders belong to the parent: the tree passes a new set to
 * `setOpenFolders`, and the rows follow once it returns in the props.
 */
import { useMemo } from 'react'
import { osConventions } from '../../../../../../shared/os-conventions.ts'
import type { ListingEntry, ListingNav, ListingViewProps } from '../../contracts.ts'
import { useSlowLoads } from '../../hooks/use-slow-loads.ts'
import { EntriesTable } from './entries-table.tsx'
import { tableRowsOf } from './table-rows.ts'

/**
 * The list unfolds no folder, so `tableRowsOf` never looks into this set.
 */
const NONE: ReadonlySet<string> = new Set()

/** A row for each entry, with short dates. */
export function FileSystemListView(props: ListingViewProps) {
  const { childrenOf, entries, groupOf, index, renderUnreadable } = props
  const rows = useMemo(
    () => tableRowsOf({ childrenOf, entries, groupOf, index, isUnfolded: () => false, renderUnreadable, slowLoads: NONE }),
    [childrenOf, entries, groupOf, index, renderUnreadable],
  )
  const move: ListingNav['move'] = (direction) =>
    direction === 'left' || direction === 'right' ? false : stepThrough(entries, props.selectedPath, direction)
  return <EntriesTable isShort move={move} props={props} rows={rows} />
}

/** A table whose folders expand in place. */
export function FileSystemTableView(props: ListingViewProps) {
  const { childrenOf, entries, groupOf, index, loadChildren, onOpenFolderChange, onSelectPaths, openFolders, renderUnreadable } = props
  const { revealsAll, selection, setOpenFolders } = props
  const slowLoads = useSlowLoads(props.loadingFolders)
  const rows = useMemo(
    () =>
      tableRowsOf({
        childrenOf,
        entries,
        groupOf,
        index,
        isUnfolded: (path) => revealsAll || openFolders.has(path),
        renderUnreadable,
        slowLoads,
      }),
    [childrenOf, entries, groupOf, index, openFolders, renderUnreadable, revealsAll, slowLoads],
  )

  const toggleFolder = (path: string, isOpen: boolean) => {
    if (openFolders.has(path) === isOpen) return
    onOpenFolderChange(path, isOpen)
    // A copy, because the memoized rows are rebuilt only when they get a different set.
    const next = new Set(openFolders)
    if (isOpen) {
      next.add(path)
      loadChildren(path)
    } else {
      next.delete(path)
      // Folder paths end in a slash, so the prefix matches just what lies inside. Closing `A/`
      // with `A/`, `A/b.txt` and `C.txt` selected keeps the first and last.
      const left = Array.from(selection).filter((one) => one === path || !one.startsWith(path))
      if (left.length < selection.size) onSelectPaths(left)
    }
    setOpenFolders(next)
  }

  /** A renamed folder stays expanded, and so do the folders in it. */
  const renamed = (from: string, to: string) => {
    // From `Old/` to `New/`, an open `Old/Deep/` becomes `New/Deep/`, and other paths stay as they
    // are.
    const moved = Array.from(openFolders, (path) => (path.startsWith(from) ? to + path.slice(from.length) : path))
    for (const path of moved) if (!openFolders.has(path)) onOpenFolderChange(path, true)
    setOpenFolders(new Set(moved))
  }

  const move: ListingNav['move'] = (direction) => {
    // Headings, notes and loading rows are left out, so the arrow keys pass over them.
    const order = rows.flatMap((row) => (row.type === 'entry' ? row.entry : []))
    if (direction === 'up' || direction === 'down') return stepThrough(order, props.selectedPath, direction)
    const row = rows.find((one) => one.type === 'entry' && one.entry.path === props.selectedPath)
    // With nothing selected, or a selected entry that has no row, left and right go to the first
    // entry.
    if (row?.type !== 'entry') return stepThrough(order, null, 'down')
    const { depth, entry } = row
    const isUnfolded = entry.kind === 'folder' && openFolders.has(entry.path)
    if (direction === 'right') {
      if (entry.kind === 'folder') toggleFolder(entry.path, true)
      return true
    }
    // While `revealsAll` is on, folding would hide nothing, so left goes to the parent instead.
    if (isUnfolded && !revealsAll) {
      toggleFolder(entry.path, false)
      return true
    }
    const parent = depth ? order.find(({ path }) => path === entry.parentPath) : undefined
    return parent ? { entry: parent, order: null } : true
  }
  return (
    <EntriesTable
      move={move}
      props={props}
      rows={rows}
      unfolding={{
        isUnfolded: (path) => revealsAll || openFolders.has(path),
        toggle: (path) => toggleFolder(path, !openFolders.has(path)),
        renamed,
      }}
    />
  )
}

/** Moves up or down through the rows. At either end the key is handled, but nothing moves. */
function stepThrough(rows: readonly ListingEntry[], from: string | null, direction: 'up' | 'down'): ReturnType<ListingNav['move']> {
  const at = from === null ? -1 : rows.findIndex(({ path }) => path === from)
  if (at < 0) {
    // Without a starting point, up begins at the last row where macOS selection applies and at the
    // first elsewhere. An empty table gives no entry, and the key still counts as handled.
    const entry = direction === 'up' && osConventions().files.macSelection ? rows.at(-1) : rows[0]
    return entry ? { entry, order: null } : true
  }
  // Past either end the index gives undefined. Unlike `at(-1)`, `rows[-1]` doesn't wrap round to
  // the last row.
  const entry = rows[at + (direction === 'up' ? -1 : 1)]
  return entry ? { entry, order: rows } : true
}
