import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type DragEvent } from 'react'
import { SPRING_AFTER_MS } from '../../../common/files/drag/own-drag.ts'
import { hostPathIn } from '../page/host-paths.ts'
import { carriesFiles, dropEffectOn, placeDropped, type Dragged } from './dropped-files.ts'
import type { PageNow } from './page-now.ts'

const STILL_WITHIN_PX = 6

type Places = {
  dropIntoOf: (target: EventTarget | null) => string
  springFolderOf: (target: EventTarget | null) => string | null
}

/** If a drag has opened a place beside the listing or in the path above, the pointer crosses these areas on its way into that folder. */
const isAroundListing = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-files-page],[data-location-row]') !== null

/** Handles files dropped on the listing, and opens folders while a drag rests on them. */
export function useFileDrops(page: () => PageNow, places: Places) {
  const [into, setInto] = useState<string | null>(null)
  const rest = useRef<{ folder: string; over: EventTarget; timer: ReturnType<typeof setTimeout>; x: number; y: number } | null>(null)
  /** The folder that has just opened. A drop goes there until the pointer moves, whatever is under it now. */
  const opened = useRef<{ folder: string; x: number; y: number } | null>(null)
  /** Whether the drag is over the listing. */
  const isOver = useRef(false)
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
    isOver.current = false
    opened.current = null
    setInto(null)
    page().endSpring(false)
  }, [endRest, page])
  useEffect(() => {
    // A drag that started in this window and ended elsewhere. Other drags don't fire this event.
    addEventListener('dragend', leave)
    // If the row under the drag was rendered again, no `dragleave` event fires.
    const onEnter = ({ target }: Event) => {
      const isInside = target instanceof Element && target.closest('[data-files-listing]') !== null
      if (!isInside && (isOver.current || !isAroundListing(target))) leave()
    }
    const onLeave = ({ relatedTarget }: globalThis.DragEvent) => relatedTarget === null && leave()
    addEventListener('dragenter', onEnter, { capture: true })
    addEventListener('dragleave', onLeave, { capture: true })
    return () => {
      removeEventListener('dragend', leave)
      removeEventListener('dragenter', onEnter, { capture: true })
      removeEventListener('dragleave', onLeave, { capture: true })
      endRest()
    }
  }, [endRest, leave])

  const handlers = useMemo(() => {
    const takes = (event: Dragged) => hostPathIn(page().root, '') !== undefined && carriesFiles(event)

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
      isOver.current = true
      const here = folderJustOpened(event)
      const target = here ?? latest.current.dropIntoOf(event.target)
      const effect = dropEffectOn(hostPathIn(page().root, target) ?? '', event)
      event.dataTransfer.dropEffect = effect
      setInto(effect === 'none' ? null : target)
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
          const onLateDrop = (drop: Event) => {
            if (over instanceof Node && !over.isConnected) onDrop(drop as globalThis.DragEvent)
          }
          over.addEventListener('drop', onLateDrop, { once: true })
        }
        page().springInto(folder)
      }, SPRING_AFTER_MS)
      rest.current = { folder, over: event.target, timer, x: event.clientX, y: event.clientY }
    }

    function onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) leave()
    }

    function onDrop(event: Dragged) {
      if (!takes(event)) return
      event.preventDefault()
      event.stopPropagation()
      const target = folderJustOpened(event) ?? latest.current.dropIntoOf(event.target)
      opened.current = null
      isOver.current = false
      endRest()
      setInto(null)
      const folder = hostPathIn(page().root, target)
      page().endSpring(target === page().current)
      if (folder !== undefined) void placeDropped(event, folder, page)
    }
    return { onDragEnter: onDragOver, onDragLeave, onDragOver, onDrop }
  }, [endRest, leave, page])

  return { dropTargetPath: into, handlers }
}
