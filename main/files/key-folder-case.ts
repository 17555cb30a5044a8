import { entriesAt } from '../permissions/places/host-paths.ts'
import path from 'node:path'
import { KEY_FOLDER_NAMES } from '../../src/shared/tesselwick-folders.ts'
import { renameExclusive, type ExclusiveRename } from './actions/exclusive-rename/exclusive-rename.ts'
import { probeNames } from './finder-placing/names.ts'

/**
 * Restores the letter case of a workspace's key folders, which are known by their names. Only on disks that ignore case: elsewhere, another
 * case is another folder, and belongs to the person. Returns a line for each.
 */
export async function settleKeyFolderCase(
  workspace: string,
  { rename = renameExclusive, probe = probeNames }: { rename?: ExclusiveRename; probe?: typeof probeNames } = {},
): Promise<string[]> {
  if ((await probe(workspace)).caseSensitive) return []
  const lines: string[] = []
  for (const { name } of await entriesAt(workspace)) {
    const own = KEY_FOLDER_NAMES.find((key) => key !== name && key.toLowerCase() === name.toLowerCase())
    if (!own) continue
    await rename(path.join(workspace, name), path.join(workspace, own))
    lines.push(`Named the folder ${name} back to ${own}`)
  }
  return lines
}
