/*
 * Lays out one folder as a scrolling list box and draws a window of its rows. Entries become
 * lines, with headings where the group changes, and the lines become a stack of tops in pixels.
 * That stack drives the window, the selection box, the content's height and scrolling to a row, so
 * these agree as long as the height constants match what is drawn. A column registers its reveal
 * function in a map shared with the view, and the active one also lends out its viewport.
 */
import { memo, useLayoutEffect, useMemo, useRef, type RefObject } from 'react'
import { Spinner } from '../../../../../kit/ui/spinner.tsx'
import type { Box, ListingEntry, ListingViewProps } from '../../contracts.ts'
import type { FileSystemGroup } from '../../../../../common/files/listing/sorting.ts'
import { GROUP_GAP, GROUP_HEADING, GroupHeading } from '../rows/group-heading.tsx'
import { revealSpan } from '../rows/reveal.ts'
import { beginSelectionBox, isOnRow, type RowHandlers } from '../rows/row-handlers.ts'
import { Section, sectionsOf } from '../rows/section.tsx'
import { rowsWithin, stackOf, useStackWindow } from '../rows/stack.ts'
import { useRoom } from '../rows/use-room.ts'
import { ColumnRow } from './column-row.tsx'

const ROW = 30
const PADDING = 4

type ColumnLine =
  | { type: 'entry'; entry: ListingEntry; place: number; group?: string }
  | { type: 'heading'; group: string; isFirst: boolean }

type FileSystemColumnProps = Pick<ListingViewProps, 'draggable' | 'marquee' | 'rowElements'> & {
  path: string
  label: string
  entries: readonly ListingEntry[]
  groupOf?: (entry: ListingEntry) => FileSystemGroup
  isLoading: boolean
  /** The folder that is open in the next column. */
  trailChildPath?: string
  // Each of these is set only if its row is in this column.
  selection: ReadonlySet<string>
  menuTargetChildPath?: string
  dropTargetChildPath?: string
  openBesideChildPath?: string
  tabStopChildPath?: string
  renamingChildPath?: string
  renderNameField?: ListingViewProps['renderNameField']
  handlers: RowHandlers
  /** The listing's own ref, for the column in which the arrow keys move. */
  listingViewportRef?: RefObject<HTMLDivElement | null>
  /** The functions that scroll a row into view, one for each column. */
  reveals: Map<string, (path: string) => void>
}

