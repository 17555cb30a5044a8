import { startOfText } from './cut-text.ts'

// Rules for names that are also names of folders on disk. An invalid name is refused and never altered, so that the folder has exactly the
// name that the person typed.

/**
 * The form in which two names of one file are equal on disks that ignore case. Upper case comes first, because such disks also treat "ſ" as
 * "s", which lower case alone keeps apart.
 */
export const foldCase = (name: string): string => name.normalize('NFC').toUpperCase().toLowerCase().normalize('NFC')

/**
 * Whether two names read the same. Some systems store accents separately from their letters. To open a file, use the name exactly as its
 * disk has it.
 */
export const isSameName = (one: string, other: string): boolean => one.normalize('NFC') === other.normalize('NFC')

/** Characters that some system forbids in file names, or that would be changed on the way to another system. */
const NOT_IN_A_FOLDER_NAME = /[<>:"/\\|?*\p{Cc}]/u

/** What in a name can't be in a folder's name, as the end of a sentence. */
export function unfitForFolderName(name: string): string | undefined {
  const [character] = NOT_IN_A_FOLDER_NAME.exec(name) ?? []
  return character && (/\p{Cc}/u.test(character) ? 'tabs, line breaks or hidden characters' : `“${character}”`)
}

/** Every disk accepts names of this length in any script. */
const FOLDER_NAME_MAX_LENGTH = 64

/** Windows reserves these names for devices, whatever their extension. */
const RESERVED = /^(?:con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³])(?:\.|$)/i

/** Says what is wrong with a name, or returns nothing. `label` is the kind of thing that is named, such as "Project". */
export function folderNameProblem(given: string, label: string): string | undefined {
  const name = given.trim()
  if (!name) return `${label} name can't be empty`
  if (name.length > FOLDER_NAME_MAX_LENGTH) return `${label} name must be ${FOLDER_NAME_MAX_LENGTH} characters or fewer`
  if (name === '.' || name === '..') return `"." and ".." are not valid ${label.toLowerCase()} names`
  const unfit = unfitForFolderName(name)
  if (unfit) return `${label} name can't contain ${unfit}`
  if (RESERVED.test(name)) return `"${name}" is a reserved name and can't be used`
  if (/[. ]$/.test(name)) return `${label} name can't end with a space or period`
  return undefined
}

/** Makes a name fit for a folder. For names from elsewhere, where nobody can be asked for another one. */
export function folderSafeName(raw: string, otherwise: string): string {
  const name = raw
    .replaceAll(new RegExp(NOT_IN_A_FOLDER_NAME, 'gu'), ' ')
    .replace(/\s+/g, ' ')
    .replace(/^[. ]+|[. ]+$/g, '')
  const fit = startOfText(name, FOLDER_NAME_MAX_LENGTH).replace(/[. ]+$/, '')
  return fit && !folderNameProblem(fit, '') ? fit : otherwise
}
