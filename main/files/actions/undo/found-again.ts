import type { Mount } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { diskOf, keepsFileNumbers } from '../../../base/disks/mounts.ts'
import { identityOf, isSameFileIdentity, isStillSameFile, type FileIdentity } from '../../../base/files/identity.ts'
import { withIdentities, type JournalEntry, type MadeThing, type MovedThing } from '../journal.ts'

/**
 * Finds the things of an action again after their disk was unplugged. It comes back under another number, and sticks and some servers also
 * give out new numbers for their files. Returns the action with the present numbers. What has changed keeps its old one, which nothing has
 * now.
 */
export async function foundAgain(entry: JournalEntry): Promise<JournalEntry> {
  const { disk } = entry
  if (!disk) return entry
  if (diskOf(disk.at)?.at !== disk.at) throw withCode('ENODEV', `${disk.at} is gone`)
  const now = new Map<FileIdentity, FileIdentity>()
  for (const { identity, places } of thingsOf(entry))
    for (const at of places) {
      const there = await identityOf(at)
      if (there && !now.has(identity) && isStill(identity, there, disk)) now.set(identity, there)
    }
  return withIdentities(entry, (identity) => now.get(identity) ?? identity)
}

/** The things that an action left, each with the places where it can be. */
function thingsOf(entry: JournalEntry): { identity: FileIdentity; places: string[] }[] {
  switch (entry.kind) {
    case 'rename':
      return [{ identity: entry.identity, places: [entry.to] }]
    case 'new-folder':
      return [{ identity: entry.identity, places: [entry.made] }]
    case 'trash':
      return [{ identity: entry.identity, places: [entry.trashed ?? [], entry.back ?? entry.from].flat() }]
    case 'duplicate':
    case 'copy':
      return entry.made.flatMap((thing) => placedThings(thing, thing.path))
    case 'move':
      return [
        ...entry.moved.flatMap((thing) => placedThings(thing, thing.to)),
        ...entry.made.flatMap((thing) => placedThings(thing, thing.path)),
      ]
  }
}

const placedThings = ({ identity, replaced }: MadeThing | MovedThing, at: string) => [
  { identity, places: [at] },
  ...(replaced?.trashed ? [{ identity: replaced.identity, places: [replaced.trashed] }] : []),
]

/** Some file systems store times only to two seconds. */
const SAME_TIME_MS = 2000

/** How far the time of an unchanged file can be off once its disk was unplugged. */
export const timeSlackOf = (disk: Pick<Mount, 'type'> | undefined): number => (keepsFileNumbers(disk) ? 0 : SAME_TIME_MS)

/** Without lasting numbers, a file is known by its size and time, and a folder by its place alone. */
function isStill(was: FileIdentity, there: FileIdentity, disk: Pick<Mount, 'type'>): boolean {
  if (isSameFileIdentity(was, there)) return true
  if (keepsFileNumbers(disk)) return isStillSameFile(was, there)
  if (!was.file || !there.file) return was.file === there.file
  return was.file.size === there.file.size && Math.abs(was.file.written - there.file.written) < timeSlackOf(disk)
}
