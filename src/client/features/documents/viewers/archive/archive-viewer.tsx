/*
 * Reads an archive's list of members and draws it as a tree that can be browsed by mouse or
 * keyboard. The query turns the members into folders, the tree flattens these into rows for the
 * paths that are open, and only the rows in the virtual window are drawn. Focus stays on the
 * scrolling box, which names the active row by its id, so rows never take the focus themselves.
 * The open paths and the active index are state of the mounted tree, which is why they outlast a
 * change of its data.
 */
import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { ChevronRight } from 'lucide-react'
import { useId, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { useFileOpenControl } from '../../../../common/files/open/file-open-target.ts'
import { OpenTargetIcon } from '../../../../common/files/open/open-target-icon.tsx'
import { isMacOS } from '../../../../../shared/os-conventions.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { counted } from '../../../../kit/tools/counted.ts'
import { formatByteSize } from '../../../../common/files/listing/sorting.ts'
import { useVirtualWindow } from '../../../../common/files/listing/virtual-window.ts'
import { FileTypeIcon } from '../../../../common/file-visuals/file-type-icon.tsx'
import { FileSystemFolderGlyph } from '../../../../common/file-visuals/folder-glyph.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import type { FileRef } from '../../../../common/files/file-ref.ts'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'
import { ViewerToolbar, ViewerToolbarSpacer } from '../toolbar/viewer-toolbar.tsx'
import { archiveTree, archiveRows, type ArchiveFolder, type ArchiveRow } from './archive-tree.ts'
import { readArchive } from './read-members.ts'

/**
 * Must equal the height of `Row`, whose class `h-7.5` is 30px at the default spacing. Row
 * positions, the virtual window and scrolling all multiply by it.
 */
const ROW_PX = 30
/**
 * Added for each level to a base of 4px: depth 2 starts at 36px, and everything from depth 12 on
 * at 196px.
 */
const INDENT_PX = 16
/** Deeper folders aren't indented further, or their names would have no room left. */
const DEEPEST_INDENT = 12

/** Shows an archive as the folders that it unpacks into, or `fallback` if it can't be read. */
export function ArchiveViewer({ fallback, file }: { fallback: ReactNode; file: FileRef }) {
  const { data, isError } = useQuery({
    queryKey: ['archive', file.url],
    // Passing the signal on lets the query stop its requests when the viewer closes or moves to
    // another address.
    async queryFn({ signal }) {
      const { isCut, members } = await readArchive(file.url, signal)
      return { isCut, top: archiveTree(members) }
    },
    gcTime: 0,
    // Keep the tree, with its open folders, while the next version of the archive loads.
    placeholderData: keepPreviousData,
    retry: false,
    structuralSharing: false,
  })
  // Comes first, because without retries a single failed read ends here, even if an earlier
  // version was on screen: the previous data only stands in while the new query is pending.
  if (isError) return fallback
  if (!data) return <FileLoading />
  // If the list was cut, the count and size cover just the members that were read.
  const { isCut, top } = data
  return (
    <div className="@container absolute inset-0 flex flex-col">
      <ViewerToolbar aria-label="Archive">
        <span className="min-w-0 truncate px-1.5 tabular-nums">
          {isCut && 'The first '}
          {counted(top.fileCount, 'file')}
          <span className="text-muted-foreground">{`, ${formatByteSize(top.size)} unpacked`}</span>
        </span>
        <ViewerToolbarSpacer />
        <ExtractButton file={file} />
      </ViewerToolbar>
      {top.children.length ? <ArchiveTree top={top} /> : <p className="m-auto p-6 text-sm text-muted-foreground">This archive is empty.</p>}
    </div>
  )
}

/** Opens the archive in the computer's own program for archives. */
function ExtractButton({ file }: { file: FileRef }) {
  const { open, openLabel, showOpen } = useFileOpenControl(file, { loadCandidates: false })
  if (!showOpen) return null
  return (
    <Button className="h-7" onClick={open} size="sm" variant="ghost">
      <OpenTargetIcon className="size-4" file={file} />
      {/* On macOS, opening an archive extracts it into its own folder without showing a window. */}
      {isMacOS() ? 'Extract' : openLabel}
    </Button>
  )
}

/**
 * Needs at least one child in `top`, since `rows[current]` must exist when a key is pressed. For
 * an archive without files the caller shows a text instead.
 */
function ArchiveTree({ top }: { top: ArchiveFolder }) {
  // Paths of the open folders. A path that a new version of the archive lacks does no harm here,
  // and its folder is open again if it comes back.
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set())
  // An index into `rows`. Opening or closing the active folder keeps it right, because only rows
  // below that folder come or go.
  const [active, setActive] = useState(0)
  const rows = useMemo(() => archiveRows(top, open), [open, top])
  // The archive may have fewer rows now than when the person chose this one.
  const current = Math.min(active, rows.length - 1)
  const viewport = useRef<HTMLDivElement>(null)
  const drawn = useVirtualWindow({ count: rows.length, itemStride: ROW_PX, viewportRef: viewport })
  const id = useId()

  function toggle({ node }: ArchiveRow) {
    if (node.kind !== 'folder') return
    // A copy, because React ignores a state update with the same set, and `rows` is only worked
    // out again for a new one.
    const next = new Set(open)
    // `delete` returns false if the path wasn't in the set, which means that the folder was closed
    // and has to open.
    if (!next.delete(node.path)) next.add(node.path)
    setOpen(next)
  }
  // Makes a row active and scrolls just far enough to show it. Clamps the index, so callers can
  // pass one beyond either end of the list.
  function goTo(index: number) {
    const at = Math.min(Math.max(index, 0), rows.length - 1)
    setActive(at)
    const box = viewport.current
    if (!box) return
    // Both edges include the padding of the box. Row 10 spans 300 to 346; in a box 200px high at
    // the top of its scroll, `scrollTop` becomes 146, and the row, drawn from 308 to 338, keeps
    // 8px below it.
    const [first, last] = [at * ROW_PX, (at + 1) * ROW_PX + 2 * PADDING_PX]
    if (first < box.scrollTop) box.scrollTop = first
    else if (last > box.scrollTop + box.clientHeight) box.scrollTop = last - box.clientHeight
  }
  /** Returns whether the tree has used the key. */
  function take(key: string): boolean {
    const row = rows[current]
    const isOpen = open.has(row.node.path)
    const isFolder = row.node.kind === 'folder'
    // One row less than fits, so that a page keeps a row of the one before: 300px gives 9.
    const page = Math.floor((viewport.current?.clientHeight ?? 0) / ROW_PX) - 1
    // The order of these cases matters. ArrowRight opens a closed folder, and only on an open one
    // moves to the next row, its first child. An ArrowLeft that closes nothing goes to the nearest
    // row above with a smaller depth, which is the parent; at depth 0 it stays. Enter on a file
    // counts as used but does nothing.
    if (key === 'ArrowDown') goTo(current + 1)
    else if (key === 'ArrowUp') goTo(current - 1)
    else if (key === 'PageDown') goTo(current + page)
    else if (key === 'PageUp') goTo(current - page)
    else if (key === 'Home') goTo(0)
    else if (key === 'End') goTo(rows.length - 1)
    else if (key === 'Enter' || (key === 'ArrowRight' && isFolder && !isOpen) || (key === 'ArrowLeft' && isFolder && isOpen)) toggle(row)
    else if (key === 'ArrowRight' && isFolder) goTo(current + 1)
    else if (key === 'ArrowLeft') goTo(row.depth ? rows.findLastIndex(({ depth }, index) => index < current && depth < row.depth) : current)
    else return false
    // Also true for keys that couldn't move any further, such as ArrowUp on the first row, so the
    // browser doesn't act on them either.
    return true
  }

  return (
    <div
      aria-activedescendant={`${id}${current}`}
      aria-label="Files in the archive"
      className="min-h-0 flex-1 overflow-y-auto p-2 outline-none focus-visible:outline-3 focus-visible:-outline-offset-3 focus-visible:outline-ring/50"
      onKeyDown={(event: KeyboardEvent) => {
        // Combinations with a modifier are left to other shortcuts. `take` has to be tested last,
        // because it already acts on the key.
        if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey || !take(event.key)) return
        // Without this the browser would also scroll the box for arrows, Page Down or End, on top
        // of what `goTo` did.
        event.preventDefault()
        event.stopPropagation()
      }}
      ref={viewport}
      role="tree"
      tabIndex={0}
    >
      <div className="relative" style={{ height: rows.length * ROW_PX }}>
        {rows.slice(drawn.start, drawn.end).map((row, offset) => {
          // Counts from the first row of the whole list, not of the drawn part, as `current`, the
          // ids and the positions do.
          const index = drawn.start + offset
          return (
            <Row
              id={`${id}${index}`}
              index={index}
              isActive={index === current}
              isOpen={open.has(row.node.path)}
              // An archive may hold two files with the same path.
              key={index}
              onPress={() => {
                // On a file this is all that a click does, as `toggle` ignores anything but
                // folders.
                setActive(index)
                toggle(row)
              }}
              row={row}
            />
          )
        })}
      </div>
    </div>
  )
}

