import { lstatSync } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import type { StepBack, Unit, Was } from '../noted-versions.ts'
import { FILLED_BY_PROGRAMS, namesIn } from '../places/on-disk.ts'
import { unitHash } from '../places/units.ts'
import type { ReplyNotes } from './notes-of-chat.ts'
import { type Content, contentBefore } from './content-before.ts'
import { pathBy, pathNow, type Place, type Step, stepsOfReplies, type Thing } from './picture.ts'
import type { Stays } from './stays-words.ts'

/** Something that goes back with a reply's changes. */
export type Back = {
  thing?: Thing
  /** Where it is now. */
  file: string
  /** Where it goes; null for the trash, since nothing was there before. */
  to: string | null
  /** What it gets, if that changes. */
  content?: Content
  /** What it takes to undo all changes in a repository. */
  unit?: Unit
  /** The permissions that it gets, if nothing else changes. */
  mode?: number
  /** Set if the thing moves or goes to the trash. Otherwise only its content changes, wherever it is by then. */
  id?: string
  isFolder?: boolean
  /** Where it was, if it is gone. */
  was?: string
  /** What the reply found. */
  found?: Was
  place?: Place
}
/** `row`: what the reply did to it. `isThere`: something is at that place. */
export type Staying = { file: string; why: Stays; row?: StepBack; isThere?: boolean }
/** `index` is the number of the reply's notes. */
export type UndoOfReply = { reply: string; index: number; back: Back[]; stay: Staying[]; isUndone: boolean }

type Wanted = Omit<Back, 'file' | 'to' | 'thing'> & { isTrashed?: boolean; row: StepBack }

/** What of each reply can be undone and what stays, oldest reply first. */
export async function whatGoesBack(
  replies: readonly ReplyNotes[],
  { isNever, read }: { isNever: (place: string) => boolean; read: (file: string) => Promise<Uint8Array> },
): Promise<{ all: UndoOfReply[]; steps: Step[][] }> {
  const steps = stepsOfReplies(replies)
  const removedBy = new Map(steps.flat().flatMap((step) => (step.row.isRemoved ? [[step.thing, step]] : [])))
  const all = await fewAtOnce(
    Array.from(replies.entries()),
    1,
    async ([index, { isUndone, lost, reply, units }]): Promise<UndoOfReply | undefined> => {
      const stay: Staying[] = []
      const wanted = new Map<Thing, Wanted>()
      const stays = (thing: Thing, row: StepBack, why: Stays) => {
        stay.push({ file: pathNow(thing), why, row, isThere: !thing.isGone })
      }
      /** Whether a later reply has removed something, or a folder around it. */
      const isRemovedSince = (thing: Thing | undefined): boolean =>
        thing !== undefined && ((removedBy.get(thing)?.reply ?? -1) > index || isRemovedSince(thing.now?.in))

      for (const step of steps[index]) {
        const { row, thing } = step
        const removed = removedBy.get(thing)
        const isRemoved = (removed?.reply ?? -1) > index
        if (isRemovedSince(isRemoved ? thing.now?.in : thing) || (isRemoved && row.to === undefined)) {
          stays(thing, row, row.to === undefined ? 'already' : 'later')
          continue
        }
        const judged = await judge(step, read)
        if (typeof judged === 'string') stays(thing, row, judged)
        else {
          // What a later reply has removed comes back for it.
          wanted.set(thing, { ...judged, ...(isRemoved && !judged.place && { place: removed?.from }) })
          if (judged.content?.isPartly) stays(thing, row, 'changed')
          if (isMovedAgain(step)) stays(thing, row, 'later')
        }
      }
      const reasons = new Map<Thing, Stays>()
      for (let size = -1; size !== wanted.size;) {
        size = wanted.size
        for (const [thing, why] of blocked(wanted, removedBy, reasons)) {
          const { row } = wanted.get(thing)!
          wanted.delete(thing)
          reasons.set(thing, why)
          stays(thing, row, why)
        }
        for (const thing of await apart(wanted, steps[index])) {
          const { row } = wanted.get(thing)!
          wanted.delete(thing)
          stays(thing, row, 'changed')
        }
        await keepAround(wanted)
      }
      const placeAfter = (thing: Thing) => wanted.get(thing)?.place ?? thing.now
      for (const [thing, { isTrashed, row }] of Array.from(wanted)) {
        if (isTrashed || !isNever(pathBy(thing, placeAfter))) continue
        wanted.delete(thing)
        stays(thing, row, 'closed')
      }
      const back = Array.from(wanted, ([thing, { isTrashed, place, row, ...more }]): Back => {
        const to = isTrashed ? null : pathBy(thing, placeAfter)
        const { isGone } = thing
        return {
          thing,
          ...(place && { place }),
          file: isGone ? (to ?? '') : pathNow(thing),
          to,
          ...((place || isTrashed) && !isGone && { id: thing.id }),
          ...(isGone && { was: row.to }),
          found: row.was,
          ...more,
        }
      })
      for (const unit of units) {
        const isLatest = !replies.slice(index + 1).some((later) => later.units.some(({ real }) => real === unit.real))
        const why = !isLatest ? 'later' : (await unitHash(unit.real)) === unit.left ? undefined : 'changed'
        if (why) stay.push({ file: unit.real, why, isThere: true })
        else back.push({ file: unit.real, to: unit.real, unit, isFolder: true })
      }
      const told = isUndone ? stay.filter(({ why }) => why !== 'already') : stay
      if (!isUndone && !lost.length && !back.length && !told.length) return undefined
      const inOrder = (one: { file: string }, other: { file: string }) => (one.file < other.file ? -1 : 1)
      return {
        reply,
        index,
        back: back.toSorted(inOrder),
        stay: told.toSorted(inOrder),
        isUndone: isUndone && !back.length && !told.length,
      }
    },
  )
  return { all: all.filter((each) => each !== undefined), steps }
}

