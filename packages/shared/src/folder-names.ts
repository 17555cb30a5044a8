import { startOfText } from './cut-text.ts'

// The rules of names that are also names of folders on disk: such a name is refused and never altered, so that the folder bears
// what the person typed.

/**
 * The form in which two names of one file are equal on disks that ignore case. Upper case first: such
 * disks also take "ſ" for "s", which lower case alone keeps apart.
 */
export const foldCase = (name: string): string => name.normalize('NFC').toUpperCase().toLowerCase().normalize('NFC')

/** Whether two names read the same: some systems store accents apart from their letters. A path needs the name as its disk has it. */
export const isSameName = (one: string, other: string): boolean => one.normalize('NFC') === other.normalize('NFC')

/** No system's file names may hold them, or they'd be changed on the way to another system. */
export const NOT_IN_A_FOLDER_NAME = /[<>:"/\\|?*\p{Cc}]/u
export const NOT_IN_A_FOLDER_NAME_SAID = '< > : " / \\ | ? *'

/** As many as every disk takes, whatever script they are written in. */
const FOLDER_NAME_MAX_LENGTH = 64

/** Windows means its devices by them, with any ending. */
const RESERVED = /^(?:con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³])(?:\.|$)/i

/** What is wrong with a name, or nothing. `label` says what it names, such as "Project". */
export function folderNameProblem(given: string, label: string): string | undefined {
  const name = given.trim()
  if (!name) return `${label} name can't be empty`
  if (name.length > FOLDER_NAME_MAX_LENGTH) return `${label} name must be ${FOLDER_NAME_MAX_LENGTH} characters or fewer`
  if (name === '.' || name === '..') return `"." and ".." are not valid ${label.toLowerCase()} names`
  if (NOT_IN_A_FOLDER_NAME.test(name)) return `${label} name can't contain any of: ${NOT_IN_A_FOLDER_NAME_SAID}`
  if (RESERVED.test(name)) return `"${name}" is a reserved name and can't be used`
  if (/[. ]$/.test(name)) return `${label} name can't end with a space or period`
  return undefined
}

/** A name made fit for a folder, for what comes from elsewhere and can't be asked again. */
export function folderSafeName(raw: string, otherwise: string): string {
  const name = raw
    .replaceAll(new RegExp(NOT_IN_A_FOLDER_NAME, 'gu'), ' ')
    .replace(/\s+/g, ' ')
    .replace(/^[. ]+|[. ]+$/g, '')
  const fit = startOfText(name, FOLDER_NAME_MAX_LENGTH).replace(/[. ]+$/, '')
  return fit && !folderNameProblem(fit, '') ? fit : otherwise
}
