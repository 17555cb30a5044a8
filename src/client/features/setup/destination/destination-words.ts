import { folderOf, nameOf } from '../../../../shared/host-path.ts'
import { pathCrumbs, type Volume } from '../../../common/files/trail/crumbs.ts'
import type { Destination, RefusalReason } from '../folder-flow.ts'

/** Why a change that needs a restart wasn't made. */
export const STAYED_OPEN = 'Tesselwick stayed open so your chats can finish.'

/** Why a folder can't be used for the workspace. */
const REFUSALS: Record<RefusalReason, string> = {
  pinned: 'This copy of Tesselwick was started for a single folder.',
  'not-absolute': 'Choose a folder on this computer.',
  unwritable: 'Tesselwick can’t save anything in it.',
  missing: 'It isn’t there anymore.',
  full: 'Its disk has too little room. Free some, or choose a folder on another disk.',
  taken: 'It has a “.tesselwick” folder that Tesselwick can’t use.',
  newer: 'A newer Tesselwick has used it. Update this one first.',
  slow: 'It doesn’t answer right now. Choose it again in a moment.',
  unfinished: 'Tesselwick is still bringing your files up to date. Start it again, then try once more.',
  current: 'You’re already using this folder.',
  inside: 'It’s inside your Tesselwick folder.',
  around: 'Your Tesselwick folder is inside it.',
  home: 'Your home folder holds everything you have. Choose a folder inside it.',
  'own-data': 'Tesselwick keeps its own data there.',
  'other-workspace': 'It holds another Tesselwick folder, or is inside one.',
}

type Warning = NonNullable<Destination['verdict']['warning']>
/** Warnings about a folder that can be chosen nevertheless. */
export const WARNINGS: Record<Warning, string> = {
  'around-home': 'Your home folder is inside it.',
  personal: 'Your own files are here too. A folder of its own keeps them apart.',
  temporary: 'The system clears this place from time to time.',
  'sign-ins': 'Sign-ins and passwords are kept here.',
  system: 'This place belongs to the system.',
  drive: 'This is a whole disk.',
  'apps-data': 'Other apps keep their data here.',
}

type RefusalToast = { title: string; description: string; tone: 'info' | 'error' }

/** `current` is the folder of the running workspace. */
export function refusalToast({ current, path, reason }: { current?: string; path: string; reason: RefusalReason }): RefusalToast {
  const name = `“${nameOf(path)}”`
  switch (reason) {
    case 'current':
      return {
        title: 'Your Tesselwick folder is already there',
        description: current === undefined ? REFUSALS.current : `It’s in “${nameOf(folderOf(current))}”.`,
        tone: 'info',
      }
    case 'inside':
      return { title: 'Choose a folder outside your Tesselwick folder', description: `${name} is inside it.`, tone: 'error' }
    case 'around':
      return { title: 'Tesselwick can’t use that folder', description: `Your Tesselwick folder is inside ${name}.`, tone: 'error' }
    default:
      return { title: 'Tesselwick can’t use that folder', description: REFUSALS[reason], tone: 'error' }
  }
}

/** Why the suggested folder can't be used. Folders that are read-only or missing are replaced automatically. */
export function refusalNote({ path, verdict }: Destination): { line: string; title: string } | undefined {
  if (verdict.kind !== 'refused' || verdict.reason === 'unwritable' || verdict.reason === 'missing') return undefined
  const { description, title } = refusalToast({ path, reason: verdict.reason })
  return { line: description, title }
}

/**
 * A short description of what a folder already contains. Undefined for a new or empty one. `chats` is the number of chats in a Tesselwick
 * folder.
 */
export function contentsLine({ contents, verdict }: Destination, chats = 0): string | undefined {
  if (verdict.kind === 'workspace') return chats ? `Tesselwick folder with ${chats} ${chats === 1 ? 'chat' : 'chats'}` : 'Tesselwick folder'
  return contents === 'files' ? 'Already contains some files' : undefined
}

/** The name of a folder within a question. Disks have no quotation marks, everything else does. */
export function folderName(path: string, { home, volumes = [] }: { home?: string; volumes?: readonly Volume[] } = {}): string {
  const name = pathCrumbs(path, { home, volumes }).at(-1)?.label ?? nameOf(path)
  return volumes.some((volume) => volume.path === path) ? name : `“${name}”`
}
