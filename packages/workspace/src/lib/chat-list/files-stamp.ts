import { createHash } from 'node:crypto'
import { lstatSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { parseRecordFileName } from '../records/format/record-file-names.ts'

/**
 * A stamp that changes whenever a record file in a chat's folder does. Files only grow, but some sync services create a file at its full
 * length and fill it later, so its modification time counts too. `also` is mixed into the stamp. Undefined if the folder or one of its
 * files can't be read.
 */
export function filesStamp(chatFolder: string, also = ''): string | undefined {
  try {
    // Synchronous, because a few quick calls cost several times as much when handed to other threads.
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
