import { pathParent } from '../../../common/files/listing/listing-index.ts'

/** What is known about the visible rows from the attributes of their elements. */
type Rows = {
  /** The listing path of the current folder. */
  current: string
  isFolder: (path: string) => boolean
}

const rowPathAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-file-system-item]')?.dataset.fileSystemItem : undefined

/** The listing path of the folder in which a drop lands. */
export function dropIntoOf(target: EventTarget | null, { current, isFolder }: Rows): string {
  if (!(target instanceof Element)) return current
  const row = rowPathAt(target)
  if (row !== undefined) return isFolder(row) ? row : pathParent(row)
  return target.closest<HTMLElement>('[data-file-system-folder]')?.dataset.fileSystemFolder || current
}

/** The listing path of the folder row under a drag. Null if there is none. */
export function folderRowAt(target: EventTarget | null, { isFolder }: Pick<Rows, 'isFolder'>): string | null {
  const row = rowPathAt(target)
  return row !== undefined && isFolder(row) ? row : null
}

type SpringAsked = {
  /** The system asks the person for permission when this folder is first read. */
  asksFirst: boolean
  /** Whether the drag started in this window. */
  carried: boolean
  /** The paths of what is dragged, if the drag started in this window. */
  carriedPaths: readonly string[]
  folder: string
  hostPath: string | undefined
  onScreen: string
  refused: boolean
}

/** Whether a folder should open while a drag rests on it. */
export const maySpring = ({ asksFirst, carried, carriedPaths, folder, hostPath, onScreen, refused }: SpringAsked): boolean =>
  !refused && !asksFirst && hostPath !== undefined && folder !== onScreen && !(carried && carriedPaths.includes(hostPath))
