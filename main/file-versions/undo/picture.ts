import type { BigIntStats } from 'node:fs'
import path from 'node:path'
import { placesAfter } from '../../base/files/moves.ts'
import { idIn } from '../../shell/changes/originals.ts'
import type { StepBack } from '../noted-versions.ts'
import { statsAt } from '../places/on-disk.ts'

/** What a reply changed, by the paths of that moment. `at` is when, in milliseconds. */
type StepsOfReply = { at: number; steps: readonly StepBack[] }

/** A place is a name in a folder, whichever path that folder has by now. */
export type Place<Each = Thing> = { in: Each; name: string }
type Placed<Each> = { place?: Place<Each>; inside: Map<string, Each | undefined> }

/** Moves a thing to another place in its picture, or takes it out. */
export function move<Each extends Placed<Each>>(thing: Each, place: Place<Each> | undefined): void {
  const { place: before } = thing
  if (before?.in.inside.get(before.name) === thing) before.in.inside.set(before.name, undefined)
  thing.place = place
  place?.in.inside.set(place.name, thing)
}

/**
 * What a reply did to a thing. `from` is where the reply found it, and `left` where it left it. `isMoved` tells that these differ, and `isFollowed`
 * that others have moved it since.
 */
export type Step = {
  thing: Thing
  reply: number
  row: StepBack
  from?: Place
  left?: Place | undefined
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
  place: Place | undefined
  /** Where it is on the disk, or would be if it were there. */
  now: Place | undefined
  readonly stats: BigIntStats | undefined
  readonly id: string | undefined
  /** The path of the root of a disk. */
  readonly root: string

  constructor(now?: Place, stats?: BigIntStats, root: string = path.sep) {
    this.root = root
    this.now = this.place = now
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
  const lay = (thing: Thing, place: Place) => {
    move(thing, place)
    thing.now ??= place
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
      lay(thing, placeOf(place, since))
      return thing
    }
    return undefined
  }
  const placeOf = (place: string, since: number): Place => ({ in: folderAt(path.dirname(place), since), name: path.basename(place) })
  /** The folder at a path. If it is gone, one that stands for it. */
  const folderAt = (place: string, since: number): Thing => {
    if (path.dirname(place) === place) return onDisk(place) ?? new Thing()
    const around = placeOf(place, since)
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
      const place = placeOf(row.at, since)
      const expected = at(row.at)
      const isIt = expected && (row.id === undefined || expected.id === row.id)
      const followed = isIt
        ? undefined
        : (follow(row.at, since, row.id, row.to === undefined ? [] : [row.to]) ?? (expected ? undefined : follow(row.at, since)))
      const thing = followed ?? expected ?? new Thing(place)
      const isFollowed = row.leftAt === undefined ? followed !== undefined : pathNow(thing) !== row.leftAt
      return { thing, reply, row, isMoved: false, isFollowed }
    })
    for (const step of found) step.left = step.thing.place
    for (const { row, thing } of found) if (row.at !== row.to) move(thing, undefined)
    for (const step of found.toSorted((one, other) => (one.row.to ?? '').length - (other.row.to ?? '').length)) {
      const { row, thing } = step
      if (row.to !== undefined) {
        step.from = placeOf(row.to, since)
        if (row.at !== row.to) lay(thing, step.from)
        step.isMoved = row.at !== undefined && !isSamePlace(step.from, step.left)
      }
      thing.steps.push(step)
      all[reply].push(step)
    }
  }
  return all
}

export const isSamePlace = <Each>(one: Place<Each> | undefined, other: Place<Each> | undefined): boolean =>
  one?.in === other?.in && one?.name === other?.name

/** Where a thing is on the disk, or would be if it were there. */
export const pathNow = (thing: Thing): string => pathBy(thing, ({ now }) => now)

/** The path of a thing whose place, and those of the folders around it, are given. */
export function pathBy(thing: Thing, placeOf: (thing: Thing) => Place | undefined): string {
  const names: string[] = []
  const seen = new Set<Thing>()
  let each = thing
  for (let place = placeOf(each); place && !seen.has(each); place = placeOf(each)) {
    seen.add(each)
    names.push(place.name)
    each = place.in
  }
  return path.join(each.root, ...names.toReversed())
}
