import path from 'node:path'
import type { Moved, Noted, OwnVersion, Unit } from '../noted-versions.ts'
import { type Change, type ContentChange, FOLDER, type Now, type Place, type Thing, type Things } from './things.ts'
import type { Stays } from './stays-words.ts'

// Each turn noted how it found things and how it left them. How a thing is now therefore tells which turns' changes are still in it, and so
// which can be undone. Undoing a reply gives each of its things the place and the content that it had before.

/** Something that goes back with a reply's changes. */
export type Back = {
  /** Where it is now. */
  file: string
  /** Where it goes; null for the trash, since nothing was there before. */
  to: string | null
  /** The content that it gets, if that changes. */
  version?: OwnVersion
  /** What it takes to undo all changes in a repository. */
  unit?: Unit
  /** The permissions that it gets, if nothing else changes. */
  mode?: number
  /** Only what the turn changed goes back to that version, and what the person has written since stays. */
  isMixed?: boolean
  /** Only the turn's last changes go back, and those before the person wrote there stay. */
  isPartly?: boolean
  /** What the turn found each time before the person wrote there, the latest first. These parts of the turn may still be taken out. */
  parts?: readonly OwnVersion[]
  /** Set if the thing moves or goes to the trash. Otherwise only its content changes, wherever it is by then. */
  id?: string
  /** The id that the turns noted for the thing. Removing and restoring it gave it another one. */
  notedId?: string
  isFolder?: boolean
  /** Where it was, if it is gone. */
  was?: string
}
export type UndoOfReply = {
  reply: string
  back: Back[]
  /** `version`: what the turn found. `parts`: as above. `isThere`: something is at that place. */
  stay: { file: string; why: Stays; version?: OwnVersion; parts?: readonly OwnVersion[]; isThere?: boolean }[]
  /** Moves of things that are gone. What comes back of them is where they were. */
  vanished: Moved[]
  /** The person undid all of it. */
  isUndone: boolean
}

/** What of a thing goes back with a reply. Only what is there can go to the trash. */
type Wanted = {
  place?: Place
  version?: OwnVersion
  unit?: Unit
  mode?: number
  parts?: readonly OwnVersion[]
  isTrashed?: boolean
}

/** What of each reply can be undone and what stays, oldest reply first. */
export function whatGoesBack(notes: readonly Noted[], things: Things): UndoOfReply[] {
  const undos = new Map<string, { wanted: Map<Thing, Wanted>; stays: Map<Thing, Stays>; last: number }>()
  for (const [note, { kind, reply }] of notes.entries())
    if (kind === 'original') {
      const { stays = new Map(), wanted = new Map() } = undos.get(reply) ?? {}
      undos.set(reply, { last: note, stays, wanted })
    }
  for (const thing of things.all) {
    const { contents, modes, now, places } = thing
    if (!now || thing.self !== thing) continue
    const placeOf = standingIn(places, [keyOf(now.place)], keyOf)
    const contentOf = standingIn(contents, now.contents, (content) => content)
    const modeOf = standingIn(modes, [String(now.mode)], String)
    for (const reply of new Set([...places, ...contents, ...modes].map((change) => change.reply))) {
      const isOwn = (change: Change<unknown>) => change.reply === reply
      const judged = judge(thing, now, {
        contents: contents.filter(isOwn).map((change) => ({ change, state: contentOf(change) })),
        modes: modes.filter(isOwn).map((change) => ({ change, state: modeOf(change) })),
        places: places.filter(isOwn).map((change) => ({ change, state: placeOf(change) })),
      })
      const undo = undos.get(reply)
      if (typeof judged === 'string') undo?.stays.set(thing, judged)
      else undo?.wanted.set(thing, judged)
    }
  }
  const there = Array.from(things.all).filter((thing) => !isGone(thing))
  const holders = new Map(there.map((thing) => [keyOf(thing.now?.place), thing.self]))
  const all = Array.from(undos, ([reply, { last, stays, wanted }]): UndoOfReply => {
    // A new folder that has to stay is in the way of what was there before it.
    for (let size = -1; size !== wanted.size;) {
      size = wanted.size
      for (const [thing, why] of blocked(wanted, holders)) stays.set(thing, why)
      for (const [thing, { isTrashed }] of wanted) if (!isTrashed) keepAround(thing, wanted)
      for (const thing of holders.values()) if (!wanted.has(thing)) keepAround(thing, wanted)
    }
    const told = toldOf(wanted, holders)
    const stay = Array.from(stays, ([thing, why]) => {
      const own = thing.contents.filter((change) => change.reply === reply)
      const version = own.find((change) => change.version)?.version
      const parts = partsOf(own.filter(({ isUndone }) => !isUndone))
      return { thing, file: thing.now?.path ?? thing.path, why, isThere: !isGone(thing), ...(version && { version }), parts }
    })
    return { reply, ...told, ...markUndone({ back: told.back, last, notes, reply, stay }) }
  })
  const hasLost = (reply: string) => notes.some((note) => note.reply === reply && note.lost)
  return all.filter(({ back, isUndone, reply, stay }) => isUndone || back.length + stay.length > 0 || hasLost(reply))
}

