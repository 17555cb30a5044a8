import path from 'node:path'
import type { Noted, OwnVersion, Unit } from '../noted-versions.ts'
import { foldersAround } from '../places/on-disk.ts'

/** A place is a name in a folder, whichever path that folder has by now. */
export type Place = { in: Thing; name: string }
/** `note` is the number of the note that tells of it. `isUndone`: Undo has taken it back, even if the thing is like that again. */
export type Change<Value> = { note: number; reply: string; found: Value; left: Value; isUndone?: boolean }
/**
 * Null means that the thing wasn't there. `version` has what the turn found, `unit` what it takes to undo all changes in a folder, `made` the id
 * of something that the turn created.
 */
export type ContentChange = Change<string | null> & { version?: OwnVersion; unit?: Unit; made?: string }

/** The content of every folder. Only whether it exists counts. */
export const FOLDER = 'folder'

/** How a thing is now. */
export type Now = {
  /** Where it is. If it is gone, where it would come back. */
  place: Place
  path: string
  /** What identifies it on disk. Undefined if it is gone. */
  id?: string
  isFolder: boolean
  /** Its permissions. */
  mode?: number
  /** The hashes by which its content may be known; null if nothing is there. If something else has taken its place, that one's. */
  contents: readonly (string | null)[]
}

let count = 0
/** A file or folder that turns have touched, or that is around one. It stays the same thing when it is moved, rewritten or brought back. */
export class Thing {
  /** Tells it from all others. */
  readonly number: number = ++count
  /** By their names: what has been in it and nowhere else since, the latest last. */
  readonly inside = new Map<string, readonly Thing[]>()
  /** How the disk has identified it (`idOf`). Each restore and many editors give it a new one. */
  readonly ids = new Set<string>()
  /** What turns did to it, the earliest first. */
  readonly contents: ContentChange[] = []
  readonly places: Change<Place>[] = []
  /** The paths at which turns have had it, whatever has become of the folders around it. */
  readonly paths = new Set<string>()
  /** Its permissions, where nothing else changed. */
  readonly modes: Change<number>[] = []
  /** Where the notes say that it is, or was last. Undefined for the root of a disk. */
  place: Place | undefined
  /** Whether it is there, as far as the notes tell. They don't tell of folders that a turn removed. */
  isThere = true
  /** It got back an earlier content. */
  isRestored = false
  /** A turn removed it, and nothing has brought it back. */
  isRemoved = false
  /** Undo put it into the trash, with all that turns had done to it. */
  isTrashed = false
  /** When a note last told of it, in milliseconds. */
  at: number | undefined
  /** Set once somebody has looked (`findThings`). */
  now: Now | undefined

  readonly #root: string

  /** `root` is the path of the root of a disk. */
  constructor(place?: Place, root = '') {
    this.place = place
    this.#root = root
  }

  get path(): string {
    return this.place ? path.join(this.place.in.path, this.place.name) : this.#root
  }

  /** The thing itself, or the one as which it has turned out. */
  get self(): Thing {
    return this.#other?.self ?? this
  }
  #other: Thing | undefined

  /** The person had moved it, so that later notes seemed to tell of another thing. */
  turnsOutAs(other: Thing): void {
    this.#other = other
    for (const id of this.ids) other.ids.add(id)
    const inOrder = (one: { note: number }, next: { note: number }) => one.note - next.note
    other.contents.splice(0, Infinity, ...[...other.contents, ...this.contents].toSorted(inOrder))
    other.places.splice(0, Infinity, ...[...other.places, ...this.places].toSorted(inOrder))
    other.modes.splice(0, Infinity, ...[...other.modes, ...this.modes].toSorted(inOrder))
  }
}

/** Follows all things through what turns and undos have noted. */
export class Things {
  readonly #roots = new Map<string, Thing>()
  readonly #byId = new Map<string, Thing>()
  readonly all = new Set<Thing>()

  constructor(notes: readonly Noted[]) {
    for (const [number, note] of notes.entries()) {
      if (note.kind === 'original') this.#turn(number, note)
      else if (note.kind === 'undone') this.#undone(note)
      else if (note.kind === 'restored') for (const file of note.files) this.#restored(file, note)
    }
  }

  withId = (id: string): Thing | undefined => this.#byId.get(id)

  /** The thing that the notes know at a path, or a new one. */
  readonly at = (hostPath: string): Thing => {
    if (path.dirname(hostPath) === hostPath) return this.#roots.getOrInsertComputed(hostPath, () => new Thing(undefined, hostPath))
    const place = this.#placeOf(hostPath)
    return this.#lastAt(place) ?? this.#put(new Thing(), place)
  }

  #placeOf = (hostPath: string): Place => ({ in: this.at(path.dirname(hostPath)), name: path.basename(hostPath) })

  /** What was last at a place, even if it is gone. */
  #lastAt = ({ in: around, name }: Place): Thing | undefined => around.inside.get(name)?.at(-1)

