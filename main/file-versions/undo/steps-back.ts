import { existsSync, lstatSync, readlinkSync } from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isAtOrIn, isBelow } from '@tesselwick/shared/host-path-within.ts'
import type { Change, Original } from '../../shell/changes/journal.ts'
import { idIn, writtenIn } from '../../shell/changes/originals.ts'
import { hashNow, MAX_COPIED_BYTES } from '../keep-version.ts'
import type { Left, StepBack, Was } from '../noted-versions.ts'
import { foldersAround, statsAt } from '../places/on-disk.ts'

/** By what a file's content is known without reading it. */
export type State = Pick<Original, 'id' | 'size' | 'written'>
/** What others had written there before isn't known. */
const BY_OTHERS: State = { id: '', size: -1, written: 0 }

/** Whether a file is still as a turn has left it. Some programs set an earlier time after they have written. */
export const isAsLeft = ({ size, written = 0 }: Pick<Left, 'size' | 'written'>, now: Pick<Left, 'size' | 'written'>): boolean =>
  size !== undefined && size === now.size && (now.written ?? 0) <= written

/** What the turn found in a file, and how it then left it. There are several if others wrote there in between, the latest first. */
type Part = { left?: State | undefined; found?: Original }
/** A file has one for all of its names. */
type Item = { id: string; isFolder: boolean; isFile: boolean; link?: string; mode?: number; isOthers?: boolean; parts: Part[] }
/** Where a thing would be if it had only moved with the folder around it. `isMoved`: the turn has moved its next version there. */
type Along = { place: string | undefined; isMoved: boolean }
/** A name in the picture. `end`: where it is on the disk, if it is anywhere, with the number `id`. `original`: what it was when it was removed. */
type Thing = { item: Item; end?: string; id?: string; original?: Original; isGone?: boolean; inside: Map<string, Thing | undefined> }
type Spot = { folder: Thing; name: string }

/**
 * Goes through a turn's changes from the last to the first, in a picture of the disk, and returns in what that then differs from the disk. What
 * others have saved stays where they did.
 */
