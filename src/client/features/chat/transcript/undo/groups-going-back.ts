import { onceEach } from '@tesselwick/shared/once-each.ts'
import { compareNames } from '../../../../../shared/name-order.ts'
import { folderLabel, folderOf, nameOf } from '../../../../../shared/host-path.ts'
import type { GoesBack } from './files-going-back.ts'

type What = 'changed' | 'deleted' | 'moved' | 'new' | 'renamed'

/** Files in one folder to which the same has happened. */
export type Group = { folder: string; label: string; what: What; files: readonly GoesBack[] }

/** A reply can change files in hundreds of folders. Most of them are then shown with a folder around them. */
const MOST_FOLDERS = 12

export function groupsGoingBack(files: readonly GoesBack[]): Group[] {
  const shown = shownFolders(new Set(files.map(({ file }) => folderOf(file))))
  const shownWith = onceEach((folder: string): string => (shown.has(folder) ? folder : shownWith(folderOf(folder))))
  const inFolder = Map.groupBy(files, ({ file }) => shownWith(folderOf(file)))
  const names = Map.groupBy(inFolder.keys(), folderLabel)
  return Array.from(inFolder.keys())
    .toSorted(compareNames)
    .flatMap((folder) => {
      const name = folderLabel(folder)
      const label = names.get(name)?.length === 1 ? name : `${nameOf(folderOf(folder))}/${name}`
      const alike = Map.groupBy(inFolder.get(folder) ?? [], whatHappened)
      return Array.from(alike, ([what, own]) => ({ folder, label, what, files: own }))
    })
}

function whatHappened({ file, isGone, to }: GoesBack): What {
  if (to === null) return 'new'
  if (isGone) return 'deleted'
  if (to === file) return 'changed'
  return folderOf(to) === folderOf(file) ? 'renamed' : 'moved'
}

/** Begins with the roots of the disks, and goes into folders as long as there aren't too many. Those with the fewest others come first. */
function shownFolders(folders: ReadonlySet<string>): ReadonlySet<string> {
  const shown = new Set<string>()
  const inside = new Map<string, Set<string>>()
  for (const folder of folders)
    for (let at = folder, around = folderOf(at); !inside.get(around)?.has(at); at = around, around = folderOf(at)) {
      if (around === at) {
        shown.add(at)
        break
      }
      inside.set(around, (inside.get(around) ?? new Set()).add(at))
    }
  const countIn = (folder: string) => inside.get(folder)?.size ?? Number.MAX_VALUE
  for (;;) {
    const [next] = Array.from(shown).toSorted((one, other) => countIn(one) - countIn(other))
    const others = inside.get(next)
    const isKept = folders.has(next)
    if (!others || shown.size - Number(!isKept) + others.size > MOST_FOLDERS) return shown
    inside.delete(next)
    if (!isKept) shown.delete(next)
    for (const each of others) shown.add(each)
  }
}
