/** Folders in a chat's work folder that hold earlier versions of files. Contains every name that was ever used, the current one first. */
export const VERSIONS_FOLDERS = ['.versions'] as const

/** Whether a path is in such a folder, judged only by its names: `….versions/moon.svg/v3.svg` does. */
export function isInVersionsFolder(hostPath: string): boolean {
  const names = hostPath.split(/[/\\]/)
  return VERSIONS_FOLDERS.some((folder) => names.at(-3) === folder)
}
