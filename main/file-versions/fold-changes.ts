import path from 'node:path'
import type { Change, Original } from '../shell/changes/journal.ts'
import type { StepBack, Was } from './noted-versions.ts'

/**
 * Folds the changes of a turn's journal into what they come to: where and how the turn found each thing, and where that is now. Looks at
 * nothing on the disk.
 */
export class FoldedChanges {
  /** Everything that the turn has changed, moved, made or removed, but for what it has made and removed again. */
  readonly touched = new Set<Entry>()
  readonly missed: Extract<Change, { missed: string }>[] = []
  readonly #roots = new Map<string, Entry>()
  /** What was removed and hasn't been put together again. */
  readonly #removed = new Set<Entry>()
  readonly #moved = new Set<Entry>()

  add(change: Change): void {
    if ('made' in change) this.#make(change)
    else if ('changed' in change) this.#change(change)
    else if ('removed' in change) this.#remove(change)
    else if ('moved' in change) this.#move(change)
    else if ('swapped' in change) this.#swap(this.#at(change.swapped), this.#at(change.with))
    else if ('permissions' in change) this.#permit(change)
    else if ('left' in change) this.#leaveAs(change)
    else if ('others' in change) this.#at(change.others).left = BY_OTHERS
    else if ('kept' in change) this.#keep(change)
    else if ('missed' in change) this.missed.push(change)
  }

  /** What the turn has moved since the calls last ended, by where it was then and is now. */
  settle(): { from: string; to: string }[] {
    const moved = Array.from(this.#moved).flatMap((entry) => {
      const [from, to] = [entry.before && pathOf(entry, 'before'), pathOf(entry)]
      return entry.isThere && from !== undefined && from !== to ? [{ from, to }] : []
    })
    for (const entry of this.#moved) entry.before = entry.at
    this.#moved.clear()
    return moved
  }

  /** What was removed and is to be put together again: each thing that lay in no other of them, and what lay in those. */
  removed(): Entry[] {
    return Array.from(this.#removed).filter(({ found }) => !found.in || !this.#removed.has(found.in))
  }
  /** Takes back that something was removed, because it is still there. */
  keepThere = (entry: Entry): unknown => entry.at.in && this.#hangBack(entry, { in: entry.at.in, name: entry.at.name })
  removedIn = (folder: Entry): Entry[] => folder.contents.filter((entry) => this.#removed.has(entry))

  #at(place: string, id?: string): Entry {
    const around = path.dirname(place)
    if (around !== place) return this.#in(this.#at(around), path.basename(place), id)
    const root = this.#roots.get(place) ?? new Entry({ in: undefined, name: place })
    this.#roots.set(place, root)
    return root
  }

  #in(folder: Entry, name: string, id?: string): Entry {
    const there = folder.inside.get(name)
    if (there) return there
    const place = { in: folder, name }
    const past = folder.past.get(name)
    // It couldn't be moved or removed, or somebody has put it back.
    if (past && (id === undefined ? past.isFolder && this.#removed.has(past) : past.id === id)) return this.#hangBack(past, place)
    const entry = new Entry(place)
    folder.inside.set(name, entry)
    return entry
  }

  #make({ isFile, made }: Extract<Change, { made: string }>) {
    const place = this.#placeOf(made)
    const there = place.in.inside.get(place.name)
    if (there) {
      // The place was free. What the turn seemed to move there has never come, or somebody has taken it away.
      this.#leave(there)
      const { from } = there
      if (from?.in && from.in.past.get(from.name) === there && !from.in.inside.has(from.name))
        this.#hangBack(there, { in: from.in, name: from.name })
      else if (there.isNew) this.touched.delete(there)
    }
    const entry = new Entry(place)
    Object.assign(entry, { before: undefined, isFile: isFile === true, isNew: true, isWritten: true })
    this.#put(entry, place)
  }

  #change({ changed, original }: Extract<Change, { changed: string }>) {
    const entry = this.#at(changed, original.id)
    this.#find(entry, original)
    Object.assign(entry, { id: original.id, isFile: true, isWritten: true, left: undefined })
  }