/** Later moves stay, so this one has to wait until they are undone. */
const isMovedAgain = ({ isMoved, reply, thing }: Step): boolean =>
  isMoved && thing.steps.some((later) => later.reply > reply && later.isMoved && !later.row.isRemoved)

async function judge(step: Step, read: (file: string) => Promise<Uint8Array>): Promise<Wanted | Stays> {
  const { from, isFollowed, isMoved, row, thing } = step
  const { isFolder, to, was } = row
  const { isGone } = thing
  if (to === undefined) {
    if (isGone || isFollowed) return 'moved'
    const left =
      row.left &&
      (isFolder
        ? row.left.hash === undefined || row.left.hash === (await unitHash(pathNow(thing), true))
        : (await contentBefore(step, read)) !== 'changed')
    // What only makes sense as a whole goes like a file.
    return left === false ? 'changed' : { isTrashed: true, row, ...(isFolder && row.left?.hash === undefined && { isFolder }) }
  }
  // What the reply removed is gone, and so is what the person has removed since.
  if (isGone && row.at !== undefined) return row.isRemoved ? 'no copy' : 'moved'
  const content = was && was.size !== undefined && was.link === undefined ? await contentBefore(step, read) : undefined
  const isWaiting = isMovedAgain(step)
  const place = isMoved && !isWaiting ? from : undefined
  const mode = was && was.size === undefined && !isGone ? was.mode : undefined
  const back = { ...(place && { place }), ...(mode !== undefined && { mode }), ...(isFolder && { isFolder }), row }
  if (typeof content === 'object') return { ...back, content }
  if (place || mode !== undefined) return back
  return isWaiting ? 'later' : (content ?? (isFollowed ? 'moved' : 'already'))
}

/** What can't come to its place, and why. */
function blocked(
  wanted: ReadonlyMap<Thing, Wanted>,
  removedBy: ReadonlyMap<Thing, Step>,
  before: ReadonlyMap<Thing, Stays>,
): Map<Thing, Stays> {
  const all = new Map<Thing, Stays>()
  const placeAfter = (thing: Thing) => wanted.get(thing)?.place ?? thing.now
  for (const [thing, { place: wants, isTrashed }] of wanted) {
    const place = wants ?? (thing.isGone ? thing.now : undefined)
    if (!place || isTrashed) continue
    const seen = new Set([thing])
    for (let around: Thing | undefined = place.in; around; around = placeAfter(around)?.in) {
      if (seen.has(around) || (removedBy.has(around) && !wanted.get(around)?.place)) {
        all.set(thing, before.get(around) ?? 'later')
        break
      }
      seen.add(around)
    }
    const holder = all.has(thing) || !place.in.stats ? undefined : path.join(pathNow(place.in), place.name)
    if (holder === undefined || !lstatSync(holder, { throwIfNoEntry: false })) continue
    const there = place.in.known.get(place.name)
    const leaves = there && wanted.get(there)
    if (there !== thing && !leaves?.isTrashed && !leaves?.place) all.set(thing, 'taken')
  }
  return all
}

/** A database has its last changes beside it. */
const BESIDE_DATABASE = /-(?:journal|shm|wal)$/

/** Files of databases that can't go back, because somebody else has written in one of them. */
async function apart(wanted: ReadonlyMap<Thing, Wanted>, own: readonly Step[]): Promise<Thing[]> {
  const names = new Map<Thing, ReadonlySet<string>>()
  const touched = new Set(own.map(({ thing }) => thing))
  const found: Thing[] = []
  for (const [thing, { row }] of wanted) {
    const { now } = thing
    if (!now || row.left?.written === undefined) continue
    const around = names.get(now.in) ?? new Set(await namesIn(pathNow(now.in)))
    names.set(now.in, around)
    const database = now.name.replace(BESIDE_DATABASE, '')
    const others = ['', '-journal', '-shm', '-wal']
      .map((end) => `${database}${end}`)
      .filter((name) => name !== now.name && around.has(name))
    const isChanged = others.some((name) => {
      const other = now.in.known.get(name)
      if (other && (wanted.has(other) || touched.has(other))) return !wanted.has(other)
      return (lstatSync(path.join(pathNow(now.in), name), { throwIfNoEntry: false })?.mtimeMs ?? 0) > (row.left?.written ?? 0)
    })
    if (isChanged) found.push(thing)
  }
  return found
}

/** Takes new folders out of `wanted` in which something stays, or comes back. */
async function keepAround(wanted: Map<Thing, Wanted>): Promise<void> {
  const holders = new Set(Array.from(wanted.values(), ({ place }) => place?.in))
  for (const [folder, { isFolder, isTrashed }] of Array.from(wanted)) {
    if (!isTrashed || !isFolder) continue
    const at = pathNow(folder)
    if (FILLED_BY_PROGRAMS.has(path.basename(at)) || wanted.get(folder)?.row.left?.hash !== undefined) continue
    const goes = (name: string) => {
      const inside = folder.known.get(name)
      const of = inside && wanted.get(inside)
      return of?.isTrashed || of?.place !== undefined
    }
    if (holders.has(folder) || !(await namesIn(at)).every(goes)) wanted.delete(folder)
  }
}
