import { SETUP_STEPS, type SetupRecord, type SetupStep } from '@tesselwick/shared/setup.ts'
import { z } from 'zod'

/** What a workspace's machine folder keeps of setup. */
export const SetupRecordSchema = z.object({
  /** When each step was answered; also steps that only other builds have. */
  answered: z.record(z.string(), z.number()).default({}),
  finishedAt: z.number().optional(),
})
type KeptSetupRecord = z.infer<typeof SetupRecordSchema>

export const isEmptyRecord = ({ answered, finishedAt }: SetupRecord): boolean =>
  finishedAt === undefined && Object.keys(answered).length === 0

const answeredAt = (steps: readonly SetupStep[], now: number) => Object.fromEntries(steps.map((step) => [step, now]))

/** Going back ends where its step is answered again. */
export function answered(record: SetupRecord, step: SetupStep, now: number = Date.now()): SetupRecord {
  const { backTo, ...kept } = record
  return { ...kept, ...(backTo !== step && { backTo }), answered: { ...record.answered, [step]: now } }
}

/** The folder was found. Whoever brought a workspace of earlier builds along is not greeted after that. */
export const answeredByPlacing = (record: SetupRecord, now: number = Date.now()): SetupRecord => ({
  ...record,
  answered: { ...record.answered, ...answeredAt(['welcome-back', 'folder'], now) },
})

/** Every step of this build counts as answered: a log-out months later raises none. */
export const finished = ({ answered: before }: SetupRecord, now: number = Date.now()): KeptSetupRecord => ({
  answered: { ...answeredAt(SETUP_STEPS, now), ...before },
  finishedAt: now,
})
