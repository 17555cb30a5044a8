import { existsSync, lstatSync, type Stats } from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { giveTime } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { identityNow } from '../base/files/identity.ts'
import type { Original } from '../shell/changes/journal.ts'
import { type Entry, isAsLeft, pathOf, stepsBack, wasOf } from './fold-changes.ts'
import { linkHash, MAX_COPIED_BYTES, rememberedHash, statHash } from './keep-version.ts'
import type { OwnVersion, TurnPlaces } from './noted-versions.ts'
import { FILLED_BY_PROGRAMS, idOfIdentity, isUnit } from './places/on-disk.ts'
import { unitHash, unitOf } from './places/units.ts'
import { isShown, originalLeftAs, repositoryAround, type TurnChanges } from './turn-changes.ts'

/** How many of the files that a turn creates are read, to tell later whether somebody changed them. The rest are compared by size and time. */
const MOST_READ = 1000
const MOST_READ_BYTES = 200 * 1024 * 1024

/** What a turn has done, by how it found things and how it has left them. Undo works from this and from what is on the disk by then. */
export async function whatChanged(turn: TurnChanges): Promise<{ files: OwnVersion[]; places: TurnPlaces }> {
  const files: OwnVersion[] = []
  const made: NonNullable<TurnPlaces['made']> = []
  const moved: NonNullable<TurnPlaces['moved']> = []
  const permitted: NonNullable<TurnPlaces['permitted']> = []
  const lost: NonNullable<TurnPlaces['lost']> = []
  const repositories = new Map<Entry, Entry[]>()
  let read = 0
  let readBytes = 0
  /** By its content if that isn't too much, otherwise by size and time. */
  const markOf = async (at: string, stats: Stats) => {
    if (stats.isSymbolicLink()) return linkHash(at)
    readBytes += stats.size
    const isRead = stats.isFile() && ++read <= MOST_READ && readBytes <= MOST_READ_BYTES
    return (isRead ? await rememberedHash(at) : undefined) ?? statHash(stats)
  }

  let count = 0
  for (const entry of turn.folded.touched) {
    // The disk has just answered. Asking it in the background would take ten times as long.
    if (++count % LOOKED_AT_ONCE === 0) await nextTurn()
    const repository = repositoryAround(entry)
    if (repository) repositories.set(repository, [...(repositories.get(repository) ?? []), entry])
    if (repository || !isShown(turn, entry)) continue
    const [at, found] = [pathOf(entry), pathOf(entry, 'found')]
    const was = wasOf(entry)
    if (!entry.isThere) {
      if (entry.kept) moved.push({ from: found, ...entry.kept, isRemoved: true })
      else if (was?.lost) lost.push({ at: found, why: was.lost })
      continue
    }
    const stats = lstatSync(at, { throwIfNoEntry: false })
    const identity = stats && identityNow(at)
    const id = identity ? idOfIdentity(identity) : undefined
    // What the chat takes out of its own folder is new for the person.
    if (entry.isNew || (turn.isOwn(found) && !turn.handedOver.has(found))) {
      if (!stats || id === undefined || isInWhole(entry)) continue
      const isLeft = !entry.left || isAsLeft(entry.left, { id, size: stats.size, written: stats.mtimeMs })
      const left = !stats.isDirectory() ? (isLeft ? await markOf(at, stats) : '') : isUnit(at) ? await unitHash(at) : null
      made.push({ real: at, id, left })
      continue
    }
    const isMoved = entry.at.in !== entry.found.in || entry.at.name !== entry.found.name
    if (isMoved && id !== undefined) moved.push({ from: found, to: at, id })
    if (entry.originals.length) {
      const now = stats && id !== undefined ? { id, size: stats.size, written: stats.mtimeMs } : undefined
      const isLeft = !entry.left || !now || isAsLeft(entry.left, now)
      const other = isLeft || !entry.left ? undefined : await originalLeftAs(entry.left)
      const left = other?.copy !== undefined ? await hashOf(other) : isLeft ? (stats ? await markOf(at, stats) : null) : ''
      for (const [index, original] of entry.originals.entries()) {
        const { copy, lost: why, mode, owner, size, written } = original
        const hash = await hashOf(original)
        const isLast = index === entry.originals.length - 1
        // A program may only have opened it for writing.
        const isSame = now?.id === original.id && now.size === size && now.written === written
        if (isLast && (hash === left || isSame)) continue
        files.push({
          hash,
          size,
          ...(copy !== undefined && { copy }),
          hostPath: at,
          path: path.basename(at),
          real: at,
          ...(found !== at && { found }),
          // Somebody else wrote there next, so how the turn had left it isn't known.
          left: isLast ? left : '',
          ...(isLast && other?.copy !== undefined && { leftCopy: other.copy }),
          was: { mode, written, ...(owner && { owner }), ...(why && { lost: why }) },
        })
      }
    }
    if (stats && was && ((was.mode ^ stats.mode) & PERMISSIONS) !== 0) permitted.push({ real: at, found: was.mode & PERMISSIONS, left: stats.mode & PERMISSIONS })
  }
  const units = []
  for (const [repository, entries] of repositories) units.push(await unitOf(pathOf(repository), stepsBack(entries)))
  for (const { at, missed } of turn.folded.missed) if (at === undefined || !turn.isOwn(at)) lost.push({ at: at ?? '', why: missed })
  const all = { made, moved, permitted, units: units.filter(({ found, left }) => found !== left), lost }
  return { files, places: Object.fromEntries(Object.entries(all).filter(([, each]) => each.length > 0)) }
}
const LOOKED_AT_ONCE = 100
const PERMISSIONS = 0o7777

/** As `currentHash` would have given it for the file when it held that. */
async function hashOf({ copy, size, written }: Pick<Original, 'copy' | 'size' | 'written'>): Promise<string> {
  // Large files are known by their time, and so are their copies.
  if (copy !== undefined && size > MAX_COPIED_BYTES && existsSync(copy)) giveTime(copy, written)
  return (copy === undefined ? undefined : await rememberedHash(copy)) ?? statHash({ mtimeMs: written, size })
}

/** Whether something new lies in a new folder that goes as a whole. */
function isInWhole({ at }: Entry): boolean {
  for (let around = at.in; around?.isNew; around = around.at.in)
    if (FILLED_BY_PROGRAMS.has(around.at.name) || isUnit(around.at.name)) return true
  return false
}
