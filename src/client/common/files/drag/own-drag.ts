// The window's own drag of files, from its start to its end. If the window itself takes the drop, it needn't read the files. The folder
// from which they come doesn't open when its own drag rests on it.

/** How long a drag must rest on a folder or a tab to open it. */
export const SPRING_AFTER_MS = 700
/** Ignores the pointer events that still belong to the press with which the drag began. */
const END_GRACE_MS = 300

type Carried = {
  paths: readonly string[]
  folders: readonly string[]
  /** The files come from a list, so a drop moves them. Files from a single handle, such as a chat's file, are copied. */
  isRows: boolean
}

let carried: (Carried & { since: number }) | null = null
let stopListening: (() => void) | null = null

/** Records a drag that starts in this window. If it is dropped here again, the browser doesn't list its files. */
export function trackSelfFileDrag(paths: readonly string[], { folders = [], isRows = false }: Partial<Omit<Carried, 'paths'>> = {}): void {
  carried = { paths, folders, isRows, since: Date.now() }
  listenForEnd()
}

export const ownFileDragInAir = (): boolean => carried !== null
/** Whether the current drop comes from this window. */
export const isSelfFileDrag = ownFileDragInAir
export const ownRowsInAir = (): boolean => carried?.isRows ?? false
/** The paths on this computer that the window's own drag carries. */
export const ownDraggedPaths = (): readonly string[] => carried?.paths ?? []
export const ownDraggedFolders = (): readonly string[] => carried?.folders ?? []
/** Returns the dropped paths and forgets them. */
export function releaseSelfFileDrag(): readonly string[] {
  const paths = ownDraggedPaths()
  if (carried) carried = { ...carried, paths: [] }
  return paths
}

export function endOwnFileDrag(): void {
  carried = null
  stopListening?.()
  stopListening = null
}

/**
 * If a row is removed while it is dragged, it gets no event for the end. So the next pointer event also ends the drag, since there are none
 * during a drag.
 */
function listenForEnd(): void {
  stopListening?.()
  const ended = new AbortController()
  stopListening = () => ended.abort()
  const options = { capture: true, signal: ended.signal }
  const onPointer = () => {
    if (carried && Date.now() - carried.since >= END_GRACE_MS) endOwnFileDrag()
  }
  window.addEventListener('pointermove', onPointer, options)
  window.addEventListener('pointerdown', onPointer, options)
  for (const sign of ['dragend', 'blur', 'focus']) {
    window.addEventListener(sign, ({ target }) => (sign === 'dragend' || target === window) && endOwnFileDrag(), options)
  }
}
