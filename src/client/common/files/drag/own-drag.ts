// The window's own drag of files, from its start to its end. If the window itself takes the drop, it needn't read the files. The folder
// from which they come doesn't open when its own drag rests on it.

/** How long a drag must rest on a folder or a tab to open it. */
export const SPRING_AFTER_MS = 700
/**
 * Ignores what still belongs to the start of the drag: events of its press, and on Wayland, the keyboard leaves the window. It comes back there
 * just before the drop.
 */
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
 * during a drag, and so does a change of the keyboard's window.
 */
function listenForEnd(): void {
  stopListening?.()
  const ended = new AbortController()
  stopListening = () => ended.abort()
  const options = { capture: true, signal: ended.signal }
  const end = ({ target, type }: Event) => {
    // For an element, it is only about a field.
    if (type === 'blur' && target !== window) return
    if (carried && Date.now() - carried.since >= END_GRACE_MS) endOwnFileDrag()
  }
  for (const sign of ['pointermove', 'pointerdown', 'blur']) window.addEventListener(sign, end, options)
  const endAfterDrop = ({ target }: Event) => {
    if (target === window) setTimeout(() => ended.signal.aborted || endOwnFileDrag(), END_GRACE_MS)
  }
  window.addEventListener('focus', endAfterDrop, options)
  window.addEventListener('dragend', endOwnFileDrag, options)
}
