import { createHash } from 'node:crypto'
import { lstatSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { parseRecordFileName } from '../records/format/record-file-names.ts'

/**
 * Changes whenever a record file of a chat's folder gains something. Files only grow, but some sync
 * services make one at its full length and fill it later, which only its time tells. `also` is what else
 * the stamp stands for. Nothing when the folder or one of its files cannot be looked at.
 */
export function filesStamp(chatFolder: string, also = ''): string | undefined {
  try {
    // At once: handed to other threads, a few small looks cost several times as much.
    const names = readdirSync(chatFolder).filter((name) => parseRecordFileName(name))
    const files = names.toSorted().map((name) => {
      const { mtimeMs, size } = lstatSync(path.join(chatFolder, name))
      return `${name}:${size}:${mtimeMs}`
    })
    return createHash('sha256')
      .update([also, ...files].join('\n'))
      .digest('base64url')
  } catch {
    return undefined
  }
}