export async function stepsBack(changes: readonly Change[]): Promise<StepBack[]> {
  const { between, firstMoves, known, left, others, replaced } = savesOfOthers(changes)
  const items = new Map<string, Item>()
  const itemOf = (id: string, create: () => Item) => items.getOrInsertComputed(id, create)
  const root: Thing = { item: { id: '/', isFile: false, isFolder: true, parts: [] }, end: '/', inside: new Map() }
  const steps: StepBack[] = []
  /** What the person has renamed or moved in between. That stays as it is. */
  const renamed: (Spot & { thing: Thing; from: string })[] = []
  /** Names that the turn has made. */
  const own = new Set<Thing>()
  /** What came to a place next, and what had been there before. */
  const next = new Map<string, Thing>()
  const before = new Map<Thing, Thing>()
  /** Where things were put together again that had been removed. */
  const kept = new Map<string, string>()

  const look = (end: string): Thing | undefined => {
    const is = statsAt(end)
    if (!is) return undefined
    const [id, isFile] = [idIn(is), is.isFile()]
    const item = itemOf(id, () => {
      // The turn may still be writing to its own.
      const isOpen = known.has(id) && !others.has(end)
      const was = isFile ? (left.get(id) ?? (isOpen ? undefined : BY_OTHERS)) : undefined
      const isLeft = was && isAsLeft(was, { size: Number(is.size), written: writtenIn(is) })
      // If others have written there, they may have done so before the turn's state was noted.
      const isOthers = was !== undefined && (!isLeft || others.has(end))
      return { id, isFile, isFolder: is.isDirectory(), isOthers, parts: was ? [{ left: isLeft && isOthers ? BY_OTHERS : was }] : [] }
    })
    return { item, end, id, inside: new Map() }
  }
  const thingAt = (place: string): Thing | undefined => {
    const around = path.dirname(place)
    if (around === place) return root
    const folder = thingAt(around)
    const name = path.basename(place)
    if (folder && !folder.inside.has(name))
      folder.inside.set(name, folder.end === undefined ? undefined : look(path.join(folder.end, name)))
    return folder?.inside.get(name)
  }
  const put = (place: string, thing: Thing | undefined) => {
    thingAt(place)
    const folder = thing ? folderAt(path.dirname(place)) : thingAt(path.dirname(place))
    folder?.inside.set(path.basename(place), thing)
  }
  /** The folder at a place. Others may have removed it since: then one that stands for it. */
  const folderAt = (at: string): Thing => thingAt(at) ?? gone(at, { id: '', isFile: false, isFolder: true, parts: [] })
  const gone = (at: string, item: Item): Thing => {
    const { end } = folderAt(path.dirname(at))
    const thing = {
      item,
      ...(end !== undefined && { end: path.join(end, path.basename(at)) }),
      id: item.id,
      isGone: true,
      inside: new Map(),
    }
    put(at, thing)
    return thing
  }
  /** What others have put in the place of something else that the turn had taken from there, or that itself, by the folder around it. */
  const displaced = new Map<Thing, [name: string, Thing][]>()
  const lay = (thing: Thing, { folder, name }: Spot) => {
    const there = folder.inside.get(name)
    if (there) displaced.getOrInsertComputed(folder, () => []).push([name, there])
    folder.inside.set(name, thing)
  }
  /** The turn knew the file at a place by this id. If others have replaced it by a new file, as most programs save, that is the same one. */
  const recognise = (place: string, id: string) => {
    const item = thingAt(place)?.item
    if (item && replaced.get(item.id) === id) item.id = id
    if (!item?.isFile || known.has(item.id) || items.has(id) || item.parts.some(({ found }) => found)) return
    item.id = id
    item.parts = [{ left: left.get(id) ?? BY_OTHERS }]
    items.set(id, item)
  }
  /**
   * Others have moved or removed a file that the turn had changed, or the disk is away on which it was. It stays so, but is told of, with what
   * it held.
   */
  const putGone = (place: string, { id }: Original) => {
    if (items.has(id)) return
    gone(
      place,
      itemOf(id, () => ({ id, isFile: true, isFolder: false, parts: [{ left: left.get(id) ?? BY_OTHERS }] })),
    )
  }
  /** The turn found this in a file. If others had written there before, what it did earlier is another part. */
  const find = ({ parts }: Item, original: Original, change: Change, item = parts.at(-1)) => {
    if (item) item.found = original
    else parts.push({ found: original })
    const before = between.get(change)
    if (before) parts.push({ left: before })
    return before !== undefined
  }

  const take = (change: Change) => {
    if ('left' in change) recognise(change.left, change.id)
    else if ('made' in change) {
      const thing = thingAt(change.made)
      if (!thing) return
      if (thing.isGone) return put(change.made, undefined)
      const { end, id, inside, item } = thing
      // What others have put there stays.
      if (item.isFile ? item.parts.some(({ found }, index) => found && index < item.parts.length - 1) : inside.values().some(Boolean))
        return
      put(change.made, undefined)
      next.set(change.made, thing)
      own.add(thing)
      const other = change.of === undefined ? undefined : thingAt(change.of)
      const of = other?.end
      // A further name of what only others have written can go.
      const isOnlyName = other?.item === item && !known.has(item.id)
      if (end !== undefined)
        steps.push({
          at: end,
          id,
          ...(item.isFolder && { isFolder: true }),
          ...(of !== undefined && { of }),
          ...(!isOnlyName && leftOf(item.parts[0])),
        })
    } else if ('changed' in change) {
      recognise(change.changed, change.original.id)
      if (!thingAt(change.changed)) putGone(change.changed, change.original)
      const item = thingAt(change.changed)?.item
      if (!item?.isFile) return
      if (find(item, change.original, change)) item.isOthers = true
      // The app writes a new file that takes the place of the old one, which stays at its other names.
      item.id = change.original.id
      if (change.original.names === undefined) items.set(item.id, item)
    } else if ('moved' in change) {
      const { id, moved, to } = change
      recognise(to, id)
      const thing = thingAt(to)
      if (!thing || thingAt(moved) || thing.item.id !== id || (thing.item.isOthers && firstMoves.has(change))) return
      put(to, undefined)
      next.set(to, thing)
      put(moved, thing)
    } else if ('renamed' in change) {
      const thing = thingAt(change.to)
      const folder = thingAt(path.dirname(change.to))
      if (!thing || !folder || thingAt(change.renamed)) return
      put(change.to, undefined)
      put(change.renamed, thing)
      renamed.push({ thing, from: change.renamed, folder, name: path.basename(change.to) })
    } else if ('swapped' in change) {
      const [one, other] = [thingAt(change.swapped), thingAt(change.with)]
      if (change.id !== undefined && other?.item.id !== change.id) return
      put(change.swapped, other)
      put(change.with, one)
    } else if ('permissions' in change) {
      const item = thingAt(change.permissions)?.item
      if (item) item.mode = change.mode
    } else if ('removed' in change) {
      const { isFolder = false, link, removed } = change
      const there = thingAt(removed)
      const isFile = !isFolder && link === undefined
      const isSame = there && (there.item.id === change.original.id || (isFolder ? there.item.isFolder : isFile && there.item.isFile))
      // If the turn then removed what others had put there, both are in the trash, and that one comes back.
      const isNextGone = there && there.end === undefined
      if (isNextGone && !isSame) return
      const original = isNextGone ? change.original : originalNow(change.original, removed, kept)
      if (there && isSame) {
        const { item } = there
        // It couldn't be removed, or others have saved something in its place.
        if (item.id === original.id || isFolder) item.mode = original.mode
        else if (item.isFile && item.parts.at(-1)?.left && !item.parts.at(-1)?.found) {
          find(item, original, change)
          item.id = original.id
        } else item.parts.push({ left: BY_OTHERS, found: original })
        return
      }
      const item = itemOf(original.id, () => {
        const was = isFile && original.names !== undefined ? left.get(original.id) : undefined
        return { id: original.id, isFile, isFolder, ...(link !== undefined && { link }), parts: was ? [{ left: was }] : [] }
      })
      if (!isFile) item.mode = original.mode
      else if ((!item.parts.at(-1)?.found || between.has(change)) && find(item, original, change)) item.isOthers = true
      const thing = { item, original, inside: new Map() }
      const folder = thingAt(path.dirname(removed))
      if (!folder || folder.item.isFile) return
      lay(thing, { folder, name: path.basename(removed) })
      const replacement = next.get(removed)
      if (isFile && replacement) before.set(replacement, thing)
    } else if ('kept' in change) kept.set(change.kept, change.to)
  }
  for (const [index, change] of changes.toReversed().entries()) {
    if (index % AT_ONCE === AT_ONCE - 1) await nextTurn()
    take(change)
  }

  /** What the person has put into a folder that the turn had made, and where they had it before. */
  const inOwn = new Map<Thing, { now: Spot; before: Spot | undefined }>()
  for (const { folder, from, name, thing } of renamed.toReversed()) {
    const last = inOwn.get(thing)
    if (!last && thingAt(from) !== thing) continue
    const around = thingAt(path.dirname(from))
    const before = last ? last.before : around && { folder: around, name: path.basename(from) }
    if (!inOwn.delete(thing)) put(from, undefined)
    if (own.has(folder)) inOwn.set(thing, { now: { folder, name }, before })
    else lay(thing, { folder, name })
  }
  // If that folder is gone, it is missing where they had it before.
  for (const [thing, { before, now }] of inOwn) if (now.folder.end === undefined && before) lay(thing, before)

  /** Many programs, such as `sed -i`, save by a new file. That is where the person's file is now, even if the turn has then moved it. */
  const renewed = new Map<Thing, string>()
  for (const thing of own) {
    let was = before.get(thing)
    while (was && own.has(was)) was = before.get(was)
    if (was && thing.end !== undefined) renewed.set(was, thing.end)
  }
  const along = new Map<StepBack, Along>()
  const made = new Set(steps.map(({ at }) => at))
  const tell = (thing: Thing, to: string, carried: string | undefined) => {
    const { end, id, inside, item, original } = thing
    const was = wasOf(item, original)
    if (end !== carried || was) {
      const step = {
        ...(end !== undefined && { at: end, id }),
        to,
        ...(was && { was }),
        ...(item.isFolder && { isFolder: true }),
        ...leftOf(item.parts[0]),
        ...(item.parts.length > 1 && { before: item.parts.slice(1).flatMap(foundIn) }),
      }
      steps.push(step)
      const place = renewed.get(thing) ?? carried
      along.set(step, { place, isMoved: place !== carried })
    }
    // A new folder in the place of one that is gone has its next content.
    const now = end ?? (made.has(carried) ? carried : undefined)
    for (const [name, each] of [...inside, ...(displaced.get(thing) ?? [])])
      if (each) tell(each, path.join(to, name), now && path.join(now, name))
  }
  tell(root, '/', '/')
  for (const [thing, { now }] of inOwn) {
    const place = now.folder.end !== undefined && path.join(now.folder.end, now.name)
    if (place) tell(thing, place, place)
  }
  return withoutSame(keptNow(steps, changes), along)
}
const AT_ONCE = 500

