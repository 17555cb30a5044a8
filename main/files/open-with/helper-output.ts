import type { RunOptions, RunOutcome } from '@tesselwick/shared/program-runner.ts'
import type { z } from 'zod'
import type { SystemProgramsServices } from './system-programs.ts'

/** How the system's own tools are run. */
export const HELPER: RunOptions = { timeoutMs: 15_000 }

/** What a tool printed. A tool that is missing, too slow or failed says nothing about the programs. */
export function printed(outcome: RunOutcome): string {
  if (outcome.code !== 0 || outcome.truncated)
    throw new Error(`The system did not tell its programs: ${outcome.stderr.trim() || 'no answer'}`)
  return outcome.stdout.replace(/^\uFEFF/, '').trim()
}

export const printedJson = <Schema extends z.ZodType>(outcome: RunOutcome, schema: Schema): z.infer<Schema> =>
  schema.parse(JSON.parse(printed(outcome)))

/** Keeps a PNG in base64; null for an empty one. */
export const storeFileOpenIcon = async (png: string, { storeIcon }: Pick<SystemProgramsServices, 'storeIcon'>): Promise<string | null> =>
  png ? storeIcon(Buffer.from(png, 'base64'), 'png') : null
