import { opendir } from 'node:fs/promises'

/** Of these folders, those that macOS keeps the app out of: only opening one tells. Other systems keep it out of none by themselves. */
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
        // A folder that is not there, or that its own rights close, is not for the privacy settings to open.
        return (error as NodeJS.ErrnoException).code === 'EPERM'
      }
    }),
  )
  return folders.filter((_, index) => blocked[index])
}