const asLeft = ({ id, size, written }: State): Left => ({ id, size, written })
const leftOf = (part: Part | undefined) => part?.left && { left: asLeft(part.left) }
const foundIn = ({ found, left }: Part) => (found && left ? [{ was: asWas(found), left: asLeft(left) }] : [])
const asWas = ({ copy, id, lost, mode, names, owner, size, written }: Original): Was => ({
  id,
  mode,
  size,
  written,
  ...(names !== undefined && { names }),
  ...(owner && { owner }),
  ...(copy !== undefined && { copy }),
  ...(lost && { lost }),
})

function wasOf({ id, isFolder, link, mode, parts }: Item, original: Original | undefined): Was | undefined {
  if (link !== undefined) return original && { ...asWas(original), link }
  if (isFolder) return original || mode !== undefined ? { id, mode: mode ?? original?.mode ?? 0, isFolder } : undefined
  const first = parts[0]?.found
  // Each name has an original of its own.
  const found = original && (!first || (first.size === original.size && first.written === original.written)) ? original : first
  return found ? { ...asWas(found), mode: mode ?? found.mode } : mode === undefined ? undefined : { mode }
}

/**
 * Finds out where others have saved in between: a file that isn't as the turn has last left it. `between` has that for each change that found
 * one. `left` is how all files were left and `known` has all that the turn has touched, by their ids. `firstMoves` brought what it had made to
 * its place, and `replaced` has what others have replaced by a new file.
 */
