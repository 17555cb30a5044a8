/*
 * Builds the sentence shown after files were copied or moved, from what was placed, what that
 * replaced and how many files were skipped.
 */
import type { Placed } from '../../../../../../main/files/finder-placing/execute.ts'

/** The message after files were copied or moved. Undefined if there is nothing to say. */
export function placedMessage(
  folderName: string,
  placed: readonly Pick<Placed, 'how' | 'path' | 'replaced'>[],
  skipped: number,
): string | null {
  // Skipped files are only mentioned if nothing was placed.
  if (!placed.length) return skipped ? `You skipped ${skipped === 1 ? 'it' : 'them'}, so nothing changed.` : null
  const moved = placed.filter(({ how }) => how === 'moved').length
  // An empty list has to be handled before this, because 0 of 0 would count as “Moved”. With 2 of
  // 3 moved, it says “Moved and copied”.
  const verb = moved === placed.length ? 'Moved' : moved ? 'Moved and copied' : 'Copied'
  const what = placed.length === 1 ? `“${lastNameOf(placed[0].path)}”` : `${placed.length} items`
  const replaced = trashNote(placed.length, placed.filter((one) => one.replaced).length)
  return `${verb} ${what} into “${folderName}”${replaced && `. ${replaced}`}`
}

function trashNote(placed: number, replaced: number): string {
  if (!replaced) return ''
  if (replaced > 1) return `The ${replaced} items they replaced are in the Trash.`
  return `The one ${placed === 1 ? 'it' : 'they'} replaced is in the Trash.`
}

/** Works for paths of any system. */
export const lastNameOf = (path: string): string => path.split(/[/\\]/).filter(Boolean).at(-1) ?? path