const isGone = ({ now }: Thing) => now?.id === undefined

const partsOf = (contents: readonly ContentChange[]): OwnVersion[] => contents.flatMap(({ version }) => version ?? []).toReversed()

type State = 'stands' | 'already' | 'changed'
type Stated<Each> = readonly { change: Each; state: State }[]
type Judged = { contents: Stated<ContentChange>; modes: Stated<Change<number>>; places: Stated<Change<Place>> }

/** What of a thing goes back with a reply that did all this to it, or why nothing does. */
function judge(thing: Thing, now: Now, { contents, modes, places }: Judged): Wanted | Stays {
  if (isGone(thing) && thing.isTrashed) return 'already'
  const move = places.find(({ state }) => state === 'stands')?.change
  const mode = isGone(thing) ? undefined : modes.find(({ state }) => state === 'stands')?.change.found
  const back = (move || mode !== undefined) && {
    ...(move && { place: move.found }),
    ...(mode !== undefined && { mode }),
  }
  const content = contents.find(({ state }) => state === 'stands')?.change
  const version = content?.version
  if (content?.unit) return { unit: content.unit, ...back }
  if (content && !version) {
    // It goes to the trash only as the turns left it, where they left it.
    if (isGone(thing) || !thing.isThere) return thing.isThere ? 'moved' : 'already'
    if (thing.isRemoved) return 'already'
    return keyOf(now.place) === keyOf(thing.place) ? { isTrashed: true } : 'moved'
  }
  const first = contents.findIndex(({ state }) => state === 'stands')
  const isBefore = (index: number) => first < 0 || index < first
  const apart = contents.filter(({ state }, index) => state === 'stands' || (state === 'changed' && isBefore(index)))
  const written = apart.some(({ state }) => state === 'changed') && { parts: partsOf(apart.map(({ change }) => change)) }
  if (version?.copy !== undefined) return { version, ...back, ...written }
  if (back) return { ...back, ...written }
  if (version) return 'no copy'
  const states = [...contents, ...modes, ...places].map(({ state }) => state)
  if (isGone(thing) && now.contents.includes(null)) return thing.isThere || states.includes('changed') ? 'moved' : 'already'
  if ([...contents, ...modes].some(({ state }) => state === 'changed')) return 'changed'
  return states.includes('changed') ? 'moved' : 'already'
}

/** What is at each place now. */
type Holders = ReadonlyMap<string, Thing>

/** Takes out of `wanted` what can't go back yet, and returns why. */
function blocked(wanted: Map<Thing, Wanted>, holders: Holders): Map<Thing, Stays> {
  const all = new Map<Thing, Stays>()
  const goesTo = (thing: Thing) => wanted.get(thing)?.place ?? thing.now?.place ?? thing.place
  const staysRemoved = (folder: Thing) => folder.isRemoved && !wanted.get(folder)?.place && keyOf(folder.now?.place) === keyOf(folder.place)
  /** Why a thing can't come to its place. A folder that is gone has to come back there too. */
  const whyNot = (thing: Thing): Stays | undefined => {
    const seen = new Set([thing])
    for (let each = thing, place = goesTo(each); place; each = place.in.self, place = goesTo(each)) {
      const holder = holders.get(keyOf(place))
      const { isTrashed, place: leaves } = (holder && wanted.get(holder)) ?? {}
      if (holder && holder !== each && !isTrashed && !leaves) return 'taken'
      const around = place.in.self
      if (staysRemoved(around)) return all.get(around) ?? 'later'
      if (seen.has(around)) return 'later'
      seen.add(around)
    }
    return undefined
  }
  for (let isSettled = false; !isSettled;) {
    isSettled = true
    for (const [thing, { isTrashed, place, version }] of wanted) {
      const why = isTrashed || !(place || isGone(thing)) ? undefined : whyNot(thing)
      if (!why) continue
      isSettled = false
      if (place && version && !isGone(thing)) wanted.set(thing, { version })
      else wanted.delete(thing)
      all.set(thing, why)
    }
  }
  return all
}

