/*
 * Draws a listing as one column of fixed-height names and registers that same component for every
 * layout, with a bare file name as the stage. Selection, renaming, dragging and opening belong to
 * the listing and arrive through the props; the view contributes geometry and order. Keyboard
 * moves, scrolling, the marquee and row placement all derive from the row height and the index in
 * `entries`, so these must agree.
 */
import { useRef, type ComponentType } from 'react'
import type { ListingViewProps, ListingViews } from './contracts.ts'
import { useListingNav } from './hooks/use-listing-nav.ts'
import { scrollIndexIntoView, useVirtualWindow } from './model/virtual-window.ts'

/**
 * In pixels, and equal to the row's h-7.5 class at a 16px root font size; change both together.
 */
const ROW = 30

/** A list with nothing but names: what a view owes the listing, and no more. */
function ThinView(view: ListingViewProps) {
  const { entries, rowGestures, viewportRef } = view
  const content = useRef<HTMLDivElement>(null)
  const { end, start } = useVirtualWindow({ count: entries.length, itemStride: ROW, viewportRef })
  const orderOf = () => entries
  const at = entries.findIndex(({ path }) => path === view.selectedPath)
  useListingNav(view.navRef, {
    rows: entries,
    // Sideways keys are declined with false. With nothing selected the first entry is taken and
    // the order is null; a step past either end finds no entry and returns true.
    move(direction) {
      if (direction === 'left' || direction === 'right') return false
      const next = entries[at < 0 ? 0 : at + (direction === 'up' ? -1 : 1)]
      return next ? { entry: next, order: at < 0 ? null : entries } : true
    },
    // A path that is not listed gives index -1, which scrolls nothing.
    reveal: (path) =>
      scrollIndexIntoView({
        index: entries.findIndex((entry) => entry.path === path),
        itemSize: ROW,
        itemStride: ROW,
        viewport: viewportRef.current,
      }),
    topOf: (index) => index * ROW,
  })
  return (
    <div
      ref={viewportRef}
      className="min-h-0 flex-1 overflow-y-auto"
      onPointerDown={(event) => {
        // A press on a name goes to the row's own handler below, so it must not start a marquee as
        // well.
        if (event.target instanceof Element && event.target.closest('[data-file-system-name], input')) return
        const [box, viewport] = [content.current, viewportRef.current]
        if (!box || !viewport) return
        // Computed from positions, because rows outside the window have no element to measure. A
        // box from 45 to 95 touches rows 1 to 3; a top above the list is clamped to 0.
        const touched = ({ bottom, top }: { bottom: number; top: number }) =>
          entries.slice(Math.max(0, Math.floor(top / ROW)), Math.floor(bottom / ROW) + 1).map(({ path }) => path)
        view.marquee.press(event, { content: box, viewport, touched })
      }}
    >
      <div
        ref={content}
        aria-multiselectable
        className="relative min-h-full"
        role="listbox"
        style={{ height: entries.length * ROW }}
        tabIndex={-1}
      >
        {entries.slice(start, end).map((entry, index) => {
          // `index` counts within the drawn slice, so `start` is added wherever the true place
          // matters: with start 12, index 3 stands at 450px and is announced as item 16.
          const { path } = entry
          // The row being renamed cannot be dragged, which leaves the pointer free to select text
          // in its field.
          const isEditing = view.renamingPath === path
          return (
            <div
              key={path}
              ref={view.rowElements.refOf(path)}
              aria-posinset={start + index + 1}
              aria-selected={view.selection.has(path)}
              aria-setsize={entries.length}
              className="absolute flex h-7.5 w-full items-center px-3 text-sm -outline-offset-3 aria-selected:bg-brand-soft"
              data-file-system-item={path}
              draggable={view.draggable && !isEditing}
              role="option"
              style={{ top: (start + index) * ROW }}
              tabIndex={view.tabStopPath === path ? 0 : -1}
              onClick={(event) => rowGestures.click(entry, event, orderOf)}
              onContextMenu={(event) => view.onItemContextMenu(entry, event)}
              onDoubleClick={() => {
                rowGestures.doubleClick()
                view.onOpen(entry)
              }}
              onPointerDown={(event) => {
                // Uses the same name marker as the viewport's handler, so a press on a name is a
                // row press and one elsewhere in the row bubbles up to the marquee.
                if (event.target instanceof Element && event.target.closest('[data-file-system-name]'))
                  rowGestures.press(entry, event, orderOf)
              }}
            >
              {isEditing ? view.renderNameField() : <span data-file-system-name>{entry.name}</span>}
            </div>
          )
        })}
      </div>
    </div>
  )
}

const view: ComponentType<ListingViewProps> = ThinView
export const THIN_VIEWS: ListingViews = {
  columns: view,
  gallery: view,
  icons: view,
  list: view,
  table: view,
  stage: ({ file }) => <p>{file.name}</p>,
}
