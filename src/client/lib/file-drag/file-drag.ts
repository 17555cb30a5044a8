import { useCallback, useEffect, useMemo, useRef, type DragEvent, type MouseEvent, type PointerEvent } from 'react'
import { api } from '../bridge-api.ts'
import { counted } from '../counted.ts'
import { endOwnFileDrag, trackSelfFileDrag } from './own-drag.ts'

export type DraggedFile = {
  /** As this computer writes it. */
  hostPath: string
  /** What the same drag carries besides. */
  others?: readonly string[]
  /** Which of all these are folders. */
  folders?: readonly string[]
}

type FileDragBindings = {
  /** For the element that is dragged. An area's rows carry it, never the area: its fields would lose the selecting of text. */
  draggable: boolean
  onClickCapture: (event: MouseEvent) => void
  onDragStart: (event: DragEvent) => void
  onPointerDown: (event: PointerEvent) => void
}

const pathsOf = ({ hostPath, others = [] }: DraggedFile) => [hostPath, ...others]

const canDrag = () => api?.startFileDrag !== undefined

/** Makes one element the handle of a file: it drags out of the window as from the system's own file manager. */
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

/** The same for an element that draws many files; `resolve` answers the one under an event. */
export function useFileDragArea(resolve: ((event: PointerEvent) => DraggedFile | undefined) | undefined): FileDragBindings {
  const { arm, guardClick, isPressed, press } = useDragGesture({ isRows: true })
  const draggable = resolve !== undefined && canDrag()
  return {
    draggable,
    onClickCapture: guardClick,
    // Selected text in a field drags as text.
    onDragStart: (event) => isPressed() && arm(event),
    onPointerDown: (event) => press(event, draggable ? resolve(event) : undefined),
  }
}

/**
 * One press at a time, until the pointer comes up or the page begins to drag, which hands the files to the system. The browser waits
 * until the pointer has moved far enough; a press that ends before is a click.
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
        event.dataTransfer.effectAllowed = 'all'
        if (paths.length > 1) drawCount(event, paths.length)
        api?.startFileDrag(paths, event.dataTransfer)
        if (!event.dataTransfer.types.length) {
          // Nothing that was to be carried is there any more.
          event.preventDefault()
          endOwnFileDrag()
        }
      },
      /** Stops the click of a press that was a drag. */
      guardClick: (event: MouseEvent) => {
        // The keyboard's clicks follow no press.
        if (!wasDragged.current || event.detail === 0) return
        wasDragged.current = false
        event.preventDefault()
        event.stopPropagation()
      },
    }),
    [end, isRows],
  )
}

/** The browser's own picture of a drag shows one row, whatever it carries. */
function drawCount({ dataTransfer }: DragEvent, count: number): void {
  const picture = document.createElement('div')
  picture.className = 'fixed -top-20 left-0 rounded-md bg-brand px-2.5 py-1 text-sm font-medium text-brand-foreground tabular-nums'
  picture.textContent = counted(count, 'item')
  document.body.append(picture)
  dataTransfer.setDragImage(picture, -12, -4)
  // Its picture is taken once this event has been handled.
  setTimeout(() => picture.remove())
}
