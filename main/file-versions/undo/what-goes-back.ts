import { lstatSync } from 'node:fs'
import path from 'node:path'
import type { StepBack, Unit, Was } from '../noted-versions.ts'
import { FILLED_BY_PROGRAMS } from '../../base/files/filled-by-programs.ts'
import { namesIn, statsAt } from '../places/on-disk.ts'
import { isSameSpot, type Spot } from '../places/spots.ts'
import { unitHash } from '../places/units.ts'
import type { ReplyNotes } from './notes-of-chat.ts'
import { type Content, contentBefore } from './content-before.ts'
import { pathBy, pathNow, type Step, stepsOfReplies, type Thing } from './picture.ts'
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
  /** What it was like before the reply. */
  was?: Was
  /** What the reply did to it. */
  row?: StepBack
  /** There is nothing of it left but what it held. */
  isGone?: boolean
  spot?: Spot<Thing>
}
/** `row`: what the reply did to it. `isThere`: something is at that place. */
export type Staying = { file: string; why: Stays; row?: StepBack; isThere?: boolean }
/** `index` is the number of the reply's notes. */
export type UndoOfReply = { reply: string; index: number; back: Back[]; stay: Staying[]; isUndone: boolean }

type Wanted = Omit<Back, 'file' | 'row' | 'to' | 'thing'> & { isTrashed?: boolean; row: StepBack }
/** What a reply's undo would do, while that is being worked out. */
type Plan = { steps: readonly Step[]; wanted: Map<Thing, Wanted>; stay: Map<Thing, Staying> }

const leave = ({ stay, wanted }: Plan, thing: Thing, why: Stays, row = wanted.get(thing)?.row): void => {
  wanted.delete(thing)
  stay.set(thing, { file: pathNow(thing), why, row, isThere: !thing.isGone })
}
const spotAfter =
  ({ wanted }: Plan) =>
  (thing: Thing): Spot<Thing> | undefined =>
    wanted.get(thing)?.spot ?? thing.now

type Services = { isNever: (place: string) => boolean; read: (file: string) => Promise<Uint8Array> }

/** What of each reply can be undone and what stays, oldest reply first. */
export async function whatGoesBack(
  replies: readonly ReplyNotes[],
  { isNever, read }: Services,
): Promise<{ all: UndoOfReply[]; steps: Step[][] }> {
  const steps = stepsOfReplies(replies)
  const all: UndoOfReply[] = []
  /** Whether something is gone for good that this reply or a later one had removed. */
  let isLost = false
  for (const [index, { isUndone, lost, reply, units }] of Array.from(replies.entries()).toReversed()) {
    const plan = await planOf(steps[index], read)
    isLost ||= lost.length > 0 || plan.stay.values().some(({ row, why }) => why === 'no copy' && isAway(row))
    for (let size = -1; size !== plan.wanted.size;) {
      size = plan.wanted.size
      for (const [thing, { isTrashed }] of plan.wanted)
        if (!isTrashed && isNever(pathBy(thing, spotAfter(plan)))) leave(plan, thing, 'closed')
      leaveBlocked(plan)
      await leaveApart(plan)
      leaveNext(plan, isLost)
      await keepAround(plan)
    }
    const back = Array.from(plan.wanted, ([thing, wanted]) => backOf(thing, wanted, plan))
    const stay = Array.from(plan.stay.values())
    // A repository can hold all that is left of what was in a file, such as in a stash.
    const isNeeded = isLost || stay.some(({ row, why }) => why !== 'already' && (isAway(row) || row?.was?.size !== undefined))
    for (const unit of units) {
      const isLatest = !replies.slice(index + 1).some((later) => later.units.some(({ real }) => real === unit.real))
      const why = !isLatest ? 'later' : (await unitHash(unit.real)) !== unit.left ? 'changed' : isNeeded ? 'commits' : undefined
      if (why) stay.push({ file: unit.real, why, isThere: true })
      else back.push({ file: unit.real, to: unit.real, unit, isFolder: true })
    }
    const told = isUndone ? stay.filter(({ why }) => why !== 'already') : stay
    const isDone = !back.length && !told.length
    if (!isUndone && !lost.length && isDone) continue
    all.unshift({ reply, index, back: back.toSorted(byFile), stay: told.toSorted(byFile), isUndone: isUndone && isDone })
  }
  return { all, steps }
}

