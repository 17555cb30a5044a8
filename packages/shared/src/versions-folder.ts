/** Folders of a chat's work folder that hold earlier versions of files; every name that there ever was, the one in use first. */
export const VERSIONS_FOLDERS = ['.versions'] as const

/** Whether a path lies in such a folder, by its spelling alone: as `….versions/moon.svg/v3.svg` does. */
export function isInVersionsFolder(hostPath: string): boolean {
  const names = hostPath.split(/[/\\]/)
  return VERSIONS_FOLDERS.some((folder) => names.at(-3) === folder)
}
