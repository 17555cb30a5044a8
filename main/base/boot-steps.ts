import { logger } from './logger.ts'

type BootStep = { name: string; durationMs: number; failed: boolean }

/** The steps of this launch so far, in the order in which they ended. */
export const bootSteps: BootStep[] = []

/** Runs a step of the launch and records how long it took. Returns its result or throws its error. */
export async function timeBootStep<Answer>(name: string, step: () => Answer | Promise<Answer>): Promise<Answer> {
  const ended = startStep(name)
  try {
    const answer = await step()
    ended(false)
    return answer
  } catch (error) {
    ended(true)
    throw error
  }
}

/** Like `timeBootStep`, for a synchronous step. */
export function timeBootStepSync<Answer>(name: string, step: () => Answer): Answer {
  const ended = startStep(name)
  try {
    const answer = step()
    ended(false)
    return answer
  } catch (error) {
    ended(true)
    throw error
  }
}

function startStep(name: string) {
  const startedAt = performance.now()
  return (failed: boolean) => {
    const durationMs = Math.round(performance.now() - startedAt)
    bootSteps.push({ name, durationMs, failed })
    logger.scope('boot').info(`${name} ${failed ? 'failed after' : 'took'} ${durationMs} ms`)
  }
}
