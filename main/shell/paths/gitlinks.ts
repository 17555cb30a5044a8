import { statSync } from 'node:fs'
import path from 'node:path'
import { fromBytes, inBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { entriesNow } from '../../permissions/places/host-paths.ts'
import { readSmallFile } from './small-file.ts'

const GITLINK = 0o160000
const [MODE_AT, HASH_AT] = [24, 40]
/** The index of a repository with a million files. */
const MOST_INDEX_BYTES = 200 * 1024 * 1024

/** The last known links for each git folder, valid until its index changes. */
const known = new Map<string, { changedAt: string; links: string[] }>()
const MOST_KNOWN = 200

/** The folders, relative to the top, that a repository records as repositories of their own. git also asks for the status of these. */
export function gitlinksOf(gitDir: string): string[] {
  try {
    // A split index has further files.
    const files = ['index', ...entriesNow(gitDir).flatMap(({ name }) => (name.startsWith('sharedindex.') ? name : []))].map((name) =>
      path.join(gitDir, name),
    )
    const changedAt = files.map((file) => statSync(inBytes(file), { bigint: true, throwIfNoEntry: false })?.ctimeNs).join()
    const before = known.get(gitDir)
    if (before?.changedAt === changedAt) return before.links
    const links = [...new Set(files.flatMap((file) => linksInIndex(readSmallFile(file, MOST_INDEX_BYTES))))]
    if (known.size >= MOST_KNOWN) known.clear()
    known.set(gitDir, { changedAt, links })
    return links
  } catch {
    // Nothing was added yet, or the folder can't be read.
    return []
  }
}

function linksInIndex(index: Buffer): string[] {
  if (index.toString('latin1', 0, 4) !== 'DIRC') return []
  const [version, count] = [index.readUInt32BE(4), index.readUInt32BE(8)]
  // Names are in order, so a wrong length of the hashes shows at once.
  for (const hashBytes of [20, 32]) {
    const links = linksWith(index, version, count, hashBytes)
    if (links) return links
  }
  return []
}

function linksWith(index: Buffer, version: number, count: number, hashBytes: number): string[] | undefined {
  const links: string[] = []
  let [at, name] = [12, Buffer.of()]
  for (let left = count; left > 0; left--) {
    const flagsAt = at + HASH_AT + hashBytes
    if (flagsAt + 2 > index.length) return undefined
    const mode = index.readUInt32BE(at + MODE_AT)
    if (![GITLINK, 0o100644, 0o100755, 0o120000, 0o040000].includes(mode)) return undefined
    let from = flagsAt + 2 + (index.readUInt16BE(flagsAt) & 0x4000 ? 2 : 0)
    let kept = 0
    if (version === 4) {
      // Each name says how much of the one before it to leave out.
      let byte = index[from++]
      let dropped = byte & 0x7f
      while (byte & 0x80) {
        byte = index[from++]
        dropped = ((dropped + 1) << 7) | (byte & 0x7f)
      }
      kept = name.length - dropped
    }
    const end = index.indexOf(0, from)
    if (end < 0) return undefined
    if (version === 4 || mode === GITLINK) name = Buffer.concat([name.subarray(0, kept), index.subarray(from, end)])
    if (mode === GITLINK) links.push(fromBytes(name))
    at = version === 4 ? end + 1 : at + ((end - at + 8) & ~7)
  }
  return links
}
