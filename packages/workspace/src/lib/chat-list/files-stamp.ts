import { createHash } from 'node:crypto'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { parseRecordFileName } from '../records/format/record-file-names.ts'

/**
 * Changes whenever a record file of a chat's folder gains something: files only grow. Nothing when the
 * folder or one of its files cannot be looked at.
 */
export async function filesStamp(chatFolder: string): Promise<string | undefined> {
  try {
    const names = (await readdir(chatFolder)).filter((name) => parseRecordFileName(name)).toSorted()
    const sizes = await Promise.all(names.map(async (name) => `${name}:${(await lstat(path.join(chatFolder, name))).size}`))
    return createHash('sha256').update(sizes.join('\n')).digest('base64url')
  } catch {
    return undefined
  }
}