const byFile = (one: { file: string }, other: { file: string }) => (one.file < other.file ? -1 : 1)

function backOf(thing: Thing, { isTrashed, row, spot, ...more }: Wanted, plan: Plan): Back {
  const { isGone } = thing
  const to = isTrashed ? null : pathBy(thing, spotAfter(plan))
  return {
    ...more,
    thing,
    spot,
    file: isGone ? (to ?? '') : pathNow(thing),
    to,
    id: spot || isTrashed ? thing.id : undefined,
    was: row.was,
    row,
    isGone,
  }
}

/** Not if it has left the trash since, such as by an undo that was cut off. */
const removalOf = (thing: Thing): Step | undefined => thing.steps.find(({ isFollowed, row }) => row.isRemoved && !isFollowed)
/** Whether a later reply has removed something, or a folder around it. */
const isRemovedSince = (thing: Thing | undefined, reply: number): boolean =>
  thing !== undefined && ((removalOf(thing)?.reply ?? -1) > reply || isRemovedSince(thing.now?.in, reply))

/** What would go back if nothing were in the way. */
async function planOf(steps: readonly Step[], read: Services['read']): Promise<Plan> {
  const plan: Plan = { steps, wanted: new Map(), stay: new Map() }
  for (const step of steps) {
    const { reply, row, thing } = step
    const removal = removalOf(thing)
    // What a later reply has removed comes back for it.
    const comesBack = removal && removal.reply > reply ? removal.from : undefined
    if (isRemovedSince(comesBack ? thing.now?.in : thing, reply) || (comesBack && row.to === undefined)) {
      leave(plan, thing, row.to === undefined ? 'already' : 'later', row)
      continue
    }
    const judged = await judge(step, read)
    if (typeof judged === 'string') {
      leave(plan, thing, judged, row)
      continue
    }
    const why = whyNotMoved(step)
    if (why) leave(plan, thing, why, row)
    plan.wanted.set(thing, { ...judged, ...(comesBack && !judged.spot && { spot: comesBack }) })
  }
  return plan
}

/** Why a thing stays where a reply has moved it: others have moved it since, or later replies have, and their moves have to be undone first. */
function whyNotMoved({ isMoved, reply, thing }: Step): 'later' | 'moved' | undefined {
  const since = isMoved ? thing.steps.filter((each) => each.reply >= reply) : []
  if (since.some(({ from, isFollowed }) => isFollowed && !isSameSpot(from, thing.now))) return 'moved'
  return since.some((later) => later.reply > reply && later.isMoved && !later.row.isRemoved) ? 'later' : undefined
}

async function judge(step: Step, read: (file: string) => Promise<Uint8Array>): Promise<Wanted | Stays> {
  const { from, isFollowed, isMoved, row, thing } = step
  const { isFolder, to, was } = row
  const { isGone } = thing
  if (to === undefined) {
    if (isGone || isFollowed || (isFolder && !thing.stats?.isDirectory())) return 'moved'
    const left =
      row.left &&
      (isFolder
        ? row.left.hash === undefined || row.left.hash === (await unitHash(pathNow(thing), true))
        : (await contentBefore(step, read)) !== 'changed')
    // What only makes sense as a whole goes like a file.
    return left === false ? 'changed' : { isTrashed: true, row, isFolder: isFolder && row.left?.hash === undefined }
  }
  // What the reply removed is gone, and so is what the person has removed since.
  if (isGone && row.at !== undefined) return row.isRemoved ? 'no copy' : 'moved'
  const content = was && was.size !== undefined && was.link === undefined ? await contentBefore(step, read) : undefined
  const stays = whyNotMoved(step)
  const spot = isMoved && !stays && !isSameSpot(from, thing.now) ? from : undefined
  const mode = was && was.size === undefined && !isGone ? was.mode : undefined
  const back = { spot, mode, isFolder, row }
  if (typeof content === 'object') return { ...back, content }
  return !content && (spot || mode !== undefined) ? back : (stays ?? content ?? 'already')
}

