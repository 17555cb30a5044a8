import { createHash } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { identityOf } from '../../base/files/identity.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { filesFolderPath } from '../../permissions/places/output-folder.ts'
import { rememberedHash, statHash } from '../keep-version.ts'
import type { Made, Moved, OwnVersion, TurnPlaces } from '../noted-versions.ts'
import { carried, holderOf, movesFrom, type Moves } from './carried.ts'

/** Identifies a file or folder on disk. The id survives a restart, which may change the numbers of the disks. */
export async function idOf(at: string): Promise<string | undefined> {
  const identity = await identityOf(at).catch(() => null)
  if (!identity) return undefined
  const { born, dev, ino } = identity
  return born === undefined ? `${dev}:${ino}` : `${ino}@${born}`
}

/** The real path of a place. If the place itself is a link, that link is not followed. */
export const realPathOfEntry = (hostPath: string): string =>
  path.join(canonicalizeThroughMissing(path.dirname(hostPath)) ?? path.dirname(hostPath), path.basename(hostPath))

/**
 * How many of the files that a turn creates are read, to tell later whether somebody changed them. The rest are compared by size and time.
 */
export const MOST_READ = 1000
const MOST_READ_BYTES = 200 * 1024 * 1024
/** Folders that programs fill with thousands of files and nobody edits. They go with the folder around them. */
export const FILLED_BY_PROGRAMS = new Set(['node_modules', '.venv', '__pycache__'])

/** A hidden folder, such as a repository's `.git`, is undone as a whole or not at all. */
const isUnit = (folder: string) => path.basename(folder).startsWith('.') && !FILLED_BY_PROGRAMS.has(path.basename(folder))

/** A hash that changes when something in the folder is written. */
export async function unitHash(folder: string): Promise<string> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  const files = entries.filter((entry) => !entry.isDirectory()).map(({ name, parentPath }) => path.join(parentPath, name))
  const all = await fewAtOnce(files, AT_ONCE, async (file) => {
    const stats = await lstat(file).catch(() => undefined)
    return `${path.relative(folder, file)} ${stats?.size} ${stats?.mtimeMs}`
  })
  return createHash('sha256').update(all.toSorted().join('\n')).digest('hex')
}

type Move = { from: string; to: string }
type Moving = {
  files: OwnVersion[]
  isDone: boolean
  isUnsure?: boolean
  /** Gets the files that the turn's running calls have moved without writing to them. */
  onlyMoved: Set<OwnVersion>
  /** The paths to which these calls have written. */
  written: ReadonlySet<string>
}

/** What a running turn has moved and created so far: where it found things, and where they are now. */
export class TurnPlacesNow {
  readonly #beganAt = Date.now()
  readonly #isOwn: (place: string) => boolean
  /** By id (`idOf`). */
  readonly #moved = new Map<string, Omit<Moved, 'id'>>()
  #made = new Map<string, Omit<Made, 'real'>>()
  /** Created since the turn's calls last ended, each with all that is in it. The value tells whether that may be somebody else's doing. */
  #fresh = new Map<string, boolean>()
  /** Things the turn had created earlier and has written or removed since then. */
  #again = new Set<string>()
  /** Places that the shell has announced since then, before changing them. */
  #told = new Set<string>()
  /** Moves announced since then, which may have failed. */
  #unsure = new Set<string>()
  /** Places where somebody else has put something since the turn began, and those whose content the turn has noted. Numbered in order. */
  #others = new Map<string, number>()
  #noted = new Map<string, number>()
  #steps = 0
  readonly #unseen = new Set<string>()
  #read = 0
  #readBytes = 0
  #back: Moves | undefined
  #isNews = false

  /** `isOwn` tells what only the chat has. Whatever it makes there is nobody's concern. */
  constructor(isOwn: (place: string) => boolean) {
    this.#isOwn = isOwn
  }

