import type { ComputerEntry } from '../../../src/shared/computer-folder-patch.ts'
import type { Row } from '../disk/looks.ts'
import { describeEntry } from './entries.ts'
import { isSameFolderIdentity } from './folder-watch.ts'
import type { FolderRead } from './read-folder.ts'
import type { FolderServices } from './services.ts'

/**
 * Reads a folder again after some of its entries changed, and usually looks only at those. Reads all of it if it is capped, because a new
 * entry then pushes out another, or if there are new names, about which nothing else is known yet.
 */
export async function reread(
  read: FolderRead,
  names: Iterable<string>,
  readWhole: () => Promise<FolderRead>,
  { disk }: Pick<FolderServices, 'disk'>,
): Promise<FolderRead> {
  const { folder, notes } = read
  if (folder.kind !== 'listing' || folder.truncated) return readWhole()
  const asked = new Map(Array.from(names, (name) => [name.normalize('NFC'), name]))
  const held = new Map<string, ComputerEntry>()
  for (const entry of folder.entries) {
    const key = entry.name.normalize('NFC')
    if (!asked.has(key)) continue
    // This may be another file whose name only looks the same.
    if (asked.get(key) !== entry.name) return readWhole()
    held.set(key, entry)
  }
  // The alias may lead elsewhere now, and only a full reading follows aliases.
  if (Array.from(held.keys()).some((key) => notes.finder.get(key)?.alias)) return readWhole()
  const keys = Array.from(asked.keys())
  const { found, rows } = await disk.look('describe', {
    folder: folder.path,
    names: keys.map((key) => held.get(key)?.name ?? asked.get(key)!),
  })
  if (read.found && !isSameFolderIdentity(found, read.found)) return readWhole()
  const fresh = new Map<ComputerEntry, Row | null>()
  for (const [at, key] of keys.entries()) {
    const entry = held.get(key)
    if (entry) fresh.set(entry, rows[at])
    else if (rows[at]) return readWhole()
  }
  const entries = folder.entries.flatMap((entry) => {
    const row = fresh.get(entry)
    if (row === undefined) return [entry]
    return row ? [describeEntry(folder.path, row, notes)] : []
  })
  const total = folder.total - (folder.entries.length - entries.length)
  return { folder: { ...folder, entries, total }, notes, found }
}
