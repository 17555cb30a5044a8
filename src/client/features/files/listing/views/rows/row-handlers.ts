import { useLayoutEffect, useMemo, useRef, type MouseEvent, type PointerEvent, type RefObject } from 'react'
import { isMacOS } from '../../../../../../shared/os-conventions.ts'
import type { Box, ListingEntry, ListingViewProps } from '../../contracts.ts'

/** The pointer events of a row. The object stays the same for the life of a view, so that rendering the view doesn't render its rows. */
export type RowHandlers = {
  onPointerDown: (event: PointerEvent<HTMLElement>) => void
  onClick: (event: MouseEvent<HTMLElement>) => void
  onDoubleClick: (event: MouseEvent<HTMLElement>) => void
  onContextMenu: (event: MouseEvent<HTMLElement>) => void
}
type ListingHandlers = {
  rowHandlers: RowHandlers
  /** For the element that contains the rows. */
  onEmptyPointerDown: (event: PointerEvent) => void
  /** Expands or collapses a folder in place. */
  fold: (path: string) => void
}

type Rows = {
  /** The rows among which a Shift-click on an entry extends the selection. */
  orderOf: (entry: ListingEntry) => readonly ListingEntry[]
  /** The area in which a box can be dragged over the rows. */
  boxes?: BoxArea
  /** Whether a drag on the empty part of a row starts a box, unless that drags the selected rows. */
  hasRoomInRows?: boolean
  onFold?: (path: string) => void
  /** Called before a row's context menu opens. */
  onMenu?: (entry: ListingEntry) => void
}

type BoxArea = {
  contentRef: RefObject<HTMLElement | null>
  viewportRef: RefObject<HTMLElement | null>
  /** Returns the paths that a box touches. */
  touched: (box: Box) => readonly string[]
}

export function beginSelectionBox(event: PointerEvent, { marquee }: Pick<ListingViewProps, 'marquee'>, boxes: BoxArea | undefined): void {
  const [content, viewport] = [boxes?.contentRef.current, boxes?.viewportRef.current]
  if (boxes && content && viewport) marquee.press(event, { content, viewport, touched: boxes.touched })
}
export const isOnRow = ({ target }: PointerEvent): boolean =>
  target instanceof Element && target.closest('[data-file-system-item]') !== null

export function useRowHandlers(props: ListingViewProps, rows: Rows): ListingHandlers {
  const latest = useRef({ props, rows })
  useLayoutEffect(() => {
    latest.current = { props, rows }
  })
  return useMemo(() => {
    const entryOf = ({ currentTarget }: { currentTarget: HTMLElement }) =>
      entryAt(latest.current.props, currentTarget.dataset.fileSystemItem)
    const beginBoxHere = (event: PointerEvent) => beginSelectionBox(event, latest.current.props, latest.current.rows.boxes)
    return {
      rowHandlers: {
        onPointerDown(event) {
          const entry = entryOf(event)
          if (!entry) return
          const { props: now, rows: drawn } = latest.current
          const isDragged = now.draggable && now.selection.has(entry.path)
          if (drawn.hasRoomInRows && now.renamingPath === null && !isDragged && isOnRoom(event)) beginBoxHere(event)
          else now.rowGestures.press(entry, event, () => latest.current.rows.orderOf(entry))
        },
        onClick(event) {
          const entry = entryOf(event)
          if (entry) latest.current.props.rowGestures.click(entry, event, () => latest.current.rows.orderOf(entry))
        },
        onDoubleClick(event) {
          const entry = entryOf(event)
          if (!entry) return
          latest.current.props.rowGestures.doubleClick()
          latest.current.props.onOpen(entry)
        },
        onContextMenu(event) {
          const entry = entryOf(event)
          if (!entry) return
          latest.current.rows.onMenu?.(entry)
          latest.current.props.onItemContextMenu(entry, event)
        },
      },
      onEmptyPointerDown(event) {
        if (!isOnRow(event)) beginBoxHere(event)
      },
      fold: (path) => latest.current.rows.onFold?.(path),
    }
  }, [])
}

const entryAt = ({ index }: Pick<ListingViewProps, 'index'>, path: string | null | undefined): ListingEntry | undefined =>
  path === null || path === undefined ? undefined : path.endsWith('/') ? index.folders.get(path) : index.files.get(path)

/** Whether the mouse was pressed on the empty part of a row, beside its name and icon. */
const isOnRoom = ({ button, ctrlKey, pointerType, target }: PointerEvent) =>
  button === 0 &&
  pointerType === 'mouse' &&
  !(ctrlKey && isMacOS()) &&
  target instanceof Element &&
  !target.closest('[data-file-system-name-text],[data-file-system-glyph],input')