/** Takes new folders out of `wanted` in which something stays, or comes back. */
function keepAround(thing: Thing, wanted: Map<Thing, Wanted>): void {
  const placeOf = (each: Thing) => wanted.get(each)?.place ?? each.now?.place
  const seen = new Set<Thing>()
  for (let place = placeOf(thing); place && !seen.has(place.in.self); place = placeOf(place.in.self)) {
    seen.add(place.in.self)
    if (wanted.get(place.in.self)?.isTrashed) wanted.delete(place.in.self)
  }
}

function toldOf(wanted: ReadonlyMap<Thing, Wanted>, holders: Holders): Pick<UndoOfReply, 'back' | 'vanished'> {
  const paths = new Map<Thing, string>()
  const pathAfter = (thing: Thing): string => {
    const place = wanted.get(thing)?.place ?? thing.now?.place
    const known = paths.get(thing) ?? (place ? path.join(pathAfter(place.in.self), place.name) : thing.path)
    paths.set(thing, known)
    return known
  }
  /** A new folder stays there, because something else is in it. */
  const isTaken = (place: Place) => {
    const holder = holders.get(keyOf(place))
    return holder !== undefined && !wanted.has(holder)
  }
  const back: Back[] = []
  const vanished: Moved[] = []
  for (const [thing, { isTrashed, mode, parts, place, unit, version }] of wanted) {
    const { id, isFolder, path: file } = thing.now!
    const [notedId = id] = thing.ids
    const to = pathAfter(thing)
    if (id === undefined) {
      if (place && notedId !== undefined && !isTaken(place)) vanished.push({ from: file, id: notedId, to })
      if (version) back.push({ file: to, to, version, was: file })
    } else if (isTrashed) back.push({ file, to: null, id, notedId, isFolder: thing.contents.some(({ left }) => left === FOLDER) })
    else
      back.push({
        file,
        to,
        ...(version && { version }),
        ...(parts && { parts }),
        ...(unit && { unit }),
        ...(mode !== undefined && { mode }),
        ...(place && { id, notedId }),
        ...(isFolder && { isFolder }),
      })
  }
  return { back, vanished }
}

type Undoing = {
  back: readonly Back[]
  /** The last note of what the reply's turn did. */
  last: number
  notes: readonly Noted[]
  reply: string
  stay: readonly (UndoOfReply['stay'][number] & { thing: Thing })[]
}

/** Says whether the person has undone a reply, and leaves out of its list what then needs no telling any more. */
function markUndone({ back, last, notes, reply, stay }: Undoing): Pick<UndoOfReply, 'isUndone' | 'stay'> {
  const undone = notes.slice(last + 1).filter(({ kind }) => kind === 'undone')
  // More may have been noted of the reply since it was undone.
  const isOwn = notes.some((note) => note.kind === 'undone' && note.reply === reply)
  if (!isOwn && (back.length > 0 || !undone.length)) return { isUndone: false, stay: Array.from(stay) }
  /** A changed file that never got back what it held. If it is gone, the reply has to say so even when the rest is undone. */
  const isLost = ({ contents, isRestored }: Thing) => !isRestored && contents.some(({ version }) => version)
  const told = stay.filter(({ thing, why }) => why !== 'already' && !(why === 'moved' && isGone(thing) && !isLost(thing)))
  return { isUndone: back.length + told.length === 0, stay: told }
}

/** Two places are the same if the folder is, whatever its path. */
const keyOf = (place: Place | undefined): string => (place ? `${place.in.self.number}/${place.name}` : '')

/**
 * Returns a check for whether a change is still in effect. `now` holds the marks by which the thing may be known, and `markOf` gives that of
 * a value.
 */
function standingIn<Value>(changes: readonly Change<Value>[], now: readonly (string | null)[], markOf: (value: Value) => string | null) {
  /** By each mark: the turns that led to it, and what was there before each of them. */
  const states = new Map<string | null, { by: readonly Change<Value>[]; past: readonly (string | null)[] }>()
  for (const change of changes) {
    const found = markOf(change.found)
    // What no turn left is the person's own. Undo never goes back past it.
    const before = states.get(found) ?? { by: [], past: [] }
    states.set(found, before)
    states.set(markOf(change.left), { by: [...before.by, change], past: [...before.past, found] })
  }
  const mark = now.find((each) => states.has(each))
  const state = mark === undefined ? undefined : states.get(mark)
  return (change: Change<Value>): State => {
    if (change.isUndone) return 'already'
    if (mark === undefined || !state) return 'changed'
    const found = markOf(change.found)
    if (mark === found) return 'already'
    if (state.by.includes(change)) return 'stands'
    return states.get(found)?.past.includes(mark) ? 'already' : 'changed'
  }
}
