import { SETUP_STEPS, type SetupRecord, type SetupStep } from '@tesselwick/shared/setup.ts'
import { z } from 'zod'

/** What a workspace's machine folder stores about setup. */
export const SetupRecordSchema = z.object({
  /** When each step was answered. May include steps that only other builds have. */
  answered: z.record(z.string(), z.number()).default({}),
  finishedAt: z.number().optional(),
})
type KeptSetupRecord = z.infer<typeof SetupRecordSchema>

export const isEmptyRecord = ({ answered, finishedAt }: SetupRecord): boolean =>
  finishedAt === undefined && Object.keys(answered).length === 0

const answeredAt = (steps: readonly SetupStep[], now: number) => Object.fromEntries(steps.map((step) => [step, now]))

/** Records an answer. Answering the step to which the person went back ends going back. */
export function answered(record: SetupRecord, step: SetupStep, now: number = Date.now()): SetupRecord {
  const { backTo, ...kept } = record
  return { ...kept, ...(backTo !== step && { backTo }), answered: { ...record.answered, [step]: now } }
}

/** Records that the folder was chosen. A person who brought along a workspace from an earlier build isn't greeted after that. */
export const answeredByPlacing = (record: SetupRecord, now: number = Date.now()): SetupRecord => ({
  ...record,
  answered: { ...record.answered, ...answeredAt(['welcome-back', 'folder'], now) },
})

/** Marks every step as answered, so that signing out months later doesn't bring setup back. */
export const finished = ({ answered: before }: SetupRecord, now: number = Date.now()): KeptSetupRecord => ({
  answered: { ...answeredAt(SETUP_STEPS, now), ...before },
  finishedAt: now,
})
