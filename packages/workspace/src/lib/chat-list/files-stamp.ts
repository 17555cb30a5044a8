import { createHash } from 'node:crypto'
import { lstatSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { parseRecordFileName } from '../records/format/record-file-names.ts'

/**
 * Changes whenever a record file of a chat's folder gains something: files only grow. `also` is what
 * else the stamp stands for. Nothing when the folder or one of its files cannot be looked at.
 */
export function filesStamp(chatFolder: string, also = ''): string | undefined {
  try {
    // At once: handed to other threads, a few small looks cost several times as much.
    const names = readdirSync(chatFolder).filter((name) => parseRecordFileName(name))
    const sizes = names.toSorted().map((name) => `${name}:${lstatSync(path.join(chatFolder, name)).size}`)
    return createHash('sha256')
      .update([also, ...sizes].join('\n'))
      .digest('base64url')
  } catch {
    return undefined
  }
}