  tell = (place: string): void => void this.#told.add(place)
  isTold = (place: string): boolean => foldersAround(place).some((each) => this.#told.has(each))
  unseen = (folder: string): void => {
    this.#isNews = true
    this.#unseen.add(folder)
  }

  /** Somebody else has put something there, also into a folder that the turn created. */
  putByOthers = (place: string): void => void this.#others.set(place, ++this.#steps)

  /** The turn has noted how it found a place. With `isReplaced`, somebody else has put something there again before that. */
  note = (place: string, isReplaced = false): void =>
    void this.#noted.set(place, isReplaced ? (this.#noted.get(place) ?? 0) : ++this.#steps)

  /** Whether what is at a place is somebody else's, and the turn hasn't noted it yet. */
  isOthers(place: string): boolean {
    const noted = this.#noted.get(place) ?? 0
    return this.#others.size > 0 && foldersAround(place).some((each) => (this.#others.get(each) ?? 0) > noted)
  }

  isNoted = (place: string): boolean => this.#noted.has(place) && !this.isOthers(place)

  /** Where the turn found the thing that is now at `place`. */
  asFound = (place: string): string => carried(place, this.#movesBack())

  #movesBack = (): Moves => (this.#back ??= movesFrom(Array.from(this.#moved.values(), ({ from, to }) => ({ from: to, to: from }))))

  isMade(place: string): boolean {
    if (this.isOthers(place)) return false
    if (this.#made.has(place)) return true
    const fresh = foldersAround(place).find((each) => this.#fresh.has(each))
    const moved = holderOf(place, this.#movesBack())
    // What was moved into a new folder is not new.
    return fresh !== undefined && !(moved && isAtOrIn(fresh, moved.from))
  }

  makeAgain = (place: string): void => void this.#again.add(place)

  /** Whether what is at a place was created, but maybe not by the turn. */
  isMadeUnsure(place: string): boolean {
    const fresh = foldersAround(place).find((each) => this.#fresh.has(each))
    return this.#made.get(place)?.isUnsure ?? (fresh !== undefined && this.#fresh.get(fresh) === true)
  }

  /** The hash of a file that the turn made, as its last step left it. */
  leftAsMade = (place: string): string | undefined => this.#made.get(place)?.left ?? undefined
  /** Somebody else has written there since. */
  forget = (place: string): void => void this.#made.delete(place)

  /**
   * Notes that the turn created a place. What programs create is only known afterwards (`isDone`). Anything older than the turn came from
   * elsewhere, and doesn't count.
   */
  make(place: string, { isDone, isUnsure }: { isDone: boolean; isUnsure: boolean }): void {
    if (this.#isOwn(place)) return
    if (isDone) {
      if (this.isNew(place)) this.#fresh.set(place, isUnsure)
      return
    }
    const missing = foldersAround(place).findLast((each) => !lstatSync(each, { throwIfNoEntry: false }))
    if (missing !== undefined) this.#fresh.set(missing, isUnsure)
  }

  /** Whether what is at a place didn't exist before the turn. */
  isNew = (place: string): boolean => (lstatSync(place, { throwIfNoEntry: false })?.birthtimeMs ?? 0) >= this.#beganAt - TICK_MS

  /**
   * Follows things that are moved together, with everything in them that the turn changed or moved. Returns the new paths of changed files.
   */
  async move(moves: readonly Move[], { files, isDone, isUnsure = false, onlyMoved, written }: Moving): Promise<string[]> {
    const things = await fewAtOnce(moves, AT_ONCE, async ({ from, to }) => {
      if (isDone && this.isTold(to)) return []
      if (!isDone) this.tell(from)
      const id = await idOf(isDone ? to : from)
      const known = id === undefined ? undefined : this.#moved.get(id)
      const before = known?.to ?? from
      if (id === undefined || before === to) return []
      const isScratch = this.#isOwn(before) && !files.some((each) => isAtOrIn(before, placeOf(each)))
      const isMade = isScratch || this.isMade(before)
      return [
        { id, before, to, found: known?.from ?? this.asFound(before), isMade, isUnsure: isMade ? this.isMadeUnsure(before) : isUnsure },
      ]
    })
    const all = things.flat()
    if (!all.length) return []
    const goes = movesFrom(all.map(({ before, to }) => ({ from: before, to })))
    const carry = (place: string) => carried(place, goes)
    const isTaken = (place: string) => carry(place) === place && all.some(({ to }) => isAtOrIn(to, place))
    const carryAll = <Value>(places: Iterable<[string, Value]>) =>
      new Map(Array.from(places).flatMap(([place, value]) => (isTaken(place) ? [] : [[carry(place), value] as const])))
    // A program's moves are only told afterwards. Somebody else may have written there since.
    const theirs = new Set(isDone ? all.flatMap(({ to }) => (this.isOthers(to) ? [to] : [])) : [])
    for (const each of this.#moved.values()) each.to = carry(each.to)
    this.#made = carryAll(this.#made)
    this.#fresh = carryAll(this.#fresh)
    this.#others = carryAll(this.#others)
    this.#noted = carryAll(this.#noted)
    this.#again = new Set(carryAll(Array.from(this.#again, (place) => [place, place])).keys())
    const paths = files.flatMap((file) => {
      const place = placeOf(file)
      const now = carry(place)
      if (now === place) return isTaken(place) ? [file.hostPath] : []
      // Moving a file doesn't make what others have written there the turn's own.
      if (theirs.has(now)) file.left = ''
      if (theirs.has(now) || (file.left !== undefined && !written.has(file.hostPath))) onlyMoved.add(file)
      file.found ??= place
      file.hostPath = now
      if (file.real !== undefined) file.real = now
      return [now]
    })
    for (const { found, id, isMade, isUnsure, to } of all) {
      if (!isDone) this.#unsure.add(id)
      if (isMade) {
        if (!this.#made.has(to)) this.#fresh.set(to, isUnsure)
      } else if (found === to) this.#moved.delete(id)
      else this.#moved.set(id, { from: found, to, ...(isUnsure && { isUnsure }) })
    }
    this.#back = undefined
    this.#isNews = true
    return paths
  }

  /** Checks what the turn's calls created. Returns whether there is anything new to note. */
  async settle(): Promise<boolean> {
    const [again, fresh, unsure] = [this.#again, this.#fresh, this.#unsure]
    this.#again = new Set()
    this.#unsure = new Set()
    this.#fresh = new Map()
    this.#told = new Set()
    for (const id of unsure) await this.#confirmMove(id)
    // What a folder holds can be surer than the folder.
    for (const place of Array.from(fresh.keys()).toSorted()) await this.#look(place, fresh.get(place))
    for (const place of again) await this.#lookAgain(place)
    const isNews = this.#isNews || fresh.size + again.size > 0
    this.#isNews = false
    return isNews
  }

  /** Doesn't look into folders again: others may have added files since. */
  async #lookAgain(place: string): Promise<void> {
    const unit = foldersAround(place).findLast((each) => isUnit(each) && this.#made.has(each))
    if (unit !== undefined) return this.#look(unit)
    const stats = await lstat(place).catch(() => undefined)
    if (stats) return stats.isDirectory() ? undefined : this.#look(place)
    for (const made of this.#made.keys()) if (isAtOrIn(place, made)) this.#made.delete(made)
  }

  async #look(place: string, isUnsure = this.#made.get(place)?.isUnsure ?? false): Promise<void> {
    const unsure = isUnsure && { isUnsure }
    const [stats, id] = await Promise.all([lstat(place).catch(() => undefined), idOf(place)])
    if (!stats || id === undefined || this.#moved.has(id) || this.isOthers(place)) return
    if (!stats.isDirectory()) {
      this.#readBytes += stats.size
      const isRead = stats.isFile() && ++this.#read <= MOST_READ && this.#readBytes <= MOST_READ_BYTES
      const left = isRead ? await rememberedHash(place) : statHash(stats)
      this.#made.set(place, { id, left: left ?? '', ...unsure })
      return
    }
    if (isUnit(place)) return void this.#made.set(place, { id, left: await unitHash(place), ...unsure })
    // The app makes its own folder when a chat first needs it.
    if (place !== realPathOfEntry(filesFolderPath())) this.#made.set(place, { id, left: null, ...unsure })
    if (FILLED_BY_PROGRAMS.has(path.basename(place))) return
    const names = await readdir(place).catch(() => [])
    for (let at = 0; at < names.length; at += AT_ONCE)
      await Promise.all(names.slice(at, at + AT_ONCE).map((name) => this.#look(path.join(place, name), isUnsure)))
  }

  /** Checks an announced move. It may have failed, and a move to another disk gives the thing a new id. */
  async #confirmMove(id: string): Promise<void> {
    const move = this.#moved.get(id)
    if (!move) return
    const [here, there] = await Promise.all([idOf(move.from), idOf(move.to)])
    // The next call may already be moving it on.
    if (there === id || this.#unsure.has(id)) return
    this.#back = undefined
    this.#moved.delete(id)
    if (there !== undefined && here !== id) this.#moved.set(there, move)
  }

  /** Forgets things that the turn moved and then removed. They count as removed from where the turn found them. */
  forgetGone(): void {
    for (const [id, { to }] of Array.from(this.#moved)) if (!lstatSync(to, { throwIfNoEntry: false })) this.#moved.delete(id)
  }

  /** What to note of the turn. Where something stood before, the turn changed it and didn't create it. */
  told(files: readonly OwnVersion[]): TurnPlaces {
    const keyOf = (place: string, isUnsure = false) => `${place}\0${isUnsure}`
    const stood = new Set(files.flatMap((file) => (file.found === undefined ? keyOf(placeOf(file), file.isUnsure) : [])))
    const moved = Array.from(this.#moved, ([id, move]) => ({ ...move, id }))
    const made = Array.from(this.#made, ([real, each]) => ({ real, ...each })).filter(
      ({ id, isUnsure, real }) => !stood.has(keyOf(real, isUnsure)) && !this.#moved.has(id),
    )
    return {
      ...(moved.length > 0 && { moved }),
      ...(made.length > 0 && { made }),
      ...(this.#unseen.size > 0 && { unseen: [...this.#unseen] }),
    }
  }
}

const AT_ONCE = 50
/** Files get the time of the system's last tick, which is slightly in the past. */
const TICK_MS = 20

const placeOf = ({ hostPath, real }: OwnVersion) => real ?? hostPath

/** A place and all folders around it, innermost first. */
export function foldersAround(place: string): string[] {
  const places = [place]
  for (let each = path.dirname(place); each !== places.at(-1); each = path.dirname(each)) places.push(each)
  return places
}