export const FileSystemColumn = memo(function FileSystemColumn({
  entries,
  groupOf,
  listingViewportRef,
  path: folder,
  reveals,
  ...props
}: FileSystemColumnProps) {
  const viewportRef = useRef<HTMLDivElement>(null)
  const contentRef = useRef<HTMLDivElement>(null)
  // Line i starts at stack[i], and stack[lines.length] is the total height. Three ungrouped
  // entries give 0, 30, 60 and 90, before padding.
  const lines = useMemo(() => linesOf(entries, groupOf), [entries, groupOf])
  const stack = useMemo(() => stackOf(lines, heightOf), [lines])
  const { end, start } = useStackWindow(stack, { leadingPx: PADDING, step: ROW, viewportRef })

  const room = useRoom(contentRef)
  useLayoutEffect(() => {
    if (!listingViewportRef) return undefined
    const viewport = viewportRef.current
    listingViewportRef.current = viewport
    // The ref is cleared only if it still holds this column's element, so a column that gives it
    // up can't wipe out one set by another column.
    return () => {
      if (listingViewportRef.current === viewport) listingViewportRef.current = null
    }
  }, [listingViewportRef])
  useLayoutEffect(() => {
    const reveal = (path: string) => {
      const index = lines.findIndex((line) => line.type === 'entry' && line.entry.path === path)
      // The row itself starts PADDING lower than stack[index], so this span leaves 4 px free on
      // both sides. The ungrouped row at index 2 covers 64 to 94, and the span covers 60 to 98.
      if (index >= 0) revealSpan(viewportRef.current, { start: stack[index], size: ROW + 2 * PADDING })
    }
    // Registered again whenever the lines change, as the function holds the lines and stack it was
    // made with.
    reveals.set(folder, reveal)
    return () => {
      if (reveals.get(folder) === reveal) reveals.delete(folder)
    }
  }, [folder, lines, reveals, stack])

  const touched = ({ bottom, top }: Box) => {
    // The box is measured from the content's top and the stack from below the padding, hence the
    // shift. Headings inside the box are dropped.
    const span = rowsWithin(stack, top - PADDING, bottom - PADDING)
    return lines.slice(span.start, span.end).flatMap((line) => (line.type === 'entry' ? line.entry.path : []))
  }
  const drawLine = (line: ColumnLine) => {
    if (line.type === 'heading') return <GroupHeading aria-hidden isFirst={line.isFirst} key={`group:${line.group}`} label={line.group} />
    // Names can't be fitted before the room is known, so until then only headings are drawn.
    if (!room) return undefined
    const { entry, place } = line
    const { path } = entry
    return (
      <ColumnRow
        draggable={props.draggable}
        elementRef={props.rowElements.refOf(path)}
        entry={entry}
        handlers={props.handlers}
        isBeside={props.openBesideChildPath === path}
        isInTrail={props.trailChildPath === path}
        isMarked={props.menuTargetChildPath === path || props.dropTargetChildPath === path}
        isSelected={props.selection.has(path)}
        isTabStop={props.tabStopChildPath === path}
        key={path}
        nameField={props.renamingChildPath === path ? props.renderNameField?.('text-sm') : undefined}
        place={place}
        room={room}
        siblings={entries.length}
      />
    )
  }
  // The content has its full height however few lines are drawn, and its top padding pushes the
  // drawn lines to their place. With ungrouped rows drawn from index 10 on, that is 4 + 300 = 304
  // px.
  return (
    <div
      className="min-h-0 flex-1 overflow-x-hidden overflow-y-auto [overflow-anchor:none]"
      data-file-system-folder={folder}
      ref={viewportRef}
    >
      {props.isLoading && !entries.length && (
        <div className="flex justify-center py-4 text-muted-foreground">
          <Spinner />
        </div>
      )}
      <div
        aria-label={props.label}
        aria-multiselectable
        className="relative mx-1.5 min-h-full text-sm"
        onPointerDown={(event) => {
          if (!isOnRow(event)) beginSelectionBox(event, props, { contentRef, touched, viewportRef })
        }}
        ref={contentRef}
        role="listbox"
        style={{ height: stack[lines.length] + 2 * PADDING, paddingTop: PADDING + stack[start] }}
      >
        {sectionsOf(lines.slice(start, end), ({ group }) => group).map((section) => (
          <Section key={section.label ?? ''} label={section.label}>
            {section.lines.map(drawLine)}
          </Section>
        ))}
      </div>
    </div>
  )
})

const heightOf = (line: ColumnLine) => (line.type === 'entry' ? ROW : GROUP_HEADING + (line.isFirst ? 0 : GROUP_GAP))

/**
 * Starts a heading whenever the label differs from that of the entry before, so entries must come
 * sorted by group: a label that returned later would get a second heading with the same key.
 * Labels A, A, B give heading A, places 1 and 2, heading B, place 3.
 */
function linesOf(entries: readonly ListingEntry[], groupOf: FileSystemColumnProps['groupOf']): readonly ColumnLine[] {
  const lines: ColumnLine[] = []
  let before: string | undefined
  entries.forEach((entry, index) => {
    const group = groupOf?.(entry).label
    if (group !== undefined && group !== before) lines.push({ type: 'heading', group, isFirst: before === undefined })
    before = group
    lines.push({ type: 'entry', entry, place: index + 1, ...(group !== undefined && { group }) })
  })
  return lines
}

/** The top of each entry in a column, in pixels within the scrolled content. Computed when it is first needed. */
export function columnTopsOf(entries: readonly ListingEntry[], groupOf: FileSystemColumnProps['groupOf']): (index: number) => number {
  if (!groupOf) return (index) => PADDING + index * ROW
  let tops: readonly number[] | undefined
  return (index) => {
    // Worked out once and then reused, with headings skipped so that the index counts entries
    // alone.
    if (!tops) {
      const lines = linesOf(entries, groupOf)
      const stack = stackOf(lines, heightOf)
      tops = lines.flatMap((line, at) => (line.type === 'entry' ? PADDING + stack[at] : []))
    }
    return tops[index]
  }
}
