import { useLayoutEffect, useMemo, useRef, type MouseEvent, type PointerEvent, type RefObject } from 'react'
import { isMacOS } from '../../../../../shared/os-conventions.ts'
import type { Box, ListingEntry, ListingViewProps } from '../../contracts.ts'

/** What a row tells of the pointer. The same object for the life of a view, so that a drawing of the view leaves its rows alone. */
export type RowHandlers = {
  onPointerDown: (event: PointerEvent<HTMLElement>) => void
  onClick: (event: MouseEvent<HTMLElement>) => void
  onDoubleClick: (event: MouseEvent<HTMLElement>) => void
  onContextMenu: (event: MouseEvent<HTMLElement>) => void
}
type ListingHandlers = {
  rowHandlers: RowHandlers
  /** For the element that the rows stand in. */
  onEmptyPointerDown: (event: PointerEvent) => void
  /** Unfolds a folder in its place, or folds it. */
  fold: (path: string) => void
}

type Rows = {
  /** The rows among which a Shift-click on an entry extends. */
  orderOf: (entry: ListingEntry) => readonly ListingEntry[]
  /** Where a box can be dragged over the rows. */
  boxes?: BoxArea
  /** The empty parts of a row begin a box. */
  hasRoomInRows?: boolean
  onFold?: (path: string) => void
  /** Before the menu of a row opens. */
  onMenu?: (entry: ListingEntry) => void
}

type BoxArea = {
  contentRef: RefObject<HTMLElement | null>
  viewportRef: RefObject<HTMLElement | null>
  /** The paths that a box meets. */
  touched: (box: Box) => readonly string[]
}

export function beginBox(event: PointerEvent, { marquee }: Pick<ListingViewProps, 'marquee'>, boxes: BoxArea | undefined): void {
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
    const beginBoxHere = (event: PointerEvent) => beginBox(event, latest.current.props, latest.current.rows.boxes)
    return {
      rowHandlers: {
        onPointerDown(event) {
          const entry = entryOf(event)
          if (!entry) return
          const { props: now, rows: drawn } = latest.current
          if (drawn.hasRoomInRows && now.renamingPath === null && isOnRoom(event)) beginBoxHere(event)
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

/** A mouse press on what a row leaves free beside its name and icon. */
const isOnRoom = ({ button, ctrlKey, pointerType, target }: PointerEvent) =>
  button === 0 &&
  pointerType === 'mouse' &&
  !(ctrlKey && isMacOS()) &&
  target instanceof Element &&
  !target.closest('[data-file-system-name-text],[data-file-system-glyph],input')