  #put(thing: Thing, place: Place): Thing {
    this.#leave(thing)
    const before = place.in.inside.get(place.name) ?? []
    for (const each of before) each.isThere = false
    place.in.inside.set(place.name, [...before, thing])
    thing.place = place
    this.all.add(thing)
    return thing
  }

  #leave(thing: Thing): void {
    if (!thing.place) return
    const { in: around, name } = thing.place
    const others = around.inside.get(name)?.filter((each) => each !== thing)
    around.inside.set(name, others ?? [])
  }

  /** The thing that was at a path and had an id. Saving a file may have given it a new one. */
  #found(hostPath: string, id: string): Thing {
    const known = this.#byId.get(id)
    const thing = known ?? this.at(hostPath)
    if (known && known.path !== hostPath) {
      // Somebody else has moved it in the meantime, perhaps into a new folder of the same name.
      this.#leave(known)
      this.#put(known, this.#placeOf(hostPath))
    }
    thing.isThere = true
    this.#identify(thing, id)
    return thing
  }

  #identify(thing: Thing, id: string): void {
    thing.ids.add(id)
    this.#byId.set(id, thing)
  }

  #turn(note: number, { at, files, made = [], moved = [], permitted = [], reply, units = [] }: Noted): void {
    // First everything as the turn found it, then as it left it.
    const movers = inward(moved, ({ from }) => from).map((move) => ({ ...move, thing: this.#found(move.from, move.id) }))
    const changed = files.map((version) => ({ version, thing: this.at(version.found ?? version.real ?? version.hostPath) }))
    for (const { thing } of movers) this.#leave(thing)
    const arrivals = [...movers, ...made.map((each) => ({ ...each, to: each.real }))]
    for (const arrival of inward(arrivals, ({ to }) => to)) {
      const place = this.#placeOf(arrival.to)
      if ('thing' in arrival) {
        const { isRemoved = false, thing } = arrival
        if (thing.place) thing.places.push({ note, reply, found: thing.place, left: place })
        Object.assign(this.#put(thing, place), { at, isRemoved })
        thing.paths.add(arrival.from).add(arrival.to)
      } else {
        const { id, left } = arrival
        const before = this.#lastAt(place)
        // What was in a removed folder comes back into its successor.
        const isSuccessor = left === null && before?.contents.every((each) => each.left === FOLDER)
        const thing = (isSuccessor && before) || this.#put(new Thing(), place)
        thing.contents.push({ note, reply, found: null, left: left ?? FOLDER, made: id })
        Object.assign(thing, { at, isThere: true })
        this.#identify(thing, id)
      }
    }
    for (const { thing, version } of changed) {
      const { hash: found, left = '' } = version
      thing.contents.push({ note, reply, found, left, version })
      Object.assign(thing, { at, isThere: left !== null })
    }
    for (const { found: before, left, real } of permitted) this.at(real).modes.push({ note, reply, found: before, left })
    for (const unit of units) this.at(unit.real).contents.push({ note, reply, found: unit.found, left: unit.left, unit })
  }

  #undone({ at, back = [], gone = [], moved = [], reply }: Noted): void {
    const movers = moved.map(({ from, id, to }) => ({ thing: this.#byId.get(id) ?? this.at(from), to }))
    for (const { thing } of movers) this.#leave(thing)
    for (const { thing, to } of inward(movers, (each) => each.to)) {
      Object.assign(this.#put(thing, this.#placeOf(to)), { at, isRemoved: false })
      this.#markUndone(thing.places, reply)
    }
    for (const thing of back.map(this.at)) for (const changes of [thing.contents, thing.modes]) this.#markUndone(changes, reply)
    for (const id of gone) {
      const thing = this.#byId.get(id)
      if (thing) Object.assign(thing, { isThere: false, isTrashed: true })
    }
  }

  #markUndone(changes: readonly Change<unknown>[], by: string): void {
    for (const change of changes) if (change.reply === by) change.isUndone = true
  }

  #restored({ hash, hostPath: shown, isPartly, real: hostPath = shown }: OwnVersion, { at, undoes }: Noted): void {
    const thing = this.at(hostPath)
    Object.assign(thing, { at, isRestored: true, isTrashed: false })
    if (undoes !== undefined) {
      const first = isPartly ? thing.contents.findIndex(({ found, reply }) => found === hash && reply === undoes) : 0
      this.#markUndone(thing.contents.slice(Math.max(0, first)), undoes)
    } else {
      const again = new Set(thing.contents.flatMap(({ left, note }) => (left === hash ? [note] : [])))
      for (const change of thing.contents) if (again.has(change.note)) change.isUndone = false
    }
    // The folders around it are back too.
    for (let each = thing; each.place; each = each.place.in) each.isThere = true
  }
}

/** Outer folders come first, since the places in them depend on theirs. */
const inward = <Value>(all: readonly Value[], placeOf: (each: Value) => string): Value[] =>
  all.toSorted((one, other) => foldersAround(placeOf(one)).length - foldersAround(placeOf(other)).length)