function savesOfOthers(changes: readonly Change[]) {
  const between = new Map<Change, State>()
  const left = new Map<string, State>()
  /** Which file the turn knows at a place. Most programs of others, and the app, save by putting a new one there. */
  const idAt = new Map<string, string>()
  const carry = (from: string, to: string) => {
    for (const [place, id] of Array.from(idAt)) if (isAtOrIn(from, place) && idAt.delete(place)) idAt.set(to + place.slice(from.length), id)
  }
  /** What others have put in the place of a file, both ways. `change` has found it there. */
  const replaced = new Map<string, string>()
  const replacedBy = new Map<string, { change: Change; id: string }>()
  const known = new Set<string>()
  const firstMoves = new Set<Change>()
  const made = new Set<string>()
  /** From where a file was removed, which a new one may take the place of. */
  const free = new Set<string>()
  const fresh = new Set<string>()
  const others = new Set<string>()
  const copies = new Map<string, string | undefined>()
  /** When the turn last found something at a place. */
  const foundAt = new Map<string, number>()
  for (const change of changes) {
    const id = 'original' in change ? change.original.id : 'id' in change ? change.id : undefined
    const before = idAt.get(placeFound(change) ?? '')
    if (id !== undefined && before !== undefined && before !== id && !known.has(id)) {
      replaced.set(id, before)
      replacedBy.set(before, { change, id })
      left.set(id, left.get(before) ?? BY_OTHERS)
    }
    if (id !== undefined) known.add(id)
    if ('made' in change) {
      idAt.delete(change.made)
      if (!free.delete(change.made)) fresh.add(change.made)
    } else if ('others' in change) {
      // The turn may have found by then what they had written.
      if ((foundAt.get(change.others) ?? 0) < (change.since ?? change.time)) others.add(change.others)
    } else if ('swapped' in change) idAt.clear()
    else if ('renamed' in change) carry(change.renamed, change.to)
    else if ('moved' in change) {
      if (change.isFolder) carry(change.moved, change.to)
      idAt.delete(change.moved)
      idAt.set(change.to, change.id)
      if (fresh.delete(change.moved) || made.has(change.id)) {
        firstMoves.add(change)
        if (free.delete(change.to)) made.delete(change.id)
        else made.add(change.id)
      }
      if (others.delete(change.moved)) others.add(change.to)
    } else if ('left' in change) {
      if (fresh.delete(change.left)) made.add(change.id)
      const state = others.has(change.left) ? BY_OTHERS : change
      left.set(change.id, state)
      // This can be noted after others have replaced the file, and the turn has found that.
      const next = replacedBy.get(change.id)
      if (!next) idAt.set(change.left, change.id)
      else if (between.get(next.change) === BY_OTHERS) between.set(next.change, state)
      else if (left.get(next.id) === BY_OTHERS) left.set(next.id, state)
    } else if ('changed' in change || 'removed' in change) {
      const place = 'changed' in change ? change.changed : change.removed
      const { copy, id } = change.original
      const wasLeft = left.get(id)
      const before = others.delete(place) && (!wasLeft || isAsLeft(wasLeft, change.original)) ? BY_OTHERS : wasLeft
      // What the turn itself has written is removed with the original of before that.
      const isKnown = copy !== undefined && copies.get(id) === copy
      if (before && !isKnown && !isAsLeft(before, change.original)) between.set(change, before)
      if (fresh.delete(place)) made.add(id)
      copies.set(id, copy)
      foundAt.set(place, change.time)
      if ('removed' in change) {
        idAt.delete(place)
        if (!made.has(id)) free.add(place)
      } else {
        idAt.set(place, id)
        left.delete(id)
      }
    }
  }
  return { between, firstMoves, known, left, others, replaced }
}
/** Where a change has found a file. */
const placeFound = (change: Change) =>
  'changed' in change ? change.changed : 'removed' in change ? change.removed : 'moved' in change ? change.moved : undefined