  /** Notes what the turn finds in a file, unless it is as the turn has left it. */
  #find(entry: Entry, original: Original) {
    this.touched.add(entry)
    const { isWritten, left, originals } = entry
    if (isWritten && (!left || isAsLeft(left, original))) return forgetText(entry)
    // The turn may have changed the permissions before.
    originals.push(entry.mode === undefined || originals.length ? original : { ...original, mode: entry.mode })
    entry.isNew = false
  }

  #remove({ call, isFolder, link, original, removed }: Extract<Change, { removed: string }>) {
    const entry = this.#at(removed, original.id)
    const isFile = !isFolder && link === undefined
    if (isFile) this.#find(entry, original)
    Object.assign(entry, { id: original.id, isFile, isFolder: isFolder === true, isThere: false, link, removed: { ...original, call } })
    this.#leave(entry)
    if (entry.isNew) return void this.touched.delete(entry)
    this.touched.add(entry)
    this.#removed.add(entry)
  }

  #move({ id, isFolder, moved, to }: Extract<Change, { moved: string }>) {
    const entry = this.#at(moved, id)
    const place = this.#placeOf(to)
    const there = place.in.inside.get(place.name)
    if (there === entry) return
    Object.assign(entry, { id, isFolder: isFolder === true })
    this.#leave(entry)
    if (there) this.#leave(there)
    this.#put(entry, place)
  }

  #swap(one: Entry, other: Entry) {
    const places = [one.at, other.at]
    for (const each of [one, other]) this.#leave(each)
    this.#put(one, places[1])
    this.#put(other, places[0])
  }

  #permit({ mode, permissions }: Extract<Change, { permissions: string }>) {
    const entry = this.#at(permissions)
    if (!entry.isNew && !entry.originals.length) entry.mode ??= mode
    this.touched.add(entry)
  }

  #leaveAs({ id, left, size, written }: Extract<Change, { left: string }>) {
    const entry = this.#at(left, id)
    // Otherwise the turn has moved it on, and something else is there.
    if (!entry.isWritten || entry.left === BY_OTHERS) return
    if (entry.left?.id !== id || entry.left.size !== size || entry.left.written !== written) forgetText(entry)
    Object.assign(entry, { id, left: { id, size, written } })
  }

  #keep({ as, id, kept, to }: Extract<Change, { kept: string }>) {
    // Several names of one file have the same id.
    const entry = this.#removed.values().find((each) => each.id === id && pathOf(each, 'found') === kept)
    if (!entry) return
    entry.kept = { id: as, to }
    const forget = (each: Entry) => {
      this.removedIn(each).forEach(forget)
      this.#removed.delete(each)
    }
    forget(entry)
  }

  #placeOf = (place: string): PlaceIn => ({ in: this.#at(path.dirname(place)), name: path.basename(place) })

  #leave(entry: Entry) {
    const { at } = entry
    if (at.in?.inside.get(at.name) !== entry) return
    at.in.inside.delete(at.name)
    at.in.past.set(at.name, entry)
  }

  #put(entry: Entry, place: Place) {
    if (!place.in) return
    const past = place.in.past.get(place.name)
    place.in.past.delete(place.name)
    // A new file that takes the name of a removed one is its next version: most programs save like this.
    if (entry.isNew && entry.isFile && past?.isFile && this.#removed.has(past)) {
      this.touched.delete(entry)
      this.#hangBack(past, { in: place.in, name: place.name })
      Object.assign(past, { id: entry.id, isWritten: true, left: entry.left })
    } else this.#hang(entry, { in: place.in, name: place.name })
  }

  #hangBack(entry: Entry, place: PlaceIn): Entry {
    this.#removed.delete(entry)
    Object.assign(entry, { isThere: true, removed: undefined })
    this.#hang(entry, place)
    return entry
  }

  #hang(entry: Entry, place: PlaceIn) {
    entry.from = entry.at
    entry.at = place
    place.in.past.delete(place.name)
    place.in.inside.set(place.name, entry)
    this.touched.add(entry)
    this.#moved.add(entry)
  }
}

/**
 * What the turn found in a file. `text` is a copy of the text that it then left there, as kept when its calls ended. Null if it was no text, or
 * no longer there.
 */