/**
 * Equals the `p-2` of the scrolling box. The rows lie inside that padding, so `goTo` has to allow
 * for it.
 */
const PADDING_PX = 8

type RowProps = { id: string; index: number; isActive: boolean; isOpen: boolean; onPress: () => void; row: ArchiveRow }

/**
 * Placed by its index, because the rows above it may not be in the page to push it down. For a
 * file the chevron is hidden but keeps its space, so that names at one depth line up.
 */
function Row({ id, index, isActive, isOpen, onPress, row: { depth, node } }: RowProps) {
  const isFolder = node.kind === 'folder'
  return (
    <div
      aria-expanded={isFolder ? isOpen : undefined}
      aria-level={depth + 1}
      aria-selected={isActive}
      className={cn(
        'absolute inset-x-0 flex h-7.5 items-center gap-1.5 rounded-md pr-2 text-sm select-none hover:bg-accent',
        isActive && 'bg-accent',
      )}
      id={id}
      onClick={onPress}
      role="treeitem"
      style={{ paddingLeft: 4 + Math.min(depth, DEEPEST_INDENT) * INDENT_PX, top: index * ROW_PX }}
    >
      <ChevronRight
        absoluteStrokeWidth
        className={cn('shrink-0 text-muted-foreground transition-[rotate]', isOpen && 'rotate-90', !isFolder && 'invisible')}
        size={14}
        strokeWidth={1.5}
      />
      {isFolder ? <FileSystemFolderGlyph className="size-4 shrink-0" /> : <FileTypeIcon className="size-4 shrink-0" fileName={node.name} />}
      <span className="min-w-0 flex-1 truncate" title={node.name}>
        {node.name}
      </span>
      {isFolder && (
        <span className="hidden shrink-0 text-xs text-muted-foreground tabular-nums @md:inline">{counted(node.fileCount, 'file')}</span>
      )}
      <span className="w-16 shrink-0 text-right text-xs text-muted-foreground tabular-nums">
        {formatByteSize(isFolder ? node.size : node.entry.uncompressedSize)}
      </span>
    </div>
  )
}
