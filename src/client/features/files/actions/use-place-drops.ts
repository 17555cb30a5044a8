import { useEffect, useEffectEvent } from 'react'
import { ownDraggedPaths, SPRING_AFTER_MS } from '../../../common/files/drag/own-drag.ts'
import { carriesFiles, changesNothing, dropEffectOn, placeDropped } from './dropped-files.ts'
import type { PageNow } from './page-now.ts'

type Places = {
  /** Only one page at a time takes what is dropped outside the listings. */
  isUp: boolean
  /** Whether a folder may open while a drag rests on it. */
  maySpringTo: (hostPath: string) => boolean
}

const placeAt = (target: EventTarget | null) => (target instanceof Element ? target.closest<HTMLElement>('[data-drop-folder]') : null)

/**
 * Handles files dropped on a folder outside the listing: a place in the sidebar, or a part of the path above. Such elements have the folder's
 * path as their `data-drop-folder`, and get `data-drop-target` while they would receive the drop.
 */
export function usePlaceDrops(page: () => PageNow, { isUp, maySpringTo }: Places): void {
  const mayOpen = useEffectEvent(maySpringTo)
  useEffect(() => {
    if (!isUp) return undefined
    let over: HTMLElement | null = null
    let rest: ReturnType<typeof setTimeout> | undefined

    function moveTo(place: HTMLElement | null): void {
      if (place === over) return
      clearTimeout(rest)
      delete over?.dataset.dropTarget
      over = place
      const folder = place?.dataset.dropFolder
      if (folder !== undefined && mayOpen(folder) && !ownDraggedPaths().includes(folder))
        rest = setTimeout(() => page().springTo(folder), SPRING_AFTER_MS)
    }
    function onDrag(event: DragEvent): void {
      const place = event.defaultPrevented || !carriesFiles(event) ? null : placeAt(event.target)
      moveTo(place)
      const folder = place?.dataset.dropFolder
      if (!place || folder === undefined || !event.dataTransfer) return
      event.preventDefault()
      event.stopPropagation()
      const effect = changesNothing(folder, event) ? 'none' : dropEffectOn(folder, event)
      event.dataTransfer.dropEffect = effect
      if (effect === 'none') delete place.dataset.dropTarget
      else place.dataset.dropTarget = ''
    }
    function onDrop(event: DragEvent): void {
      const folder = event.defaultPrevented || !carriesFiles(event) ? undefined : placeAt(event.target)?.dataset.dropFolder
      moveTo(null)
      if (folder === undefined) return
      event.preventDefault()
      event.stopPropagation()
      // It makes no difference whether the place had time to open.
      page().endSpring(false)
      void placeDropped(event, folder, page)
    }
    const end = () => moveTo(null)
    const stopped = new AbortController()
    const options = { capture: true, signal: stopped.signal }
    for (const type of ['dragenter', 'dragover'] as const) addEventListener(type, onDrag, options)
    addEventListener('drop', onDrop, options)
    addEventListener('dragend', end, options)
    // The pointer has left the window, or the drag has ended.
    addEventListener('dragleave', ({ relatedTarget }) => relatedTarget === null && end(), options)
    return () => {
      stopped.abort()
      end()
    }
  }, [isUp, page])
}