type Found = Original & { text?: { copy: string; hash: string } | null | undefined }
/** By what a file's content is known without reading it. */
type State = Pick<Original, 'id' | 'size' | 'written'>
/** How the turn has left it isn't known, but not as it is now. */
const BY_OTHERS: State = { id: '', size: 0, written: 0 }

/** A name in a folder, whichever path that folder has by now. The root of a disk is in none. */
type Place = { in: Entry | undefined; name: string }
type PlaceIn = { in: Entry; name: string }

/** A file, folder or link that the turn has touched, or a folder around one. It stays the same one wherever the turn moves it. */
export class Entry {
  /** Where the turn found it, or made it. */
  readonly found: Place
  /** Where it is, or was last. */
  at: Place
  /** Where it was before its last move. */
  from: Place | undefined
  /** Where it was when the calls last ended. Undefined if it has been made since. */
  before: Place | undefined
  isThere = true
  /** The turn has made it, and nobody else has written there. */
  isNew = false
  isFile = false
  isFolder = false
  /** Where a removed link led. */
  link: string | undefined
  id: string | undefined
  /** What the turn found in the file, the earliest first. There are several if somebody else wrote there between its steps. */
  readonly originals: Found[] = []
  isWritten = false
  /** How the turn last left the file. Undefined while a program has it open. */
  left: State | undefined
  /** The permissions that the turn found, if it has changed them. */
  mode: number | undefined
  /** How it was when the turn removed it, and the call that did. */
  removed: (Original & { call: string }) | undefined
  /** Where it has been put together again since. */
  kept: { to: string; id: string } | undefined
  /** What the turn found or made in it. */
  contents: readonly Entry[] = NOTHING
  // Most entries are files, and there can be tens of thousands.
  #inside: Map<string, Entry> | undefined
  #past: Map<string, Entry> | undefined

  constructor(found: Place) {
    this.found = this.at = this.before = found
    if (found.in?.contents === NOTHING) found.in.contents = [this]
    else (found.in?.contents as Entry[] | undefined)?.push(this)
  }

  /** By their names: what is in it. */
  get inside(): Map<string, Entry> {
    return (this.#inside ??= new Map())
  }
  /** What left it last, by each name. */
  get past(): Map<string, Entry> {
    return (this.#past ??= new Map())
  }
}
const NOTHING: readonly Entry[] = []

/** The turn writes on. */
function forgetText({ originals }: Entry): void {
  const found = originals.at(-1)
  if (found) found.text = undefined
}

/** The path of an entry: now, or when the turn found it, or when the calls last ended. */
export function pathOf(entry: Entry, when: 'at' | 'before' | 'found' = 'at'): string {
  const place = entry[when] ?? entry.at
  return place.in ? path.join(pathOf(place.in, when), place.name) : place.name
}

/** The `.git` that something is in, if the turn has found that. It is undone as a whole or not at all. */
export function repositoryAround({ found }: Entry): Entry | undefined {
  let outermost: Entry | undefined
  for (let around = found.in; around; around = around.found.in)
    if (around.found.name === '.git' && around.isThere && !around.isNew) outermost = around
  return outermost
}

/** Whether a file is still as a turn has left it. Some programs set an earlier time after they have written. */
export const isAsLeft = (left: State, now: State): boolean => left.id === now.id && left.size === now.size && now.written <= left.written

/** What an entry was like before the turn changed or removed it. Undefined if the turn only moved it. */
export function wasOf({ isFolder, link, mode, originals, removed }: Entry): Was | undefined {
  const original = originals.at(-1) ?? removed
  if (!original) return mode === undefined ? undefined : { mode }
  const { copy, lost, owner, size, written } = original
  return {
    mode: mode ?? original.mode,
    ...(owner && { owner }),
    ...(isFolder ? { isFolder } : { size, written }),
    ...(link !== undefined && { link }),
    ...(copy !== undefined && { copy }),
    ...(lost && { lost }),
  }
}

/** What it takes to undo all changes exactly, as long as nobody else has changed anything since. */
export const stepsBack = (touched: Iterable<Entry>): StepBack[] =>
  Array.from(touched, (entry) => {
    const at = entry.isThere ? pathOf(entry) : undefined
    return entry.isNew ? { at } : { at, to: pathOf(entry, 'found'), was: wasOf(entry) }
  }).filter(({ at, to, was }) => at !== to || was)
