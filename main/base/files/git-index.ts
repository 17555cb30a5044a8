import { existsSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'

// Git keeps a list of its files with the times and sizes that they had when it wrote them. What still looks like that can come back from git.

type Stamp = { size: number; writtenAt: number }

/** The largest list to read, with some hundred thousand files. */
const MOST_BYTES = 50 * 1024 * 1024
/** Times of 2 to 4 bytes, ids, permissions, owners, size and hash stand before each name. */
const FIXED_BYTES = 62

/** Returns a check for whether git has what a file holds. Every repository is read once. */
export function createGitCheck(): (file: string, seen: Stamp) => boolean {
  const indexes = new Map<string, ReadonlyMap<string, Stamp> | undefined>()
  const indexOf = (folder: string): ReadonlyMap<string, Stamp> | undefined => {
    if (indexes.has(folder)) return indexes.get(folder)
    const around = path.dirname(folder)
    const list = path.join(folder, '.git/index')
    const index = existsSync(list) ? readIndex(list, folder) : around === folder ? undefined : indexOf(around)
    indexes.set(folder, index)
    return index
  }
  return (file, { size, writtenAt }) => {
    const known = indexOf(path.dirname(file))?.get(file)
    return known?.size === size && Math.abs(known.writtenAt - writtenAt) < 0.01
  }
}

/** Returns the files by their paths. Their names may be shortened by what they share with the one before. */
function readIndex(list: string, folder: string): ReadonlyMap<string, Stamp> | undefined {
  const files = new Map<string, Stamp>()
  try {
    // Reading a pipe would never end.
    if (!statSync(list).isFile()) return undefined
    const bytes = readFileSync(list)
    const version = bytes.readUInt32BE(4)
    if (bytes.length > MOST_BYTES || bytes.toString('latin1', 0, 4) !== 'DIRC' || version < 2 || version > 4) return undefined
    let name = Buffer.alloc(0)
    for (let at = 12, left = bytes.readUInt32BE(8); left > 0; left--) {
      const writtenAt = bytes.readUInt32BE(at + 8) * 1000 + bytes.readUInt32BE(at + 12) / 1e6
      const size = bytes.readUInt32BE(at + 36)
      const hasMore = version > 2 && (bytes.readUInt16BE(at + 60) & 0x4000) !== 0
      let from = at + FIXED_BYTES + (hasMore ? 2 : 0)
      if (version === 4) {
        let dropped = bytes[from] & 0x7f
        while (bytes[from++] & 0x80) dropped = ((dropped + 1) << 7) | (bytes[from] & 0x7f)
        name = name.subarray(0, name.length - dropped)
      } else name = Buffer.alloc(0)
      const end = bytes.indexOf(0, from)
      name = Buffer.concat([name, bytes.subarray(from, end)])
      files.set(path.join(folder, name.toString()), { size, writtenAt })
      at = version === 4 ? end + 1 : at + Math.ceil((end - at + 1) / 8) * 8
    }
  } catch {
    return undefined // It is damaged, or being written. Then nothing is known of git.
  }
  return files
}