/** What a file held that was removed is where it, or the folder around it, was put together again. */
function originalNow(original: Original, removed: string, kept: ReadonlyMap<string, string>): Original {
  if (original.copy === undefined || !kept.size || existsSync(original.copy)) return original
  const around = foldersAround(removed).find((each) => kept.has(each))
  const copy = around && path.join(kept.get(around) ?? '', removed.slice(around.length))
  return copy && Number(statsAt(copy)?.size) === original.size ? { ...original, copy } : original
}

/** What was removed may have been put together again since. */
function keptNow(steps: readonly StepBack[], changes: readonly Change[]): StepBack[] {
  const isThere = (place: string) => statsAt(place) !== undefined
  const gone = new Set(steps.flatMap(({ at, to, was }) => (at === undefined ? [`${was?.id} ${to}`] : [])))
  const all: { kept: string; id: string; to: string; as: string }[] = []
  for (const change of changes) {
    if ('kept' in change) all.push({ ...change })
    else if ('renamed' in change)
      for (const each of all) if (isBelow(change.renamed, each.kept)) each.kept = change.to + each.kept.slice(change.renamed.length)
  }
  const kept = all.filter(({ id, kept: place }) => gone.has(`${id} ${place}`))
  if (!kept.length) return Array.from(steps)
  return steps.flatMap((step) => {
    const { at, before, isFolder, to, was } = step
    if (at !== undefined || to === undefined) return [step]
    const around = kept.findLast(
      (each) => (each.kept === to ? each.id === was?.id : isBelow(each.kept, to)) && isThere(each.to + to.slice(each.kept.length)),
    )
    if (!around) return [step]
    const shared = was?.names !== undefined && { id: was.id, names: was.names }
    // What others had written last is in what was kept. What the turn had overwritten before that isn't, unless it was removed, too.
    const [earlier, ...others] = before?.filter((each) => each.was.copy === undefined || existsSync(each.was.copy)) ?? []
    if (around.kept !== to && !shared && !earlier) return []
    return [
      {
        at: around.to + to.slice(around.kept.length),
        ...(around.kept === to && { id: around.as, ...(isFolder && { isFolder }) }),
        to,
        isRemoved: true,
        ...(was && (isFolder || shared) && { was: { mode: was.mode, ...(isFolder && { isFolder }), ...shared } }),
        ...(earlier && {
          was: { ...earlier.was, ...shared },
          left: earlier.left,
          isEarlier: true,
          ...(others.length && { before: others }),
        }),
      },
    ]
  })
}

