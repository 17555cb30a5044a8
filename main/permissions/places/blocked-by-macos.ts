import { opendir } from 'node:fs/promises'

/** The folders among these that macOS closes to the app. Only trying to open them can tell. Other systems don't do this. */
export async function foldersBlockedByMacos(
  folders: readonly string[],
  {
    open = opendir,
    platform = process.platform,
  }: { open?: (folder: string) => Promise<{ close(): Promise<void> }>; platform?: string } = {},
): Promise<string[]> {
  if (platform !== 'darwin') return []
  const blocked = await Promise.all(
    folders.map(async (folder) => {
      try {
        await (await open(folder)).close()
        return false
      } catch (error) {
        // If the folder is missing or its own permissions close it, the privacy settings can't help.
        return (error as NodeJS.ErrnoException).code === 'EPERM'
      }
    }),
  )
  return folders.filter((_, index) => blocked[index])
}
