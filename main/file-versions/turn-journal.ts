import { lstatSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { filesFolderPath } from '../permissions/places/output-folder.ts'
import { rememberedHash, statHash } from './keep-version.ts'
import type { Made, Moved, OwnVersion, TurnPlaces } from './noted-versions.ts'
import { carried, movesFrom } from './places/carried.ts'
import { FILLED_BY_PROGRAMS, foldersAround, idOf, isUnit, namesIn, realPathOfEntry, unitHash } from './places/on-disk.ts'

/**
 * How many of the files that a turn creates are read, to tell later whether somebody changed them. The rest are compared by size and time.
 */
export const MOST_READ = 1000
const MOST_READ_BYTES = 200 * 1024 * 1024

type FoundFile = {
  version: OwnVersion
  /** Where the file really is now. */
  place: string
  /** An earlier reply did, and programs can write to the file without telling. */
  isHandedOver?: boolean
  /** The turn has moved the file since it last wrote there. */
  isOnlyMoved?: boolean
  /** The agent was told that it deleted the file for good. */
  isToldGone?: boolean
}

/**
 * What another chat has done at a path. `found`: the hash of what it found there, null if nothing; undefined if that isn't known. `isThere`: it
 * has put something there.
 */
export type Claimed = { found: string | null | undefined; isMoved: boolean; isThere?: boolean }
type Claim = Claimed & { at: number }

/** What the running calls have done at a path. `isTold`: the shell has announced it. `isUnsure`: it may be somebody else's doing. */
type ByCalls = { isTold?: boolean; isUnsure?: boolean; isWritten?: boolean }

/** What happened at a path, whatever is there now. */
type AtPath = {
  calls?: ByCalls | undefined
  claims: Claim[]
  /** What the turn found there, the earliest first. Somebody else may have written between two of its steps. */
  files: FoundFile[]
  /** The turn surely wrote there. */
  isWritten?: boolean
  /** Where in the trash the turn has put what was there, and when. */
  trashed?: Move & { at: number }
}

/** What is known of a thing by its place. It goes along when the turn moves the thing. */
type ThingNow = {
  /** Where the turn found it, if it has moved it. */
  found?: string | undefined
  /** The turn created it, and left it like this. */
  made?: Omit<Made, 'real'> | undefined
  /** Created since the calls last ended, with all that is in it. */
  fresh?: { isUnsure: boolean } | undefined
  /** Created earlier, and written or removed since the calls last ended. */
  isAgain?: boolean
  /** The steps in which somebody else last put something there, and in which the turn last noted what was there. */
  others?: number
  noted?: number
  /** A folder in which programs worked, and which couldn't be checked completely. */
  isUnseen?: boolean
}

type Move = { from: string; to: string }

/** What a running turn has found, written, moved, created and removed, and what others did there meanwhile. All places are real paths. */
export class TurnJournal {
  /** Tells what only the chat has. Whatever it makes there is nobody's concern. */
  readonly isOwn: (place: string) => boolean
  readonly #beganAt = Date.now()
  readonly #began = performance.now()
  readonly #paths = new Map<string, AtPath>()
  #things = new Map<string, ThingNow>()
  /** By id (`idOf`). An announced move may have failed. */
  readonly #moved = new Map<string, Omit<Moved, 'id'> & { isAnnounced: boolean }>()
  #steps = 0
  #read = 0
  #readBytes = 0
  #isNews = false

  constructor(isOwn: (place: string) => boolean) {
    this.isOwn = isOwn
  }

  at = (place: string): AtPath => this.#paths.getOrInsertComputed(place, () => ({ claims: [], files: [] }))
  thing = (place: string): ThingNow => this.#things.getOrInsertComputed(place, () => ({}))

  /** All files that the turn found where it wrote. */
  get files(): FoundFile[] {
    return Array.from(this.#paths.values()).flatMap(({ files }) => files)
  }

  #call = (place: string): ByCalls => (this.at(place).calls ??= {})
  isTold = (place: string): boolean => foldersAround(place).some((each) => this.#paths.get(each)?.calls?.isTold)

  /** Notes that a call writes somewhere. Returns whether the running calls have done so before. */
  write(place: string, { isOver, isTold, isUnsure }: { isOver: boolean; isTold: boolean; isUnsure: boolean }): boolean {
    const call = this.#call(place)
    const { isWritten = false } = call
    Object.assign(call, { isTold: isTold || call.isTold, isUnsure, isWritten: isWritten || !isOver })
    if (!isUnsure) this.at(place).isWritten = true
    for (const file of this.at(this.asFound(place)).files) if (file.place === place) file.isOnlyMoved = false
    return isWritten
  }

  claim(place: string, claimed: Claimed): void {
    const { claims } = this.at(place)
    const last = claims.at(-1)
    // A program can write thousands of times.
    if (last?.isMoved === claimed.isMoved && last.found === undefined && claimed.found === undefined) claims.pop()
    claims.push({ ...claimed, at: Date.now() })
    if (claimed.isThere) this.putByOthers(place)
  }
  /** What other chats have done at a path since a moment, the earliest first. */
  claims = (place: string, since = Infinity): Claim[] => this.#paths.get(place)?.claims.filter(({ at }) => at >= since) ?? []

  /** Somebody else has put something there, also into a folder that the turn created. */
  putByOthers = (place: string): void => void (this.thing(place).others = ++this.#steps)

  /** The turn has noted how it found a place. With `isReplaced`, somebody else has put something there again before that. */
  note(place: string, isReplaced = false): void {
    const thing = this.thing(place)
    thing.noted = isReplaced ? (thing.noted ?? 0) : ++this.#steps
  }

  /** Whether what is at a place is somebody else's, and the turn hasn't noted it yet. */
  isOthers(place: string): boolean {
    const noted = this.#things.get(place)?.noted ?? 0
    return this.#around(place, ({ others = 0 }) => others > noted) !== undefined
  }

  /** The innermost thing at or around a place for which something holds. */
  #around(place: string, holds: (thing: ThingNow) => boolean): (ThingNow & { at: string }) | undefined {
    for (const at of foldersAround(place)) {
      const thing = this.#things.get(at)
      if (thing && holds(thing)) return { at, ...thing }
    }
    return undefined
  }

  /** Where the turn found the thing that is now at `place`. */
  asFound(place: string): string {
    const moved = this.#around(place, ({ found }) => found !== undefined)
    return moved ? moved.found + place.slice(moved.at.length) : place
  }

  /** Set if the turn created what is at a place. */
  made(place: string): { isUnsure?: boolean | undefined } | undefined {
    if (this.isOthers(place)) return undefined
    // What was moved into a new folder is not new.
    const around = this.#around(place, ({ found, fresh }) => found !== undefined || fresh !== undefined)
    return this.#things.get(place)?.made ?? (around?.found === undefined ? around?.fresh : undefined)
  }

  /**
   * Notes that the turn created a place. What programs create is only known afterwards (`isDone`). Anything older than the turn came from
   * elsewhere, and doesn't count.
   */
  make(place: string, { isDone, isUnsure }: { isDone: boolean; isUnsure: boolean }): void {
    if (this.isOwn(place) || (isDone && !this.#isNew(place))) return
    const made = isDone ? place : foldersAround(place).findLast((each) => !lstatSync(each, { throwIfNoEntry: false }))
    if (made !== undefined) this.thing(made).fresh = { isUnsure }
  }

  /** Whether what is at a place didn't exist before the turn. */
  #isNew = (place: string): boolean => (lstatSync(place, { throwIfNoEntry: false })?.birthtimeMs ?? 0) >= this.#beganAt - TICK_MS

  /**
   * Whether something that was just moved is older than the turn, by the time that its disk gave it with the move. What was written while the
   * clock was ahead, or on a disk with a clock of its own, can otherwise seem new.
   */
  #isOlder(place: string): boolean {
    const { birthtimeMs = 0, ctimeMs = 0 } = lstatSync(place, { throwIfNoEntry: false }) ?? {}
    const age = ctimeMs - birthtimeMs
    return age < -COARSE_DISK_MS || age > performance.now() - this.#began + TICK_MS
  }

  unseen(folder: string): void {
    this.thing(folder).isUnseen = true
    this.#isNews = true
  }

  /** Notes that the turn has put things into the trash. For Undo, these are moves, except of what the turn had created. */
  async trash(trashed: readonly Move[]): Promise<void> {
    const moves = trashed.filter(({ from, to }) => {
      const isMade = this.made(from) !== undefined
      if (isMade) this.thing(from).isAgain = true
      return !isMade && (!this.#isNew(to) || this.#isOlder(to) || this.isOthers(from))
    })
    for (const move of moves) this.at(move.from).trashed = { ...move, at: Date.now() }
    await this.move(moves, { isDone: true })
  }

  /** Follows things that are moved together, with everything in them. What programs move is only known afterwards (`isDone`). */
  async move(moves: readonly Move[], { isDone, isUnsure = false }: { isDone: boolean; isUnsure?: boolean }): Promise<void> {
    const things = await fewAtOnce(moves, AT_ONCE, async ({ from, to }) => {
      if (isDone && this.isTold(to)) return []
      if (!isDone) this.#call(from).isTold = true
      const id = await idOf(isDone ? to : from)
      const known = id === undefined ? undefined : this.#moved.get(id)
      const before = known?.to ?? from
      if (id === undefined || before === to) return []
      const isScratch = this.isOwn(before) && !this.files.some(({ place }) => isAtOrIn(before, place))
      const made = isScratch ? {} : this.made(before)
      return [{ before, found: known?.from ?? this.asFound(before), id, isAnnounced: !isDone || known?.isAnnounced === true, made, to }]
    })
    const all = things.flat()
    if (!all.length) return
    const goes = movesFrom(all.map(({ before, to }) => ({ from: before, to })))
    const arrived = new Set(all.map(({ to }) => to))
    /** Undefined for what another thing has replaced. */
    const carry = (place: string): string | undefined => {
      const now = carried(place, goes)
      return now === place && foldersAround(place).some((each) => arrived.has(each)) ? undefined : now
    }
    // A program's moves are only told afterwards. Somebody else may have written there since.
    const theirs = new Set(isDone ? all.flatMap(({ to }) => (this.isOthers(to) ? [to] : [])) : [])
    for (const each of this.#moved.values()) each.to = carried(each.to, goes)
    this.#things = new Map(Array.from(this.#things, ([place, thing]) => [carry(place), thing] as const).filter(isThere))
    const written = this.files.flatMap((file) => {
      const { place, version } = file
      const now = carry(place) ?? place
      if (now === place) return carry(place) === undefined ? [place] : []
      // Moving a file doesn't make what others have written there the turn's own.
      if (theirs.has(now)) version.left = ''
      if (theirs.has(now) || (version.left !== undefined && !this.#paths.get(place)?.calls?.isWritten)) file.isOnlyMoved = true
      version.found ??= place
      version.hostPath = file.place = now
      if (version.real !== undefined) version.real = now
      return [now]
    })
    for (const place of written) this.#call(place).isWritten = true
    for (const { found, id, isAnnounced, made, to } of all) {
      const thing = this.thing(to)
      if (made) {
        if (!thing.made) thing.fresh = { isUnsure: made.isUnsure ?? false }
        continue
      }
      thing.found = found === to ? undefined : found
      if (found === to) this.#moved.delete(id)
      else this.#moved.set(id, { from: found, to, isAnnounced, ...(isUnsure && { isUnsure }) })
    }
    this.#isNews = true
  }

  /** Looks at what the turn's calls created and moved. Returns what they did at each path, and whether there is news about places. */
  async endCalls(): Promise<{ calls: ReadonlyMap<string, ByCalls>; isNews: boolean }> {
    const calls = new Map(Array.from(this.#paths).flatMap(([place, { calls: each }]) => (each ? [[place, each]] : [])))
    for (const place of calls.keys()) this.at(place).calls = undefined
    const things = Array.from(this.#things)
    const made = things.flatMap(([place, { fresh }]) => (fresh ? [{ place, ...fresh }] : []))
    const again = things.flatMap(([place, { isAgain }]) => (isAgain ? [place] : []))
    for (const [, thing] of things) Object.assign(thing, { fresh: undefined, isAgain: false })
    const announced = Array.from(this.#moved).filter(([, { isAnnounced }]) => isAnnounced)
    for (const [, move] of announced) move.isAnnounced = false
    for (const [id] of announced) await this.#confirmMove(id)
    // What a folder holds can be surer than the folder.
    for (const { isUnsure, place } of made.toSorted((one, other) => (one.place < other.place ? -1 : 1))) await this.#look(place, isUnsure)
    for (const place of again) await this.#lookAgain(place)
    const isNews = this.#isNews || made.length + again.length > 0
    this.#isNews = false
    return { calls, isNews }
  }

  /** Doesn't look into folders again: others may have added files since. */
  async #lookAgain(place: string): Promise<void> {
    const unit = foldersAround(place).findLast((each) => isUnit(each) && this.#things.get(each)?.made)
    if (unit !== undefined) return this.#look(unit)
    const stats = await lstat(place).catch(() => undefined)
    if (stats) return stats.isDirectory() ? undefined : this.#look(place)
    for (const [each, thing] of this.#things) if (isAtOrIn(place, each)) thing.made = undefined
  }

  async #look(place: string, isUnsure = this.#things.get(place)?.made?.isUnsure ?? false): Promise<void> {
    const [stats, id] = await Promise.all([lstat(place).catch(() => undefined), idOf(place)])
    if (!stats || id === undefined || this.#moved.has(id) || this.isOthers(place)) return
    const make = (left: string | null) => void (this.thing(place).made = { id, left, ...(isUnsure && { isUnsure }) })
    if (!stats.isDirectory()) {
      this.#readBytes += stats.size
      const isRead = stats.isFile() && ++this.#read <= MOST_READ && this.#readBytes <= MOST_READ_BYTES
      return make((isRead ? await rememberedHash(place) : statHash(stats)) ?? '')
    }
    if (isUnit(place)) return make(await unitHash(place))
    // The app makes its own folder when a chat first needs it.
    if (place !== realPathOfEntry(filesFolderPath())) make(null)
    if (FILLED_BY_PROGRAMS.has(path.basename(place))) return
    await fewAtOnce(await namesIn(place), AT_ONCE, (name) => this.#look(path.join(place, name), isUnsure))
  }

  /** Checks an announced move. It may have failed, and a move to another disk gives the thing a new id. */
  async #confirmMove(id: string): Promise<void> {
    const move = this.#moved.get(id)
    if (!move) return
    const [here, there] = await Promise.all([idOf(move.from), idOf(move.to)])
    // The next call may already be moving it on.
    if (there === id || this.#moved.get(id)?.isAnnounced) return
    this.#moved.delete(id)
    if (there !== undefined && here !== id) this.#moved.set(there, move)
    else this.thing(move.to).found = Array.from(this.#moved.values()).find(({ to }) => to === move.to)?.from
  }

  /**
   * What to note of places. Where something stood before, the turn changed it and didn't create it. What it moved and then removed counts as
   * removed from where it was found.
   */
  places(): TurnPlaces {
    const keyOf = (place: string, isUnsure = false) => `${place}\0${isUnsure}`
    const stood = new Set(this.files.flatMap(({ place, version }) => (version.found === undefined ? keyOf(place, version.isUnsure) : [])))
    const moved = Array.from(this.#moved).flatMap(([id, { from, isUnsure, to }]) =>
      lstatSync(to, { throwIfNoEntry: false }) ? [{ from, to, id, ...(isUnsure && { isUnsure }) }] : [],
    )
    const things = Array.from(this.#things)
    const made = things.flatMap(([real, { made: each }]) =>
      each && !stood.has(keyOf(real, each.isUnsure)) && !this.#moved.has(each.id) ? [{ real, ...each }] : [],
    )
    const unseen = things.flatMap(([folder, { isUnseen }]) => (isUnseen ? [folder] : []))
    return { ...(moved.length > 0 && { moved }), ...(made.length > 0 && { made }), ...(unseen.length > 0 && { unseen }) }
  }
}

const AT_ONCE = 50
/** Files get the time of the system's last tick, which is slightly in the past. */
const TICK_MS = 20
/** Some disks store times only to two seconds. */
const COARSE_DISK_MS = 2000

const isThere = <Value>(each: readonly [string | undefined, Value]): each is readonly [string, Value] => each[0] !== undefined
