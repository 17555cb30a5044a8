import type { BigIntStats } from 'node:fs'
import path from 'node:path'
import { placesAfter } from '../../base/files/moves.ts'
import { idIn } from '../../shell/changes/originals.ts'
import type { StepBack } from '../noted-versions.ts'
import { statsAt } from '../places/on-disk.ts'
import { isSameSpot, move, type Spot } from '../places/spots.ts'

/** What a reply changed, by the paths of that moment. `at` is when, in milliseconds. */
type StepsOfReply = { at: number; steps: readonly StepBack[] }

/**
 * What a reply did to a thing. `from` is where the reply found it. `isMoved` tells that it left it elsewhere, and `isFollowed` that others have moved
 * it since.
 */
export type Step = {
  thing: Thing
  reply: number
  row: StepBack
  from?: Spot<Thing>
  isMoved: boolean
  isFollowed: boolean
}

/** A file, folder or link that replies have touched, or that is around one. It stays the same thing wherever it is moved. */
export class Thing {
  readonly inside = new Map<string, Thing | undefined>()
  /** What is in it on the disk, as far as it was looked at. */
  readonly known = new Map<string, Thing>()
  /** What replies did to it, the latest first. */
  readonly steps: Step[] = []
  /** Where it is in the picture. */
  spot: Spot<Thing> | undefined
  /** Where it is on the disk, or would be if it were there. */
  now: Spot<Thing> | undefined
  readonly stats: BigIntStats | undefined
  readonly id: string | undefined
  /** The path of the root of a disk. */
  readonly root: string

  constructor(now?: Spot<Thing>, stats?: BigIntStats, root: string = path.sep) {
    this.root = root
    this.now = this.spot = now
    this.stats = stats
    this.id = stats && idIn(stats)
  }

  get isGone(): boolean {
    return this.stats === undefined
  }
}

/**
 * Goes back through what replies did, from the last to the first, in a picture of the disk. So each thing is known that a reply changed, whatever
 * later replies did to it. What the person has moved with the app is followed.
 */
export function stepsOfReplies(replies: readonly StepsOfReply[]): Step[][] {
  const disk = new Map<string, Thing>()
  const lay = (thing: Thing, spot: Spot<Thing>) => {
    move(thing, spot)
    thing.now ??= spot
  }
  const onDisk = (place: string): Thing | undefined => {
    const known = disk.get(place)
    if (known) return known
    const around = path.dirname(place)
    const stats = statsAt(place)
    if (!stats) return undefined
    const folder = around === place ? undefined : onDisk(around)
    const thing = new Thing(folder && { in: folder, name: path.basename(place) }, stats, place)
    disk.set(place, thing)
    folder?.inside.set(path.basename(place), thing)
    folder?.known.set(path.basename(place), thing)
    return thing
  }
  const at = (place: string): Thing | undefined => {
    const around = path.dirname(place)
    if (around === place) return onDisk(place)
    const [folder, name] = [at(around), path.basename(place)]
    if (folder && !folder.inside.has(name) && folder.stats) {
      const thing = onDisk(path.join(pathNow(folder), name))
      if (!thing) folder.inside.set(name, undefined)
    }
    return folder?.inside.get(name)
  }
  /** Finds a thing where the person has moved it since. */
  const follow = (place: string, since: number, id?: string, others: readonly string[] = []): Thing | undefined => {
    for (const other of [...placesAfter(place, since), ...others]) {
      const thing = onDisk(other)
      if (!thing || (id !== undefined && thing.id !== id)) continue
      lay(thing, spotOf(place, since))
      return thing
    }
    return undefined
  }
  const spotOf = (place: string, since: number): Spot<Thing> => ({ in: folderAt(path.dirname(place), since), name: path.basename(place) })
  /** The folder at a path. If it is gone, one that stands for it. */
  const folderAt = (place: string, since: number): Thing => {
    if (path.dirname(place) === place) return onDisk(place) ?? new Thing()
    const around = spotOf(place, since)
    const found = at(place) ?? follow(place, since)
    if (found) return found
    const gone = new Thing(around)
    lay(gone, around)
    return gone
  }

  const all: Step[][] = replies.map(() => [])
  for (const [reply, { at: since, steps }] of Array.from(replies.entries()).toReversed()) {
    const found = steps.map((row): Step => {
      if (row.at === undefined) return { thing: new Thing(), reply, row, isMoved: false, isFollowed: false }
      const spot = spotOf(row.at, since)
      const expected = at(row.at)
      const isIt = expected && (row.id === undefined || expected.id === row.id)
      const followed = isIt
        ? undefined
        : (follow(row.at, since, row.id, row.to === undefined ? [] : [row.to]) ?? (expected ? undefined : follow(row.at, since)))
      const thing = followed ?? expected ?? new Thing(spot)
      const isFollowed = row.leftAt === undefined ? followed !== undefined : pathNow(thing) !== row.leftAt
      return { thing, reply, row, isMoved: false, isFollowed }
    })
    const leftAt = new Map(found.map(({ thing }) => [thing, thing.spot]))
    for (const { row, thing } of found) if (row.at !== row.to) move(thing, undefined)
    for (const step of found.toSorted((one, other) => (one.row.to ?? '').length - (other.row.to ?? '').length)) {
      const { row, thing } = step
      if (row.to !== undefined) {
        step.from = spotOf(row.to, since)
        if (row.at !== row.to) lay(thing, step.from)
        step.isMoved = row.at !== undefined && !isSameSpot(step.from, leftAt.get(thing))
      }
      thing.steps.push(step)
      all[reply].push(step)
    }
  }
  return all
}

/** Where a thing is on the disk, or would be if it were there. */
export const pathNow = (thing: Thing): string => pathBy(thing, ({ now }) => now)

/** The path of a thing, by where it and the folders around it are taken to be. */
export function pathBy(thing: Thing, spotOf: (thing: Thing) => Spot<Thing> | undefined): string {
  const names: string[] = []
  const seen = new Set<Thing>()
  let each = thing
  for (let spot = spotOf(each); spot && !seen.has(each); spot = spotOf(each)) {
    seen.add(each)
    names.push(spot.name)
    each = spot.in
  }
  return path.join(each.root, ...names.toReversed())
}
