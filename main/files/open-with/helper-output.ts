import type { RunOptions, RunOutcome } from '@tesselwick/shared/program-runner.ts'
import type { z } from 'zod'
import type { SystemProgramsServices } from './system-programs.ts'

/** Options for running the system's own tools. */
export const HELPER: RunOptions = { timeoutMs: 15_000 }

/** What a tool printed. Throws if the tool is missing, too slow or failed, since that says nothing about the programs. */
export function printed(outcome: RunOutcome): string {
  if (outcome.code !== 0 || outcome.truncated)
    throw new Error(`The system did not tell its programs: ${outcome.stderr.trim() || 'no answer'}`)
  return outcome.stdout.replace(/^\uFEFF/, '').trim()
}

export const printedJson = <Schema extends z.ZodType>(outcome: RunOutcome, schema: Schema): z.infer<Schema> =>
  schema.parse(JSON.parse(printed(outcome)))

/** Stores a base64 PNG; null if it is empty. */
export const storeFileOpenIcon = async (png: string, { storeIcon }: Pick<SystemProgramsServices, 'storeIcon'>): Promise<string | null> =>
  png ? storeIcon(Buffer.from(png, 'base64'), 'png') : null
