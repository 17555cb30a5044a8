import { existsSync } from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { giveTime } from '@tesselwick/workspace/lib/files/copy-file.ts'
import type { Original } from '../shell/changes/journal.ts'
import { type Entry, isAsLeft, pathOf, repositoryAround, stepsBack, wasOf } from './fold-changes.ts'
import { linkHash, MAX_COPIED_BYTES, rememberedHash, statHash } from './keep-version.ts'
import type { OwnVersion, TurnPlaces } from './noted-versions.ts'
import { FILLED_BY_PROGRAMS, isUnit, type Seen, seeNow } from './places/on-disk.ts'
import { unitHash, unitOf } from './places/units.ts'
import { foundByTurns, type TurnChanges } from './turn-changes.ts'

/** How many of the files that a turn creates are read, to tell later whether somebody changed them. The rest are compared by size and time. */
const MOST_READ = 1000
const MOST_READ_BYTES = 200 * 1024 * 1024

type Changed = { files: OwnVersion[]; places: TurnPlaces }

/** What a turn has done, by how it found things and how it has left them. Undo works from this and from what is on the disk by then. */
export async function whatChanged(turn: TurnChanges): Promise<Changed> {
  const { folded, isOwn, isShown } = turn
  const files: Changed['files'] = []
  const all: Required<TurnPlaces> = { made: [], moved: [], permitted: [], units: [], lost: [] }
  const { lost, made, moved, permitted, units } = all
  const repositories = Map.groupBy(folded.touched, repositoryAround)
  const marks = createMarks()
  for (const [index, entry] of (repositories.get(undefined) ?? []).entries()) {
    if (index % LOOKED_AT_ONCE === LOOKED_AT_ONCE - 1) await nextTurn()
    if (!isShown(entry)) continue
    const [at, found, was] = [pathOf(entry), pathOf(entry, 'found'), wasOf(entry)]
    if (!entry.isThere) {
      if (entry.kept) moved.push({ from: found, ...entry.kept, isRemoved: true })
      else if (was?.lost) lost.push({ at: found, why: was.lost })
      continue
    }
    const now = seeNow(at)
    // What the chat takes out of its own folder is new for the person.
    if (entry.isNew || isOwn(found)) {
      if (now && !isInWhole(entry)) made.push({ real: at, id: now.id, left: await leftOfMade(entry, now, marks) })
      continue
    }
    if (now && (entry.at.in !== entry.found.in || entry.at.name !== entry.found.name)) moved.push({ from: found, to: at, id: now.id })
    if (entry.originals.length) files.push(...(await versionsOf(entry, now, marks)))
    const [before, after] = [was?.mode, now?.stats.mode].map((mode) => (mode ?? 0) & PERMISSIONS)
    if (was && now && before !== after) permitted.push({ real: at, found: before, left: after })
  }
  for (const [repository, entries] of repositories) {
    const unit = repository && (await unitOf(pathOf(repository), stepsBack(entries)))
    if (unit && unit.found !== unit.left) units.push(unit)
  }
  for (const { at = '', missed } of folded.missed) if (!isOwn(at)) lost.push({ at, why: missed })
  return { files, places: Object.fromEntries(Object.entries(all).filter(([, each]) => each.length > 0)) }
}
const LOOKED_AT_ONCE = 100
const PERMISSIONS = 0o7777

export const isLeftAs = ({ left }: Entry, { id, stats }: Seen): boolean =>
  !left || isAsLeft(left, { id, size: stats.size, written: stats.mtimeMs })

type Marks = ReturnType<typeof createMarks>
/** How things are known later: by their content if that isn't too much to read, otherwise by size and time. */
function createMarks() {
  let read = 0
  let readBytes = 0
  let found: ReturnType<typeof foundByTurns> | undefined
  return {
    async of({ path: at, stats }: Seen): Promise<string> {
      if (stats.isSymbolicLink()) return linkHash(at)
      readBytes += stats.size
      const isRead = stats.isFile() && ++read <= MOST_READ && readBytes <= MOST_READ_BYTES
      return (isRead ? await rememberedHash(at) : undefined) ?? statHash(stats)
    },
    /** The original with exactly what a turn has left in a file, if another turn was the next to write there. */
    async foundNext({ left }: Entry): Promise<Original | undefined> {
      const all = left && (await (found ??= foundByTurns())).get(left.id)
      return all?.find((each) => each.copy !== undefined && isAsLeft(left!, each))
    },
  }
}

/** An empty mark if somebody else has written there since. */
async function leftOfMade(entry: Entry, now: Seen, marks: Marks): Promise<string | null> {
  if (now.stats.isDirectory()) return isUnit(now.path) ? unitHash(now.path) : null
  return isLeftAs(entry, now) ? marks.of(now) : ''
}

/** Larger texts are undone as a whole or not at all. */
export const MOST_MERGED_BYTES: number = 1024 * 1024

/** What a turn has found in a file. There are several versions if somebody else wrote there between its steps. */
async function versionsOf(entry: Entry, now: Seen | undefined, marks: Marks): Promise<OwnVersion[]> {
  const [at, found] = [pathOf(entry), pathOf(entry, 'found')]
  const versions: OwnVersion[] = []
  for (const original of entry.originals) {
    const { copy, id, lost, mode, owner, size, text, written } = original
    const hash = await hashOf(original)
    const isLast = original === entry.originals.at(-1)
    const left = isLast && !text ? await leftIn(entry, now, marks) : (text ?? { hash: '' })
    // A program may only have opened the file for writing.
    const isSame = now?.id === id && now.stats.size === size && now.stats.mtimeMs === written
    if (isLast && (hash === left.hash || isSame)) continue
    versions.push({
      hash,
      size,
      ...(copy !== undefined && { copy }),
      hostPath: at,
      path: path.basename(at),
      real: at,
      ...(found !== at && { found }),
      left: left.hash,
      ...(left.copy !== undefined && { leftCopy: left.copy }),
      was: { mode, written, ...(owner && { owner }), ...(lost && { lost }) },
    })
  }
  return versions
}

/** How a turn has left a file of which no text was kept. Null if it is gone, and empty if that can't be told. */
async function leftIn(entry: Entry, now: Seen | undefined, marks: Marks): Promise<{ hash: string | null; copy?: string | undefined }> {
  if (!now) return { hash: null }
  if (isLeftAs(entry, now)) return { hash: await marks.of(now) }
  const next = await marks.foundNext(entry)
  if (!next) return { hash: '' }
  return { hash: await hashOf(next), ...(next.size <= MOST_MERGED_BYTES && { copy: next.copy }) }
}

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
