import { createContext, useContext, useEffect, useMemo, useRef, useState, type DragEvent, type ReactNode, type RefObject } from 'react'
import { api } from '../../../common/base/bridge-api.ts'
import { captureException } from '../../../common/base/capture.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { endOwnFileDrag, ownDraggedFolders, ownDraggedPaths } from '../../../common/files/drag/own-drag.ts'
import { folderPaths, splitTransferItems } from '../../../common/attachments/transfer-items.ts'

type DropHandlers = {
  /** Called before the others. Whoever drops something into a message goes on writing there. */
  onDropped: () => void
  /** Called with the paths of rows dragged from a listing in this window. */
  onRowsDropped: (rows: { files: readonly string[]; folders: readonly string[] }) => void
  onFilesDropped: (files: File[]) => void
  /** Called while the folders' paths are still being looked up. Folders without a path are left out. */
  onFoldersDropped: (paths: Promise<string[]>) => void
}
type DropClaim = {
  enabled: boolean
  /** Shown while something is dragged over the region, to say where a drop goes. */
  note: string
  handlers: RefObject<DropHandlers>
}

const DropRegionContext = createContext<((claim: DropClaim | undefined) => void) | undefined>(undefined)

/** An area of a screen where files can be dropped. A component inside it claims the drops. */
export function FileDropRegion({ children, className }: { children: ReactNode; className?: string }) {
  const [claim, setClaim] = useState<DropClaim>()
  const [isOver, setOver] = useState(false)
  /** What is being dragged, if it comes from inside the region. Someone whose press slips a little doesn't want to drop it here. */
  const source = useRef<EventTarget>(null)
  const isOnSource = ({ target }: DragEvent) => source.current instanceof Node && target instanceof Node && source.current.contains(target)
  const takes = (event: DragEvent) =>
    (claim?.enabled ?? false) && !isOnSource(event) && (ownDraggedPaths().length > 0 || event.dataTransfer.types.includes('Files'))
  const onDragOver = (event: DragEvent) => {
    if (!takes(event)) return setOver(false)
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
    setOver(true)
  }
  const onDragLeave = ({ currentTarget, relatedTarget }: DragEvent) => {
    if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setOver(false)
  }
  /** Runs in the capture phase, because a text field would insert the paths as text. */
  const onDropCapture = (event: DragEvent) => {
    const folders = ownDraggedFolders()
    const files = ownDraggedPaths().filter((path) => !folders.includes(path))
    if (!takes(event) || files.length + folders.length === 0) return
    setOver(false)
    event.preventDefault()
    event.stopPropagation()
    endOwnFileDrag()
    claim?.handlers.current.onDropped()
    claim?.handlers.current.onRowsDropped({ files, folders })
  }
  const onDrop = (event: DragEvent) => {
    setOver(false)
    if (!takes(event)) return
    event.preventDefault()
    const { files, folders } = splitTransferItems(event.dataTransfer.items)
    const handlers = claim?.handlers
    if (files.length || folders.length) handlers?.current.onDropped()
    if (files.length) handlers?.current.onFilesDropped(files)
    if (!folders.length) return
    const paths = folderPaths(folders, async (folder) => (await api?.getFilePath(folder)) ?? '')
    handlers?.current.onFoldersDropped(paths)
    void paths.then((found) => {
      if (!found.length) captureException(new Error('Could not get folder paths from dropped items'))
    })
  }
  return (
    <div
      className={cn('relative', className)}
      onDragEnd={() => void (source.current = null)}
      onDragEnter={onDragOver}
      onDragLeave={onDragLeave}
      onDragOver={onDragOver}
      onDragStart={({ target }) => void (source.current = target)}
      onDrop={onDrop}
      onDropCapture={onDropCapture}
    >
      <DropRegionContext value={setClaim}>{children}</DropRegionContext>
      {isOver && claim && (
        <div className="pointer-events-none absolute inset-2 z-30 grid place-items-center rounded-2xl bg-background/80 inset-ring-2 inset-ring-brand">
          <span className="rounded-md bg-popover px-3 py-2 text-sm font-medium shadow-float-sm">{claim.note}</span>
        </div>
      )}
    </div>
  )
}

/** Claims the drops of the region around the caller. Does nothing outside of a region. */
export function useFileDropRegion({ enabled = true, note, ...handlers }: DropHandlers & { enabled?: boolean; note: string }): void {
  const claimRegion = useContext(DropRegionContext)
  const holder = useRef<DropHandlers>(handlers)
  useEffect(() => {
    holder.current = handlers
  })
  const claim = useMemo(() => ({ enabled, note, handlers: holder }), [enabled, note])
  useEffect(() => {
    claimRegion?.(claim)
    return () => claimRegion?.(undefined)
  }, [claim, claimRegion])
}
