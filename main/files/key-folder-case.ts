import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { KEY_FOLDER_NAMES } from '../../src/shared/tesselwick-folders.ts'
import { renameExclusive, type ExclusiveRename } from './actions/exclusive-rename/exclusive-rename.ts'
import { probeNames } from './finder-placing/names.ts'

/**
 * Gives the key folders at the top of a workspace their own letter case back where a disk ignores it, since they are known by their
 * names. Answers a line for each. Elsewhere another case is another folder, and the person's.
 */
export async function settleKeyFolderCase(
  workspace: string,
  { rename = renameExclusive, probe = probeNames }: { rename?: ExclusiveRename; probe?: typeof probeNames } = {},
): Promise<string[]> {
  if ((await probe(workspace)).caseSensitive) return []
  const lines: string[] = []
  for (const name of await readdir(workspace)) {
    const own = KEY_FOLDER_NAMES.find((key) => key !== name && key.toLowerCase() === name.toLowerCase())
    if (!own) continue
    await rename(path.join(workspace, name), path.join(workspace, own))
    lines.push(`Named the folder ${name} back to ${own}`)
  }
  return lines
}
