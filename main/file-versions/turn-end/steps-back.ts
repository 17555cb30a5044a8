import { existsSync, type BigIntStats } from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Change, Original } from '../../shell/changes/journal.ts'
import { idIn, statsOf } from '../../shell/changes/originals.ts'
import { isAsLeft, type State, type StepBack } from '../noted-versions.ts'
import { foldersAround, statsAt } from '../places/on-disk.ts'
import { isSameSpot, move, type Spot } from '../places/spots.ts'
import { differences, type Entry, type Item } from './differences.ts'
import { BY_OTHERS, savesOfOthers, type Told } from './saves-of-others.ts'

/**
 * What it takes to undo a turn. Its changes are taken back in a picture of the disk, from the last to the first. What then differs from the disk
 * goes back: a file that was moved or removed to its old place, a new one to the trash, and what was written gives way to what had been there. What
 * others have saved, renamed or moved in between stays as they left it.
 */
export async function stepsBack(changes: readonly Change[]): Promise<StepBack[]> {
  const turn = savesOfOthers(changes)
  const picture = drawEarlier(turn)
  for (const [index, each] of turn.all.toReversed().entries()) {
    if (index % AT_ONCE === AT_ONCE - 1) await nextTurn()
    picture.reverse(each)
  }
  picture.keepRenamed()
  return differences(Array.from(picture.entries), changes)
}
const AT_ONCE = 500

