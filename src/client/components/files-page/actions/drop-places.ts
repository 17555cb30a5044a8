import { pathParent } from '../../file-system/model/listing-index.ts'

/** What is known of the rows on screen by their elements' attributes. */
type Rows = {
  /** The listing path of the folder on screen. */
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

/** The listing path of the folder row under a drag; null where there is none. */
export function folderRowAt(target: EventTarget | null, { isFolder }: Pick<Rows, 'isFolder'>): string | null {
  const row = rowPathAt(target)
  return row !== undefined && isFolder(row) ? row : null
}

type SpringAsked = {
  /** The system would ask the person before the folder is first read. */
  asksFirst: boolean
  /** Whether the drag left from this window. */
  carried: boolean
  /** What such a drag carries, by paths on this computer. */
  carriedPaths: readonly string[]
  folder: string
  hostPath: string | undefined
  onScreen: string
  refused: boolean
}

/** Whether a folder opens for a drag that rests on it. */
export const maySpring = ({ asksFirst, carried, carriedPaths, folder, hostPath, onScreen, refused }: SpringAsked): boolean =>
  !refused && !asksFirst && hostPath !== undefined && folder !== onScreen && !(carried && carriedPaths.includes(hostPath))