/** A new file in the place of one that is gone is its next version. What holds the same as before hasn't changed. */
function withoutSame(steps: readonly StepBack[], along: ReadonlyMap<StepBack, Along>): StepBack[] {
  const made = new Map(steps.flatMap((step) => (step.at !== undefined && step.to === undefined ? [[step.at, step]] : [])))
  const taken = new Set(Array.from(along.values(), ({ isMoved, place }) => (isMoved ? place : undefined)))
  const next = new Set<StepBack>()
  const joined = steps.flatMap((step): StepBack[] => {
    const { at, before, was } = step
    const { isMoved = false, place } = along.get(step) ?? {}
    const now = at === undefined && place !== undefined && (isMoved || !taken.has(place)) ? made.get(place) : undefined
    if (place === undefined || !was || (at !== place && !(now && isAlike(place, was)))) return [step]
    if (now) next.add(now)
    if (!before && was.names === undefined && !isMoved && isSame(place, was)) return []
    return [now ? { ...step, at: place, id: now.id, was: { ...was, left: step.left }, left: now.left } : step]
  })
  return joined.filter((step) => !next.has(step))
}

/** Whether there is something of the same kind. Two links that lead elsewhere are two things. */
function isAlike(place: string, { isFolder = false, link }: Was): boolean {
  const now = statsAt(place) && lstatSync(place)
  if (now?.isSymbolicLink()) return readlinkSync(place) === link
  return now !== undefined && link === undefined && now.isDirectory() === isFolder
}

function isSame(place: string, was: Was): boolean {
  const now = statsAt(place) && lstatSync(place)
  if (!now) return false
  if (was.link !== undefined) return true
  if ((now.mode ^ was.mode) & 0o7777) return false
  if (was.size === undefined || was.isFolder) return true
  if (was.copy === undefined || now.size !== was.size || !existsSync(was.copy)) return false
  // Large files aren't read, and their copies have times of their own. Files from one archive can all have the same time.
  return now.size > MAX_COPIED_BYTES ? now.mtimeMs === was.written : hashNow(place) === hashNow(was.copy)
}
