/** How Markdown of a chat names its files: as link targets and picture sources that are paths. */

/** Whether a link target is read as the path of a file rather than as an address. */
export function isChatFileHref(href: string): boolean {
  if (isDriveHref(href)) return true
  return /^(?!\/\/)[^#?]/.test(href) && !/^[a-z][a-z\d+.-]*:/i.test(href)
}

/** Whether a target names its file from the workspace's top ("workspace:/…") or from a Windows drive. */
export const isDriveHref = (href: string): boolean => /^(?:workspace:\/|[a-z]:(?:[/\\]|%5c))/i.test(href)

/** The path a link target names. A file name may hold a bare "%", so what does not decode stays as written. */
export function chatFilePathFromHref(href: string): string {
  let path = href
  try {
    path = decodeURIComponent(href)
  } catch {
    // "work/100%.png" is a path as it stands.
  }
  return normalizeChatFilePath(path)
}

/**
 * One spelling for the ways to write a chat's file: no "./" before it, no doubled separators, and a
 * Windows drive the way the agent's shell writes it ("/c/Users").
 */
export function normalizeChatFilePath(path: string): string {
  const spelled = /^[a-z]:[/\\]/i.test(path) ? spellDriveForShell(`/${path.replaceAll('\\', '/')}`) : path
  return spelled.replace(/(?<!^workspace:)\/{2,}/g, '/').replace(/^(?:\.\/)+(?=.)/, '')
}

/** "/C:/Users" as "/c/Users", the form in which the agent's shell and the main process write a drive. */
export const spellDriveForShell = (path: string): string =>
  path.replace(/^\/([a-z]):(?=\/|$)/i, (_, drive: string) => `/${drive.toLowerCase()}`)
