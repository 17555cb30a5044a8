import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type DragEvent } from 'react'
import { folderOf } from '../../../../shared/host-path.ts'
import {
  endOwnFileDrag,
  ownFileDragInAir,
  ownRowsInAir,
  releaseSelfFileDrag,
  SPRING_AFTER_MS,
} from '../../../common/files/drag/own-drag.ts'
import { hostPathIn } from '../page/host-paths.ts'
import type { PageNow } from './page-now.ts'
import { pathsOfFiles } from './paste.ts'
import { placeFiles } from './place-files.ts'

const STILL_WITHIN_PX = 6

type Dragged = DragEvent | globalThis.DragEvent

type Places = {
  dropIntoOf: (target: EventTarget | null) => string
  springFolderOf: (target: EventTarget | null) => string | null
}

/** Handles files dropped on the listing, and opens folders while a drag rests on them. */
export function useFileDrops(page: () => PageNow, places: Places) {
  const [into, setInto] = useState<string | null>(null)
  const rest = useRef<{ folder: string; over: EventTarget; timer: ReturnType<typeof setTimeout>; x: number; y: number } | null>(null)
  /** The folder that has just opened. A drop goes there until the pointer moves, whatever is under it now. */
  const opened = useRef<{ folder: string; x: number; y: number } | null>(null)
  const latest = useRef(places)
  useLayoutEffect(() => {
    latest.current = places
  })

  const endRest = useCallback(() => {
    clearTimeout(rest.current?.timer)
    rest.current = null
  }, [])
  const leave = useCallback(() => {
    endRest()
    opened.current = null
    setInto(null)
    page().endSpring(false)
  }, [endRest, page])
  useEffect(() => {
    // A drag that started in this window and ended elsewhere. Other drags don't fire this event.
    addEventListener('dragend', leave)
    // If the row under the drag was rendered again, no `dragleave` event fires.
    const onEnter = ({ target }: Event) => {
      if (target instanceof Element && !target.closest('[data-files-listing]')) leave()
    }
    addEventListener('dragenter', onEnter, { capture: true })
    return () => {
      removeEventListener('dragend', leave)
      removeEventListener('dragenter', onEnter, { capture: true })
      endRest()
    }
  }, [endRest, leave])

  const handlers = useMemo(() => {
    const takes = ({ dataTransfer }: Dragged) =>
      hostPathIn(page().root, '') !== undefined && (ownFileDragInAir() || dataTransfer?.types.includes('Files'))

    function folderJustOpened({ clientX, clientY }: Dragged): string | undefined {
      const { folder, x, y } = opened.current ?? { x: Infinity, y: Infinity }
      if (Math.hypot(clientX - x, clientY - y) < STILL_WITHIN_PX) return folder
      opened.current = null
      return undefined
    }

    function onDragOver(event: DragEvent) {
      if (!takes(event)) return
      event.preventDefault()
      event.stopPropagation()
      event.dataTransfer.dropEffect = ownRowsInAir() ? 'move' : 'copy'
      const here = folderJustOpened(event)
      setInto(here ?? latest.current.dropIntoOf(event.target))
      const folder = here === undefined ? latest.current.springFolderOf(event.target) : null
      if (rest.current) Object.assign(rest.current, { over: event.target, x: event.clientX, y: event.clientY })
      if (folder === (rest.current?.folder ?? null)) return
      endRest()
      if (folder === null) return
      const timer = setTimeout(() => {
        if (rest.current) {
          const { over, x, y } = rest.current
          opened.current = { folder, x, y }
          // Until the pointer moves, the browser tells of a drop where the pointer was last, even if that is no longer on the page.
          const onLateDrop = (drop: Event) => over instanceof Node && !over.isConnected && void onDrop(drop as globalThis.DragEvent)
          over.addEventListener('drop', onLateDrop, { once: true })
        }
        page().springInto(folder)
      }, SPRING_AFTER_MS)
      rest.current = { folder, over: event.target, timer, x: event.clientX, y: event.clientY }
    }

    function onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) leave()
    }

    async function onDrop(event: Dragged) {
      if (!takes(event)) return
      event.preventDefault()
      event.stopPropagation()
      const target = folderJustOpened(event) ?? latest.current.dropIntoOf(event.target)
      opened.current = null
      const files = Array.from(event.dataTransfer?.files ?? [])
      const isOwn = ownFileDragInAir()
      const op = ownRowsInAir() ? 'move' : 'copy'
      const own = releaseSelfFileDrag()
      endOwnFileDrag()
      endRest()
      setInto(null)
      page().endSpring(target === page().current)
      const folder = hostPathIn(page().root, target)
      // The files were dropped where they already are.
      if (isOwn && own.every((path) => folderOf(path) === folder)) return
      const paths = isOwn ? own : await pathsOfFiles(files)
      await placeFiles({ op, into: target, paths }, page)
    }
    return { onDragEnter: onDragOver, onDragLeave, onDragOver, onDrop: (event: DragEvent) => void onDrop(event) }
  }, [endRest, leave, page])

  return { dropTargetPath: into, handlers }
}