/** Draws the disk as it was before a turn, as far as that has changed it. Looks at the real one where nothing is known yet. */
function drawEarlier({ files, places }: ReturnType<typeof savesOfOthers>) {
  const root: Entry = { item: { id: '/', isFolder: true, parts: [] }, end: '/', inside: new Map() }
  const entries = new Set<Entry>()
  const items = new Map<string, Item>()
  /** What came to a place next. */
  const next = new Map<string, Entry>()
  /** What the person has renamed or moved with the app: where they last found it, and where they took it. The latest come first. */
  const renamed = new Map<Entry, { from: Spot<Entry>; to: Spot<Entry>; foundAt: string }>()
  /** Where things were put together again that had been removed. */
  const kept = new Map<string, string>()

  const put = (entry: Entry, spot: Spot<Entry>) => {
    // What others have moved can be around it by now.
    if (isIn(entry, spot.in)) return
    entries.add(entry)
    move(entry, spot)
  }
  const at = (place: string): Entry | undefined => {
    const around = path.dirname(place)
    if (around === place) return root
    const { file } = places.get(place) ?? {}
    // If the folder is gone, such as with its disk, only the turn's notes tell what is in it.
    const folder = at(around) ?? (file && spotOf(place).in)
    const name = path.basename(place)
    if (folder && !folder.inside.has(name)) {
      const end = endOf({ in: folder, name })
      const is = end === undefined ? undefined : statsAt(end)
      const known = folder.isGone && file && !items.has(file.id) ? file : undefined
      const item = end !== undefined && is ? itemNow(end, is) : known && itemLeft(known.id)
      folder.inside.set(name, undefined)
      if (item) put({ item, end, id: is ? idIn(is) : item.id, inside: new Map() }, { in: folder, name })
    }
    return folder?.inside.get(name)
  }
  const itemNow = (end: string, is: BigIntStats): Item =>
    items.getOrInsertComputed(idIn(is), (id) => {
      const [file, isFile, isSaved] = [files.get(id), is.isFile(), places.get(end)?.isOthers]
      // The turn may still be writing to its own.
      const left = isFile && (!file || file.left || isSaved) ? (file?.left ?? BY_OTHERS) : undefined
      const isLeft = left && isAsLeft(left, statsOf(is))
      // If others have written there, they may have done so before the turn's state was noted.
      const isOthers = left && (!isLeft || isSaved)
      return { id, isFile, isFolder: is.isDirectory(), isOthers, parts: left ? [{ left: isLeft && isSaved ? BY_OTHERS : left }] : [] }
    })
  /** If others have removed the folder around a place since, there is one that stands for it. */
  const spotOf = (place: string): Spot<Entry> => {
    const around = path.dirname(place)
    return { in: at(around) ?? putGone(around, { id: '', isFolder: true, parts: [] }), name: path.basename(place) }
  }
  const putGone = (at: string, item: Item): Entry => {
    const spot = spotOf(at)
    const entry = { item, end: endOf(spot), id: item.id || undefined, isGone: true, inside: new Map() }
    put(entry, spot)
    return entry
  }
  /**
   * What the turn had left at a place. If others have moved or removed it, or the disk is away on which it was, it stays so, but is told of, with
   * what it held.
   */
  const entryLeft = (place: string, id: string, isFolder?: boolean): Entry | undefined =>
    at(place) ?? (items.has(id) ? undefined : putGone(place, isFolder ? { id, isFolder, parts: [] } : itemLeft(id)))
  /** A file that the turn knew by this id, and that isn't there any more. */
  const itemLeft = (id: string): Item => {
    const item = { id, isFile: true, parts: [{ left: files.get(id)?.left ?? BY_OTHERS }] }
    items.set(id, item)
    return item
  }
  /** The turn knew the file at a place by this id. If others have replaced it by a new file, as most programs save, that is the same one. */
  const recognise = (place: string, id: string) => {
    const item = at(place)?.item
    if (item && files.get(item.id)?.old?.id === id) item.id = id
    if (!item?.isFile || files.has(item.id) || items.has(id) || item.parts.some(({ found }) => found)) return
    items.set(id, Object.assign(item, itemLeft(id)))
  }
  const takeAway = ({ made: place, of }: Extract<Change, { made: string }>) => {
    const entry = at(place)
    if (!entry) return
    const { inside, isGone, item } = entry
    // What others have put there stays.
    const isOthers = item.isFile ? item.parts.slice(0, -1).some(({ found }) => found) : inside.values().some(Boolean)
    if (isOthers && !isGone) return
    move(entry, undefined)
    if (isGone) return
    next.set(place, entry)
    // A further name of what only others have written can go.
    entry.left = of !== undefined && at(of)?.item === item && !files.has(item.id) ? undefined : item.parts[0]?.left
  }
  const findNext = (entry: Entry, place: string) => {
    if (entry.item.isFile) entry.next = next.get(place)
    if (entry.next) entry.next.before = entry
  }
  const bringBack = ({ isFolder, link, original: found, removed }: Extract<Change, { removed: string }>, left: State | undefined) => {
    const there = at(removed)
    const isFile = !isFolder && link === undefined
    const isSame = there && (there.item.id === found.id || (isFolder ? there.item.isFolder : isFile && there.item.isFile))
    // If the turn then removed what others had put there, both are in the trash, and that one comes back.
    const isNextGone = there && there.end === undefined
    if (isNextGone && !isSame) return
    const original = isNextGone ? found : originalNow(found, removed, kept)
    if (there && isSame) {
      const { item } = there
      const last = item.parts.at(-1)
      // It couldn't be removed, or others have saved something in its place.
      if (item.id === original.id || isFolder) item.mode = original.mode
      else if (last?.left && !last.found) {
        find(item, original, left)
        item.id = original.id
      } else item.parts.push({ left: BY_OTHERS, found: original })
      return
    }
    const item = items.getOrInsertComputed(original.id, (id) => {
      const state = isFile && original.names !== undefined ? files.get(id)?.left : undefined
      return { id, isFile, isFolder, link, parts: state ? [{ left: state }] : [] }
    })
    if (!isFile) item.mode = original.mode
    else if (!item.parts.at(-1)?.found || left) find(item, original, left)
    const spot = spotOf(removed)
    if (spot.in.item.isFile) return
    const entry: Entry = { item, original, inside: new Map() }
    findNext(entry, removed)
    put(entry, spot)
  }
  const reverse = ({ change, isFirstMove, left }: Told) => {
    if ('left' in change) recognise(change.left, change.id)
    else if ('made' in change) takeAway(change)
    else if ('removed' in change) bringBack(change, left)
    else if ('kept' in change) kept.set(change.kept, change.to)
    else if ('changed' in change) {
      const { changed, original } = change
      recognise(changed, original.id)
      const item = entryLeft(changed, original.id)?.item
      if (!item?.isFile) return
      find(item, original, left)
      // The app writes a new file that takes the place of the old one, which stays at its other names.
      item.id = original.id
      if (original.names === undefined) items.set(item.id, item)
    } else if ('moved' in change) {
      const { id, isFolder, moved, to } = change
      recognise(to, id)
      const there = at(to)
      const entry = at(moved) ? undefined : entryLeft(to, id, isFolder)
      if (entry?.item.id !== id || (entry.item.isOthers && isFirstMove)) return
      // If it isn't there, the turn may have made and removed it itself, which isn't noted.
      if (there) next.set(to, there)
      // Some programs move a file aside, save a new one in its place and then remove the old one.
      if (entry.original && !entry.next) findNext(entry, moved)
      put(entry, spotOf(moved))
    } else if ('renamed' in change) {
      const entry = at(change.to)
      if (!entry?.spot || at(change.renamed)) return
      const from = spotOf(change.renamed)
      const last = renamed.getOrInsert(entry, { from: entry.spot, to: entry.spot, foundAt: change.renamed })
      if (isSameSpot(last.from, entry.spot)) Object.assign(last, { from, foundAt: change.renamed })
      put(entry, from)
    } else if ('permissions' in change) {
      const item = at(change.permissions)?.item
      if (item) item.mode = change.mode
    }
  }
  /** What the person has renamed or moved stays so. */
  const keepRenamed = () => {
    const all = Array.from(renamed).toReversed()
    for (const [entry, { foundAt, from, to }] of all) {
      // What the turn had made, or had moved before them, is told of.
      if (!isSameSpot(entry.spot, from) && entry.end !== undefined && entry.end === endOf(to)) entry.leftAt = foundAt
      else put(entry, to)
    }
    // If the turn had made the folder to which they moved it, and it is gone, it is missing where they had it before.
    for (const [entry, { from, to }] of all) if (isSameSpot(entry.spot, to) && !to.in.spot && to.in.end === undefined) put(entry, from)
  }
  return { entries, keepRenamed, reverse }
}

/** Where a place is on the disk. */
const endOf = ({ in: { end }, name }: Spot<Entry>): string | undefined => end && path.join(end, name)

const isIn = (around: Entry, entry: Entry): boolean => entry === around || (entry.spot !== undefined && isIn(around, entry.spot.in))

/** The turn found this in a file. If others had written there before, what it did earlier is another part. */
function find(item: Item, original: Original, left: State | undefined) {
  if (!item.parts.length) item.parts.push({})
  Object.assign(item.parts[item.parts.length - 1], { found: original })
  if (!left) return
  item.parts.push({ left })
  item.isOthers = true
}

/** What a file held that was removed is where it, or the folder around it, was put together again. */
function originalNow(original: Original, removed: string, kept: ReadonlyMap<string, string>): Original {
  if (original.copy === undefined || !kept.size || existsSync(original.copy)) return original
  const around = foldersAround(removed).find((each) => kept.has(each))
  const copy = around && path.join(kept.get(around) ?? '', removed.slice(around.length))
  return copy && Number(statsAt(copy)?.size) === original.size ? { ...original, copy } : original
}
