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

/** A file or folder that turns have touched, or that is around one. It stays the same thing when it is moved, rewritten or brought back. */
export class Thing {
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
  /** The last note that says that it was removed, or something in it. */
  removedIn = -1
  /** When a note last told of it, in milliseconds. */
  at: number | undefined
  /** Set once somebody has looked (`findThings`). */
  now: Now | undefined

  constructor(place?: Place) {
    this.place = place
  }

  get path(): string {
    return this.place ? path.join(this.place.in.path, this.place.name) : this.#root
  }
  #root = ''
  static root(at: string): Thing {
    const thing = new Thing()
    thing.#root = at
    return thing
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
  /** What has been at each place and at no other since, the latest last. */
  readonly #names = new Map<Thing, Map<string, Thing[]>>()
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
    const around = path.dirname(hostPath)
    if (around === hostPath) {
      const root = this.#roots.get(hostPath) ?? Thing.root(hostPath)
      this.#roots.set(hostPath, root)
      return root
    }
    const place = { in: this.at(around), name: path.basename(hostPath) }
    return this.lastAt(place) ?? this.#put(new Thing(), place)
  }

  /** What was last at a place, even if it is gone. */
  lastAt = (place: Place): Thing | undefined => this.#names.get(place.in)?.get(place.name)?.at(-1)

  #put(thing: Thing, place: Place): Thing {
    this.#leave(thing)
    const names = this.#names.get(place.in) ?? new Map<string, Thing[]>()
    this.#names.set(place.in, names)
    const before = names.get(place.name) ?? []
    for (const each of before) each.isThere = false
    names.set(place.name, [...before, thing])
    thing.place = place
    this.all.add(thing)
    return thing
  }

  /** Whether neither the thing nor a folder around it was replaced. */
  #isReached(thing: Thing): boolean {
    return !thing.place || (this.lastAt(thing.place) === thing && this.#isReached(thing.place.in))
  }

  #leave(thing: Thing): void {
    const names = thing.place && this.#names.get(thing.place.in)
    const before = thing.place && names?.get(thing.place.name)
    if (thing.place && before)
      names?.set(
        thing.place.name,
        before.filter((each) => each !== thing),
      )
  }

  /** The thing that was at a path and had an id. Saving a file may have given it a new one. */
  #found(hostPath: string, id: string): Thing {
    const known = this.#byId.get(id)
    const thing = known ?? this.at(hostPath)
    if (known && known.path !== hostPath) {
      // Somebody else has moved it in the meantime, perhaps into a new folder of the same name.
      this.#leave(known)
      this.#put(known, { in: this.at(path.dirname(hostPath)), name: path.basename(hostPath) })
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
    const movers = inward(moved, ({ from }) => from).map(({ from, id, isRemoved, to }) => ({
      thing: this.#found(from, id),
      from,
      id,
      isRemoved,
      to,
    }))
    const changed = files.map((version) => ({ version, thing: this.at(version.found ?? version.real ?? version.hostPath) }))
    const found = new Map(movers.map(({ thing }) => [thing, thing.place]))
    for (const { thing } of movers) this.#leave(thing)
    const arrived = new Map<string, Thing>()
    const arrivals = [...movers, ...made.filter(({ id }) => !this.#byId.has(id)).map(({ real: to, ...each }) => ({ ...each, to }))]
    for (const arrival of inward(arrivals, ({ to }) => to)) {
      const { id, to } = arrival
      const place = { in: this.at(path.dirname(to)), name: path.basename(to) }
      let thing: Thing
      if ('thing' in arrival) {
        thing = this.#put(arrival.thing, place)
        const from = found.get(thing)
        if (from) thing.places.push({ note, reply, found: from, left: place })
        thing.isRemoved = arrival.isRemoved ?? false
        thing.paths.add(arrival.from).add(to)
      } else {
        const before = this.lastAt(place)
        // What was in a removed folder comes back into its successor.
        thing =
          before && arrival.left === null && !before.contents.some(({ left }) => left !== FOLDER) ? before : this.#put(new Thing(), place)
        thing.isThere = true
        thing.contents.push({ note, reply, found: null, left: arrival.left ?? FOLDER, made: id })
        this.#identify(thing, id)
      }
      thing.at = at
      arrived.set(to, thing)
    }
    const last = new Map(changed.map(({ thing, version }) => [thing, version]))
    for (const { thing, version } of changed) {
      const { hash, hostPath, left = '', real = hostPath } = version
      // Only what the turn did last to a thing can have been that.
      const isReplaced = last.get(thing) === version && ((arrived.get(real) ?? thing) !== thing || !this.#isReached(thing))
      thing.contents.push({ note, reply, found: hash, left: isReplaced ? null : left, version })
      thing.isThere = !isReplaced && left !== null
      if (!thing.isThere) for (let each = thing; each.place; each = each.place.in) each.removedIn = note
      thing.at = at
    }
    for (const { found: before, left, real } of permitted) this.at(real).modes.push({ note, reply, found: before, left })
    for (const unit of units) this.at(unit.real).contents.push({ note, reply, found: unit.found, left: unit.left, unit })
  }

  #undone({ at, back = [], gone = [], moved = [], reply }: Noted): void {
    const movers = moved.map(({ from, id, to }) => ({ thing: this.#byId.get(id) ?? this.at(from), to }))
    for (const { thing } of movers) this.#leave(thing)
    for (const { thing, to } of inward(movers, (each) => each.to)) {
      this.#put(thing, { in: this.at(path.dirname(to)), name: path.basename(to) })
      Object.assign(thing, { at, isRemoved: false })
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

  /** Several things may have been at the path. Its content tells which one is back. */
  #restored({ hash, hostPath: shown, isPartly, real: hostPath = shown }: OwnVersion, { at, undoes }: Noted): void {
    const name = path.basename(hostPath)
    const known = Array.from(this.all).filter((each) => each.place?.name === name && each.path === hostPath)
    const isKnown = ({ contents }: Thing) => contents.some(({ found, left }) => found === hash || left === hash)
    const thing = known.find((each) => each.isThere) ?? known.findLast(isKnown) ?? this.at(hostPath)
    Object.assign(thing, { at, isRestored: true, isTrashed: false })
    if (undoes !== undefined) {
      const first = isPartly ? thing.contents.findIndex(({ found, reply }) => found === hash && reply === undoes) : 0
      this.#markUndone(thing.contents.slice(Math.max(0, first)), undoes)
    } else {
      const again = new Set(thing.contents.flatMap(({ left, note }) => (left === hash ? [note] : [])))
      for (const change of thing.contents) if (again.has(change.note)) change.isUndone = false
    }
    // The folders around it are back too.
    for (let each = thing; each.place; each = each.place.in) {
      if (this.lastAt(each.place) !== each) this.#put(each, each.place)
      each.isThere = true
    }
  }
}

/** Outer folders come first, since the places in them depend on theirs. */
const inward = <Value>(all: readonly Value[], placeOf: (each: Value) => string): Value[] =>
  all.toSorted((one, other) => foldersAround(placeOf(one)).length - foldersAround(placeOf(other)).length)
