/** How a chat's Markdown refers to files: by paths as link targets and picture sources. */

/** Whether a link target is read as the path of a file rather than as an address. */
export function isChatFileHref(href: string): boolean {
  if (isDriveHref(href)) return true
  return /^(?!\/\/)[^#?]/.test(href) && !/^[a-z][a-z\d+.-]*:/i.test(href)
}

/** Whether a link target begins at the workspace's top ("workspace:/…") or at a Windows drive. */
export const isDriveHref = (href: string): boolean => /^(?:workspace:\/|[a-z]:(?:[/\\]|%5c))/i.test(href)

/** The path that a link target names. A file name may contain a bare "%", so a target that can't be decoded is kept as written. */
export function chatFilePathFromHref(href: string): string {
  let path = href
  try {
    path = decodeURIComponent(href)
  } catch {
    // "work/100%.png" is already a path.
  }
  return normalizeChatFilePath(path)
}

/**
 * Gives the different ways to write a chat's file one spelling: no leading "./", no repeated separators, and Windows drives as the agent's
 * shell writes them ("/c/Users").
 */
export function normalizeChatFilePath(path: string): string {
  const spelled = /^[a-z]:[/\\]/i.test(path) ? spellDriveForShell(`/${path.replaceAll('\\', '/')}`) : path
  return spelled.replace(/(?<!^workspace:)\/{2,}/g, '/').replace(/^(?:\.\/)+(?=.)/, '')
}

/** Writes "/C:/Users" as "/c/Users", the form that the agent's shell and the main process use. */
export const spellDriveForShell = (path: string): string =>
  path.replace(/^\/([a-z]):(?=\/|$)/i, (_, drive: string) => `/${drive.toLowerCase()}`)

/** What can follow a file's name in a link: "#L12", "#L12-L20", ":12", ":12:5" or the name of a heading. */
const PLACE_IN_FILE = /(?<=[^\s/\\])(?:#[^\s/\\#]+|(?::\d+){1,2}(?:-\d+)?)$/
const LINES = /^(?:#L?|:)(\d+)(?:[:C]\d+)?(?:-L?(\d+)(?:C\d+)?)?$/i

/** The path without the place in the file that a link names. A file's own name can end in the same way, so look for that one first. */
export const withoutPlaceInFile = (path: string): string => path.replace(PLACE_IN_FILE, '')

/** The first and last line that a link names in a file, counted from 1. */
export function linesInFile(path: string): { first: number; last: number } | undefined {
  const [, first, last = first] = LINES.exec(PLACE_IN_FILE.exec(path)?.[0] ?? '') ?? []
  return first === undefined ? undefined : { first: Number(first), last: Math.max(Number(first), Number(last)) }
}
