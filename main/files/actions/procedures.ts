import path from 'node:path'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { controlledFolderAccess } from '../../shell/sandbox/controlled-folder-access/controlled-folder-access.ts'
import type { PlaceOp } from '../finder-placing/place-request.ts'
import { PROTECTION_ERRORS, writeOrBlock } from '../write-or-block.ts'
import { createActs } from './acts.ts'
import { createFileActions, sentence } from './file-actions.ts'
import { FileActionError, type FileActionServices } from './services.ts'
import { createUndoFiles, NotUndoneError, type UndoProgress } from './undo/undo-files.ts'
import { isOfTheDisk } from './why-failed.ts'

/** For a path that the app doesn't change. The message is the reason. */
const PROTECTED_ERRORS = { PROTECTED: { message: 'This stays where it is' } } as const

const acting = procedure.errors({
  ...PROTECTED_ERRORS,
  ...PROTECTION_ERRORS,
  CANNOT_PLACE: { message: 'That couldn’t be done' },
})
const undoing = procedure.errors({
  NOTHING_TO_UNDO: { message: 'There is nothing to undo' },
  CANNOT_UNDO: { message: 'That cannot be undone' },
})
/** How long an undo waits for actions that are still under way. */
const UNDO_WAITS_MS = 1000
type ActionErrors = Parameters<Parameters<typeof acting.handler>[0]>[0]['errors']

/** How many things are deleted at the same time. Each of them mostly waits for a disk. */
const TRASHED_AT_ONCE = 8

const ofListed = z.object({ path: z.string(), key: z.string().optional(), chosenAt: z.number().optional() })
const ofOneOfSeveral = ofListed.extend({ act: z.string().optional() })
const identity = z.object({ dev: z.number(), ino: z.string(), born: z.string().optional() })

const PlaceInputSchema = z.object({
  folder: z.string(),
  paths: z.array(z.string()),
  /** What to do with things whose names are taken, by their paths. */
  resolutions: z.record(z.string(), z.enum(['replace', 'keep-both', 'skip'])).optional(),
  numbersInPlace: z.boolean().optional(),
  /** The things that the person agreed to replace, as `clashes` identified them. */
  replacing: z.record(z.string(), identity).optional(),
  forGood: z.boolean().optional(),
})

/** Procedures that change the person's files, under `files`. */
export function createFileActionProcedures(services: FileActionServices) {
  const { unfinished } = services
  const actions = createFileActions(services)
  let undoProgress: UndoProgress = null
  const undo = createUndoFiles(services, (progress) => (undoProgress = progress))
  const underWay = new Set<Promise<unknown>>()
  const inAct = createActs(isForAll)

  /** Waits briefly for running actions. Returns whether all are done. */
  const isAllDone = (): Promise<boolean> =>
    withinTimeout(
      Promise.allSettled(underWay).then(() => true),
      UNDO_WAITS_MS,
      () => false,
    )

  /** Runs an action that writes into a folder, and tells the window why it failed. */
  async function into<Answer>(folder: string, errors: ActionErrors, work: () => Promise<Answer>, act?: PartOfAct): Promise<Answer> {
    const write = () => writeOrBlock(folder, work, services.confirmedBlock)
    const acted = act?.id === undefined ? write() : inAct(act.id, act.atOnce, write)
    underWay.add(acted)
    const outcome = await acted.finally(() => underWay.delete(acted))
    if (outcome.ok) return outcome.value
    if ('blocked' in outcome) throw errors.WINDOWS_PROTECTION({ data: outcome.blocked })
    const { error: cause } = outcome
    // Errors of the disk get a sentence for the person too.
    const error = cause instanceof FileActionError || !codeOf(cause) ? cause : await sentence(cause)
    throw error instanceof FileActionError ? errors[error.code]({ message: error.message, cause: error }) : error
  }

  const placeRoute = (op: PlaceOp) =>
    acting
      .input(PlaceInputSchema)
      .handler(({ errors, input: { resolutions, ...asked } }) =>
        into(asked.folder, errors, () => actions.placeInto({ op, ...asked, ...(resolutions && { answers: resolutions }) })),
      )

  return {
    rename: acting
      .input(ofListed.extend({ name: z.string() }))
      .handler(({ errors, input }) => into(path.dirname(input.path), errors, () => actions.rename(input))),
    duplicate: acting
      .input(ofOneOfSeveral)
      // One after the other, because each looks for a free name.
      .handler(({ errors, input }) => into(path.dirname(input.path), errors, () => actions.duplicate(input), { id: input.act, atOnce: 1 })),
    newFolder: acting
      .input(z.object({ folder: z.string(), name: z.string().optional() }))
      .handler(({ errors, input }) => into(input.folder, errors, () => actions.newFolder(input))),
    trash: acting.input(ofOneOfSeveral).handler(({ errors, input }) =>
      unfinished.add(
        into(path.dirname(input.path), errors, () => actions.trash(input), { id: input.act, atOnce: TRASHED_AT_ONCE }),
        [input.path],
      ),
    ),
    deleteForGood: acting.input(z.object({ path: z.string() })).handler(({ errors, input }) =>
      unfinished.add(
        into(path.dirname(input.path), errors, () => actions.deleteForGood(input)),
        [input.path],
      ),
    ),
    placesNow: acting
      .input(z.object({ things: z.array(ofListed).min(1) }))
      .handler(({ errors, input: { things } }) => into(path.dirname(things[0].path), errors, () => actions.placesNow(things))),
    /** Called before a copy or a move, so that the person can decide on each thing before anything is touched. */
    clashes: acting
      .input(z.object({ op: z.enum(['copy', 'move']), folder: z.string(), paths: z.array(z.string()) }))
      .handler(({ errors, input }) => into(input.folder, errors, () => actions.clashes(input))),
    copyInto: placeRoute('copy'),
    moveInto: placeRoute('move'),
    allowThroughProtection: procedure
      .input(z.object({ programs: z.array(z.string()).min(1) }))
      .handler(async ({ input }) => ({ outcome: await controlledFolderAccess.allowThroughProtection(input.programs) })),
    undoProgress: procedure.handler(() => undoProgress),
    undo: undoing.input(z.object({ journalId: z.string().optional() }).optional()).handler(async ({ errors, input }) => {
      // The undo keys mean the last action, and never the one before a copy that is still running.
      if (input?.journalId === undefined && !(await isAllDone()))
        throw errors.CANNOT_UNDO({ message: 'Your last action is still in progress. Undo it once it’s done.' })
      try {
        return await undo(input)
      } catch (error) {
        if (!(error instanceof NotUndoneError)) throw error
        throw errors[error.code]({ ...(error.message && { message: error.message }), cause: error })
      }
    }),
  }
}

type PartOfAct = { id: string | undefined; atOnce: number }

/** Whether the whole disk refuses, or Windows protects the folder. An unexpected error may also affect everything. */
function isForAll(outcome: Awaited<ReturnType<typeof writeOrBlock>>): boolean {
  if (outcome.ok) return false
  if ('blocked' in outcome) return true
  const { error } = outcome
  return error instanceof FileActionError ? error.code === 'STORAGE_ERROR' : !codeOf(error) || isOfTheDisk(error)
}
