import { createHash } from 'node:crypto'
import { lstat, readdir, readlink } from 'node:fs/promises'
import path from 'node:path'
import { NO_FOLLOW, openToRead, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { Ignore } from 'ignore'
import { keepLatest } from '../../../../src/shared/keep-latest.ts'
import { getIgnore, SKILL_COPY_IGNORE } from './ignore-rules.ts'

type PackageEntry = {
  kind: 'directory' | 'file' | 'symlink'
  /** Relative to the skill's folder, with `/` on every system. */
  relativePath: string
  absolutePath: string
  /** Changes whenever the file is written or replaced; empty for a folder. */
  stamp: string
}

/** A file can claim to be larger than the disk. Reading it could take days. */
const MAX_FILE_BYTES = 1024 ** 3

/** More than anybody has. With a smaller cache, each pass over all skills would evict what the next one needs. */
const CACHE_ENTRY_LIMIT = 1000
/** Keyed by skill folder, least recently used first. */
const CACHE = new Map<string, { fingerprint: string; signature: string }>()

/** The files and folders that belong to a skill as its author wrote it. Each folder comes before its contents. */
export async function readPackageEntries(skillDir: string, signal?: AbortSignal): Promise<PackageEntry[]> {
  const rules = (await getIgnore(skillDir, { ...(signal && { signal }) })).add(SKILL_COPY_IGNORE)
  return entriesIn(skillDir, '', rules, signal)
}

async function entriesIn(folder: string, below: string, rules: Ignore, signal?: AbortSignal): Promise<PackageEntry[]> {
  signal?.throwIfAborted()
  const found: PackageEntry[] = []
  const listed = (await readdir(folder, { withFileTypes: true })).toSorted((one, other) => (one.name < other.name ? -1 : 1))
  for (const entry of listed) {
    const relativePath = below ? `${below}/${entry.name}` : entry.name
    if (rules.ignores(relativePath) || rules.ignores(`${relativePath}/`)) continue
    const absolutePath = path.join(folder, entry.name)
    if (entry.isDirectory()) {
      found.push({ kind: 'directory', relativePath, absolutePath, stamp: '' })
      for (const inside of await entriesIn(absolutePath, relativePath, rules, signal)) found.push(inside)
    } else if (entry.isFile() || entry.isSymbolicLink()) {
      const { ctimeNs, ino, mtimeNs, size } = await lstat(absolutePath, { bigint: true })
      if (size > MAX_FILE_BYTES) throw new Error(`${absolutePath} is too large for a file of a skill`)
      const kind = entry.isFile() ? 'file' : 'symlink'
      found.push({ kind, relativePath, absolutePath, stamp: [ino, size, mtimeNs, ctimeNs].join(':') })
    }
  }
  return found
}

/**
 * A hash of a skill's package, which is the same for equal packages on all computers. Reads files only if something in the folder has
 * changed. Rejects if a part of the package can't be read.
 */
export async function getSkillPackageFingerprint(skillDir: string): Promise<string> {
  const entries = await readPackageEntries(skillDir)
  const signature = digestOf(entries.map((entry) => [entry.kind, entry.relativePath, entry.stamp]))
  const known = CACHE.get(skillDir)
  const fingerprint = known?.signature === signature ? known.fingerprint : await fingerprintOf(entries)
  keepLatest(CACHE, skillDir, { fingerprint, signature }, CACHE_ENTRY_LIMIT)
  return fingerprint
}

async function fingerprintOf(entries: readonly PackageEntry[]): Promise<string> {
  const rows: string[][] = []
  for (const entry of entries) rows.push([entry.kind, entry.relativePath, await contentOf(entry)])
  return digestOf(rows)
}

async function contentOf({ absolutePath, kind }: PackageEntry): Promise<string> {
  if (kind === 'directory') return ''
  if (kind === 'symlink') return readlink(absolutePath)
  const hash = createHash('sha256')
  const file = await openToRead(absolutePath, READ_FLAGS | NO_FOLLOW)
  for await (const chunk of file.createReadStream()) hash.update(chunk as Buffer)
  return hash.digest('hex')
}

function digestOf(rows: readonly (readonly string[])[]): string {
  const hash = createHash('sha256')
  for (const row of rows) for (const value of row) hash.update(value).update('\0')
  return hash.digest('hex')
}
