// The window's own drag of files, from its start until it has ended. A drop that the window takes itself needs no reading of files,
// and the folder that was left opens for no drag of its own.

/** A drag that rests so long on a folder or a tab opens it. */
export const SPRING_AFTER_MS = 700
/** The pointer events that a press still sends as its drag begins. */
const END_GRACE_MS = 300

type Carried = {
  paths: readonly string[]
  /** Which of them are folders. */
  folders: readonly string[]
  /** They left from a listing, whose rows a drop moves. What left from a single handle, as a chat's file, is copied. */
  isRows: boolean
}

let carried: (Carried & { since: number }) | null = null
let stopListening: (() => void) | null = null

/** A drag has left from here. The browser lists no files for it as it is dropped here again. */
export function trackSelfFileDrag(paths: readonly string[], { folders = [], isRows = false }: Partial<Omit<Carried, 'paths'>> = {}): void {
  carried = { paths, folders, isRows, since: Date.now() }
  listenForEnd()
}

export const ownFileDragInAir = (): boolean => carried !== null
/** Whether what is dropped now left from this window. */
export const isSelfFileDrag = ownFileDragInAir
export const ownRowsInAir = (): boolean => carried?.isRows ?? false
/** What the own drag carries, by its paths on this computer. */
export const ownDraggedPaths = (): readonly string[] => carried?.paths ?? []
export const ownDraggedFolders = (): readonly string[] => carried?.folders ?? []
/** Forgets what is carried once it was dropped, and answers it. */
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

/** A row that went while it was dragged hears of no end, so the next sign of the pointer is one too: while a drag lasts, there is none. */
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
