import { useEffect, useEffectEvent } from 'react'
import { api } from '../../common/base/bridge-api.ts'
import { endOwnFileDrag, isSelfFileDrag, ownFileDragInAir, releaseSelfFileDrag } from '../../common/files/drag/own-drag.ts'
import { openMany } from '../../common/files/open-many/ask-to-open-many.ts'

type DroppedItem = { hostPath: string; isFolder: boolean }

/**
 * Accepts files that are dropped anywhere in the window, unless another target has cancelled the event. Calls `onOpen` for each file on
 * this computer, in order.
 */
export function useWindowDropFallback(onOpen: (item: DroppedItem) => void): void {
  const open = useEffectEvent(onOpen)
  useEffect(() => {
    const stopped = new AbortController()
    const onDrag = (event: DragEvent) => {
      if (!isForWindow(event)) return
      event.preventDefault()
      // What comes from this window is already here.
      if (event.dataTransfer) event.dataTransfer.dropEffect = ownFileDragInAir() ? 'none' : 'copy'
    }
    const onDrop = (event: DragEvent) => {
      if (!isForWindow(event)) return
      // Otherwise the browser would open the file in place of the app.
      event.preventDefault()
      const isOwn = isSelfFileDrag()
      releaseSelfFileDrag()
      endOwnFileDrag()
      if (isOwn || !event.dataTransfer) return
      void itemsIn(event.dataTransfer).then((items) => openMany(items.length, () => items.forEach(open)))
    }
    const options = { signal: stopped.signal }
    addEventListener('dragenter', onDrag, options)
    addEventListener('dragover', onDrag, options)
    addEventListener('drop', onDrop, options)
    return () => stopped.abort()
  }, [])
}

/** For a drag that started in this window, the browser lists no files. */
const isForWindow = ({ dataTransfer, defaultPrevented }: DragEvent) =>
  !defaultPrevented && (dataTransfer?.types.includes('Files') || ownFileDragInAir())

/** The dropped items can be read only during the event. Their paths are looked up afterwards. */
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
