import { useCallback, useEffect, useMemo, useRef, type DragEvent, type MouseEvent, type PointerEvent } from 'react'
import { api } from '../../base/bridge-api.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { counted } from '../../../kit/tools/counted.ts'
import { endOwnFileDrag, trackSelfFileDrag } from './own-drag.ts'

export type DraggedFile = {
  /** The path in this computer's own notation. */
  hostPath: string
  /** Set if the path ends in another name, like that of an earlier version. */
  name?: string
  /** Other files that are dragged along. */
  others?: readonly string[]
  folders?: readonly string[]
}

type FileDragBindings = {
  /**
   * Set this on the element that is dragged. In an area, set it on the rows and not on the area itself, where it would prevent selecting
   * text in fields.
   */
  draggable: boolean
  onClickCapture: (event: MouseEvent) => void
  onDragStart: (event: DragEvent) => void
  onPointerDown: (event: PointerEvent) => void
}

const pathsOf = ({ hostPath, others = [] }: DraggedFile) => [hostPath, ...others]

const canDrag = () => api?.startFileDrag !== undefined

/** Makes an element the handle of a file. The file can be dragged out of the window as from the system's own file manager. */
export function useFileDrag(file: DraggedFile | undefined): FileDragBindings {
  const { arm, guardClick, press } = useDragGesture()
  const draggable = file !== undefined && canDrag()
  return {
    draggable,
    onClickCapture: guardClick,
    onDragStart: arm,
    onPointerDown: (event) => press(event, draggable ? file : undefined),
  }
}

/** Does the same for an element that shows many files. `resolve` returns the file under an event. */
export function useFileDragArea(resolve: ((event: PointerEvent) => DraggedFile | undefined) | undefined): FileDragBindings {
  const { arm, guardClick, isPressed, press } = useDragGesture({ isRows: true })
  const draggable = resolve !== undefined && canDrag()
  return {
    draggable,
    onClickCapture: guardClick,
    // If the press began on selected text in a field, the text is dragged instead.
    onDragStart: (event) => isPressed() && arm(event),
    onPointerDown: (event) => press(event, draggable ? resolve(event) : undefined),
  }
}

/**
 * Follows one press at a time, until the pointer is released or the drag begins, which hands the files to the system. The browser starts a
 * drag only once the pointer has moved far enough. A press that ends earlier is a click.
 */
function useDragGesture({ isRows = false } = {}) {
  const pressed = useRef<{ file: DraggedFile; stop: () => void } | null>(null)
  const wasDragged = useRef(false)

  const end = useCallback(() => {
    pressed.current?.stop()
    pressed.current = null
  }, [])
  useEffect(() => end, [end])

  return useMemo(
    () => ({
      isPressed: () => pressed.current !== null,
      press: (event: Pick<PointerEvent, 'button'>, file: DraggedFile | undefined) => {
        wasDragged.current = false
        end()
        if (!file || event.button !== 0) return
        const stopped = new AbortController()
        api?.prepareFileDrag?.(pathsOf(file))
        const options = { capture: true, signal: stopped.signal }
        pressed.current = { file, stop: () => stopped.abort() }
        window.addEventListener('pointerup', end, options)
        window.addEventListener('pointercancel', end, options)
      },
      arm: (event: DragEvent) => {
        const file = pressed.current?.file
        end()
        if (!file) return event.preventDefault()
        const paths = pathsOf(file)
        trackSelfFileDrag(paths, { isRows, ...(file.folders && { folders: file.folders }) })
        wasDragged.current = true
        // Another program may move files out of a folder's rows, but never what a chat only shows.
        event.dataTransfer.effectAllowed = isRows ? 'all' : 'copyLink'
        drawPicture(event, paths.length > 1 ? counted(paths.length, 'item') : (file.name ?? nameOf(file.hostPath)))
        api?.startFileDrag(paths, event.dataTransfer)
        if (!event.dataTransfer.types.length) {
          // None of the files exist any more.
          event.preventDefault()
          endOwnFileDrag()
        }
      },
      /** Prevents the click after a drag. */
      guardClick: (event: MouseEvent) => {
        // Clicks by keyboard don't follow a press.
        if (!wasDragged.current || event.detail === 0) return
        wasDragged.current = false
        event.preventDefault()
        event.stopPropagation()
      },
    }),
    [end, isRows],
  )
}

/** By itself, the browser shows the pressed row, however many files there are, and over the name of the place where they would go. */
function drawPicture({ dataTransfer }: DragEvent, words: string): void {
  const picture = document.createElement('div')
  picture.className =
    'fixed -top-20 left-0 max-w-60 truncate rounded-md bg-brand px-2.5 py-1 text-sm font-medium text-brand-foreground tabular-nums'
  picture.textContent = words
  document.body.append(picture)
  dataTransfer.setDragImage(picture, -12, -18)
  // The browser takes the picture once this event has been handled.
  setTimeout(() => picture.remove())
}