/** Leaves what can't come to its place, because something else is there or the folder around it stays in the trash. */
function leaveBlocked(plan: Plan): void {
  const { stay, wanted } = plan
  for (const [thing, { isTrashed, spot: wants }] of wanted) {
    const spot = wants ?? (thing.isGone ? thing.now : undefined)
    if (!spot || isTrashed) continue
    const seen = new Set([thing])
    let around: Thing | undefined = spot.in
    while (around && !seen.has(around) && !(removalOf(around) && !wanted.get(around)?.spot)) {
      seen.add(around)
      around = spotAfter(plan)(around)?.in
    }
    const there = spot.in.known.get(spot.name)
    const leaves = there && wanted.get(there)
    if (around) leave(plan, thing, stay.get(around)?.why === 'taken' ? 'taken' : 'later')
    else if (there !== thing && !leaves?.isTrashed && !leaves?.spot && isTaken(spot)) leave(plan, thing, 'taken')
  }
}

const isTaken = ({ in: folder, name }: Spot<Thing>): boolean => !folder.isGone && statsAt(path.join(pathNow(folder), name)) !== undefined

/** A database has its last changes beside it. */
const BESIDE_DATABASE = /-(?:journal|shm|wal)$/

/** Leaves files of databases if somebody else has written in one of them. */
async function leaveApart(plan: Plan): Promise<void> {
  const { steps, wanted } = plan
  const names = new Map<Thing, ReadonlySet<string>>()
  const touched = new Set(steps.map(({ thing }) => thing))
  for (const [thing, { row }] of wanted) {
    const { isGone, now } = thing
    const { written } = row.left ?? {}
    if (isGone || !now || written === undefined) continue
    const around = names.get(now.in) ?? new Set(await namesIn(pathNow(now.in)))
    names.set(now.in, around)
    const database = now.name.replace(BESIDE_DATABASE, '')
    const isChanged = ['', '-journal', '-shm', '-wal'].some((end) => {
      const name = `${database}${end}`
      if (name === now.name || !around.has(name)) return false
      const other = now.in.known.get(name)
      if (other && (wanted.has(other) || touched.has(other))) return !wanted.has(other)
      return (lstatSync(path.join(pathNow(now.in), name), { throwIfNoEntry: false })?.mtimeMs ?? 0) > written
    })
    if (isChanged) leave(plan, thing, 'changed')
  }
}

/** Whether a reply has removed something that others haven't put back. */
const isAway = (row: StepBack | undefined): boolean => row?.to !== undefined && (row.isRemoved || row.at === undefined)

/** Leaves what is new if something stays away: it can be a copy of that, or its next version, and all that there is of it. */
function leaveNext(plan: Plan, isLost: boolean): void {
  const { stay, wanted } = plan
  const stays = ([thing, { row, why }]: [Thing, Staying]) => !wanted.has(thing) && why !== 'already' && why !== 'moved' && isAway(row)
  if (!isLost && !stay.entries().some(stays)) return
  for (const [thing, { isFolder, isTrashed }] of wanted) if (isTrashed && !isFolder) leave(plan, thing, 'next')
}

/** Takes new folders out of the plan in which something stays, or comes back. */
async function keepAround({ wanted }: Plan): Promise<void> {
  const holders = new Set(Array.from(wanted.values(), ({ spot }) => spot?.in))
  for (const [folder, { isFolder, isTrashed, row }] of wanted) {
    if (!isTrashed || !isFolder) continue
    const at = pathNow(folder)
    if (FILLED_BY_PROGRAMS.has(path.basename(at)) || row.left?.hash !== undefined) continue
    const goes = (name: string) => {
      const inside = folder.known.get(name)
      const of = inside && wanted.get(inside)
      return of?.isTrashed || of?.spot !== undefined
    }
    if (holders.has(folder) || !(await namesIn(at)).every(goes)) wanted.delete(folder)
  }
}
