import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { DISK_STATES } from '@tesselwick/shared/system-errors.ts'
import { codeOf, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { renameExclusive, type ExclusiveRename } from '../actions/exclusive-rename/exclusive-rename.ts'
import { identityOf, isSameFileIdentity, type FileIdentity } from '../../base/files/identity.ts'
import type { FileAction, MadeThing, MovedThing } from '../actions/journal.ts'
import type { Trashed } from '../actions/trash/trashed.ts'
import { moving } from '../../base/files/moves.ts'
import { atPersonsPlace } from '../../permissions/places/persons-place.ts'
import { isOfTheDisk, namesOf, whyFailed, WordedFailure } from '../actions/why-failed.ts'
import { whyNameRefused } from './disk-names.ts'
import { flushCopies } from './flush-copies.ts'
import { removeStaging, type Leftovers } from './leftovers.ts'
import type { PlaceStep } from './plan.ts'
import type { PlaceOp } from './place-request.ts'
import { workOnTree } from './tree-work.ts'
import type { LeftBehind, Measure } from './trees.ts'

export type Placed = { from: string; how: 'copied' | 'moved'; path: string; replaced: boolean }
type Skipped = { source: string; why: Extract<PlaceStep, { step: 'skip' }>['why'] }

export type PlaceOutcome = {
  placed: Placed[]
  skipped: Skipped[]
  /** What was replaced, and where it is in the trash if that is known. */
  trashed: { from: string; inTrash: string | null }[]
  /** Why some things were not placed, and where that left them. */
  failure: string | null
  /** What was left out of the copies, and why. */
  stayed: string | null
  /** What wasn't placed because the thing that it would replace can't go to a trash. The person may agree to have that deleted for good. */
  withoutTrash: string[]
  /** The action that undoes everything. */
  journal?: FileAction
}

/**
 * Moves a thing away to make room. `putBack` restores it if the new thing doesn't get its name. `deleteNow` is there if the thing isn't in the
 * trash: call it once the new one is in place.
 */
export type TrashReplaced = (
  at: string,
) => Promise<{ inTrash: string | null; putBack: () => Promise<void>; deleteNow?: () => Promise<void> }>

export type PlaceOperations = {
  copy(from: string, to: string): Promise<LeftBehind[]>
  flush(made: readonly MadeThing[]): Promise<void>
  identity(at: string): Promise<FileIdentity | null>
  measure(at: string, without?: readonly LeftBehind[]): Promise<Measure>
  place: ExclusiveRename
  removeStaging(at: string): Promise<void>
  leftovers: Leftovers
  trash: TrashReplaced
}

export const fileSystemOps = (leftovers: Leftovers, trash: TrashReplaced): PlaceOperations => ({
  copy: (from, to) =>
    atPersonsPlace(from, (source) =>
      atPersonsPlace(to, (target) =>
        moving({ from: source.real, to: target.real, kind: 'copied', by: 'person' }, () =>
          workOnTree('copy', { from: source.at, to: target.at }),
        ),
      ),
    ),
  flush: flushCopies,
  identity: identityOf,
  measure: (at, without) => workOnTree('measure', { at, without }),
  place: renameExclusive,
  removeStaging,
  leftovers,
  trash,
})

/** Where a thing got its name, and what had that name before. */
type Settled = { path: string; replaced?: Trashed }
type DoingStep = Extract<PlaceStep, { step: 'copy' | 'move' }>
type Refused = { step: Exclude<PlaceStep, { step: 'skip' }>; why: string }

/** Carries the steps out in order. If one fails, the others still run, unless the whole disk fails. */
export async function executePlacing(op: PlaceOp, steps: readonly PlaceStep[], ops: PlaceOperations): Promise<PlaceOutcome> {
  const outcome: PlaceOutcome = { placed: [], skipped: [], trashed: [], failure: null, stayed: null, withoutTrash: [] }
  const left: LeftBehind[] = []
  const [made, moved]: [MadeThing[], MovedThing[]] = [[], []]
  const refused: Refused[] = []
  /** Where copies are made. All are recorded at once, since each write of the record waits for the disk. */
  const recorded = new Set(steps.flatMap((step) => (step.step === 'copy' ? [step.staging] : [])))
  ops.leftovers.add(...Array.from(recorded, stagingAt))

  /** Gives a thing its final name and returns its path. Whatever has the name is moved away first, if the person agreed to that. */
  async function settle(thing: string, { replaces, targets }: DoingStep): Promise<Settled | 'changed'> {
    const there = replaces && (await ops.identity(targets[0]))
    if (!there) return { path: await placeAtFirstFree(thing, targets, ops.place) }
    if (!isSameFileIdentity(there, replaces)) return 'changed'
    const { deleteNow, inTrash, putBack } = await ops.trash(targets[0]).catch(async (error: unknown) => {
      throw new WordedFailure(`the one that is there can’t be replaced: ${await whyFailed(error, targets[0])}`, { cause: error })
    })
    try {
      await ops.place(thing, targets[0])
    } catch (error) {
      await putBack().catch(() => outcome.trashed.push({ from: targets[0], inTrash }))
      throw error
    }
    outcome.trashed.push({ from: targets[0], inTrash })
    await deleteNow?.()
    const isDeleted = deleteNow !== undefined
    return { path: targets[0], replaced: { from: targets[0], identity: there, trashed: inTrash, ...(isDeleted && { isDeleted }) } }
  }

  async function copy(step: DoingStep) {
    try {
      const leftHere = await ops.copy(step.source, step.staging)
      const [copied, asked] = [await ops.measure(step.staging), await ops.measure(step.source, leftHere)]
      if (!isWhole(copied, asked)) throw new Error('something in it changed in the meantime')
      const identity = await ops.identity(step.staging)
      if (!identity) throw new Error('something else removed its copy')
      const settled = await settle(step.staging, step)
      if (settled === 'changed') return skip(step)
      outcome.placed.push(placedAs('copied', step, settled))
      made.push({ ...settled, identity, holds: copied })
      left.push(...leftHere)
    } finally {
      // If the copy got its name, nothing is left here. What can't be removed now may be on a disk that was unplugged.
      await ops.removeStaging(step.staging).catch(() => {
        recorded.delete(step.staging)
        ops.leftovers.giveUp(step.staging)
      })
    }
  }

  async function move(step: DoingStep) {
    const identity = await ops.identity(step.source)
    if (!identity) return skip(step)
    try {
      const settled = await settle(step.source, step)
      if (settled === 'changed') return skip(step)
      outcome.placed.push(placedAs('moved', step, settled))
      const { path: to, ...replacing } = settled
      moved.push({ from: step.source, to, identity, name: path.basename(to), ...replacing })
    } catch (error) {
      if (codeOf(error) !== 'EXDEV') throw error
      // The two places only looked like one disk.
      recorded.add(step.staging)
      ops.leftovers.add(stagingAt(step.staging))
      await copy(step)
    }
  }

  const skip = ({ source }: DoingStep) => void outcome.skipped.push({ source, why: 'changed' })

  for (const step of steps) {
    if (step.step === 'skip') {
      outcome.skipped.push({ source: step.source, why: step.why })
      continue
    }
    try {
      if (step.step === 'refuse') throw step.error
      await (step.step === 'copy' ? copy(step) : move(step))
    } catch (error) {
      if (noTrashIn(error)) {
        outcome.withoutTrash.push(step.source)
        continue
      }
      refused.push({ step, why: await whyNotPlaced(error, step) })
      if (isOfTheDisk(error)) break
    }
  }
  // Once at the end, since each flush waits for the disk.
  const why = made.length
    ? await ops.flush(made).then(
        () => undefined,
        (error: unknown) => whyFailed(error, made[0].path),
      )
    : undefined
  if (refused.length) outcome.failure = failureOf(op, refused, outcome)
  if (why) outcome.failure = `${outcome.failure ? `${outcome.failure} ` : ''}The disk may lack some of what was copied: ${why}.`
  if (left.length) outcome.stayed = await stayedOf(left)
  ops.leftovers.remove(...recorded)
  if (outcome.placed.length) outcome.journal = op === 'copy' ? { kind: 'copy', made } : { kind: 'move', moved, made }
  return outcome
}

async function whyNotPlaced(error: unknown, step: Refused['step']): Promise<string> {
  if (step.step === 'refuse') return whyFailed(error, step.source, 'read')
  const folder = path.dirname(step.targets[0])
  const isThere = await identityOf(`${folder}${path.sep}.`).catch(() => null)
  if (!isThere) return `“${path.basename(folder)}” is no longer there`
  const unfit = isOfTheDisk(error) ? undefined : whyNameRefused(folder, path.basename(step.targets[0]))
  if (unfit) return unfit
  const { path: at } = error as NodeJS.ErrnoException
  if (codeOf(error) === 'EIO' && at && isAtOrIn(step.staging, at)) return `the disk of “${path.basename(folder)}” ${DISK_STATES.failing}`
  return whyFailed(error, step.source, step.step === 'move' ? 'change' : 'read')
}

const placedAs = (how: Placed['how'], { source }: DoingStep, { path: at, replaced }: Settled): Placed => ({
  from: source,
  how,
  path: at,
  replaced: replaced !== undefined && !replaced.isDeleted,
})

const stagingAt = (at: string) => ({ identity: null, kind: 'staging' as const, path: at })

async function placeAtFirstFree(thing: string, [target, ...others]: string[], place: ExclusiveRename): Promise<string> {
  try {
    await place(thing, target)
    return target
  } catch (error) {
    if (codeOf(error) !== 'EEXIST' || !others.length) throw error
    return placeAtFirstFree(thing, others, place)
  }
}

/** Files are compared one by one while they are copied, since some are written all the time. */
const isWhole = (copy: Measure, source: Measure) =>
  copy.files === source.files && copy.folders === source.folders && copy.links === source.links

const OR = new Intl.ListFormat('en', { type: 'disjunction' })
const AND = new Intl.ListFormat('en')

function failureOf(op: PlaceOp, refused: readonly Refused[], { placed, trashed }: PlaceOutcome): string {
  const sentences = Array.from(
    Map.groupBy(refused, ({ why }) => why),
    ([why, [first, ...others]]) => {
      const rest = others.length ? ` Nor could ${OR.format(namesOf(others.map(nameOf)))}.` : ''
      return `“${nameOf(first)}” couldn’t be ${op === 'copy' || first.step.step === 'copy' ? 'copied' : 'moved'}: ${why}.${rest}`
    },
  )
  const isGone = ({ step }: Refused) => 'targets' in step && trashed.some(({ from }) => from === step.targets[0])
  if (refused.some(isGone)) sentences.push('The item it was going to replace is in the Trash.')
  if (placed.length)
    sentences.push(placed.length === 1 ? 'One other is in its new place.' : `${placed.length} others are in their new place.`)
  return sentences.join(' ')
}

/** Names what stayed behind, for each reason. */
async function stayedOf(left: readonly LeftBehind[]): Promise<string> {
  const sentences = Array.from(
    Map.groupBy(left, ({ code, why }) => why ?? code),
    async ([, [first, ...others]]) => {
      const why = first.why ?? (await whyFailed(withCode(first.code, 'left behind'), '', 'read'))
      const rest = others.length ? ` So did ${AND.format(namesOf(others.map(({ name }) => name)))}.` : ''
      return `“${first.name}” stayed behind: ${why}.${rest}`
    },
  )
  return (await Promise.all(sentences)).join(' ')
}

const nameOf = ({ step: { source } }: Refused) => path.basename(source)
