import { useEffect, useEffectEvent } from 'react'
import { api } from '../../lib/bridge-api.ts'
import { endOwnFileDrag, isSelfFileDrag, ownFileDragInAir, releaseSelfFileDrag } from '../../lib/file-drag/own-drag.ts'

type DroppedItem = { hostPath: string; isFolder: boolean }

/**
 * Takes the files that are dropped anywhere in the window and that no other target wants: those cancel the events before they come
 * here. `onOpen` is called for each that lies on this computer, in the order in which they were dropped.
 */
export function useWindowDropFallback(onOpen: (item: DroppedItem) => void): void {
  const open = useEffectEvent(onOpen)
  useEffect(() => {
    const stopped = new AbortController()
    const onDrag = (event: DragEvent) => {
      if (!isForWindow(event)) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy'
    }
    const onDrop = (event: DragEvent) => {
      if (!isForWindow(event)) return
      // Else the window goes to the file.
      event.preventDefault()
      const isOwn = isSelfFileDrag()
      releaseSelfFileDrag()
      endOwnFileDrag()
      if (isOwn || !event.dataTransfer) return
      void itemsIn(event.dataTransfer).then((items) => items.forEach(open))
    }
    const options = { signal: stopped.signal }
    addEventListener('dragenter', onDrag, options)
    addEventListener('dragover', onDrag, options)
    addEventListener('drop', onDrop, options)
    return () => stopped.abort()
  }, [])
}

/** The browser lists no files for a drag that began in the window itself. */
const isForWindow = ({ dataTransfer, defaultPrevented }: DragEvent) =>
  !defaultPrevented && (dataTransfer?.types.includes('Files') || ownFileDragInAir())

/** What is dropped is only there during the event; where it lies is told later. */
async function itemsIn({ items }: DataTransfer): Promise<DroppedItem[]> {
  const dropped = Array.from(items).flatMap((item) => {
    const file = item.kind === 'file' ? item.getAsFile() : null
    return file ? [{ file, isFolder: item.webkitGetAsEntry()?.isDirectory ?? false }] : []
  })
  const found = await Promise.all(
    dropped.map(async ({ file, isFolder }) => ({ hostPath: (await api?.getFilePath(file).catch(() => '')) ?? '', isFolder })),
  )
  return found.filter(({ hostPath }) => hostPath !== '')
}
