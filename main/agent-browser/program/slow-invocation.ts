import type { Logger } from '@tesselwick/shared/logger.ts'
import type { StartedProcess } from '@tesselwick/shared/program-runner.ts'
import { logger as appLogger } from '../../base/logger.ts'

/** Longer than the program itself waits for a page. */
export const SLOW_INVOCATION_MS = 30_000

/**
 * Logs a run that takes long, and when it ends. Only the subcommand is logged, since the other words may be text that the agent typed into
 * a page. Call the returned function once the run has settled.
 */
export function watchSlowInvocation(
  subcommand: string | undefined,
  child: StartedProcess,
  logger: Pick<Logger, 'info' | 'warn'> = appLogger,
): () => void {
  const startedAt = Date.now()
  const named = `agent-browser ${subcommand ?? '(no subcommand)'}`
  let exitedAt: number | undefined
  let isTold = false
  child.once('exit', () => (exitedAt = Date.now()))
  const state = () =>
    exitedAt === undefined
      ? `process ${child.pid ?? 'unknown'} is still running`
      : `its process exited ${secondsSince(exitedAt)} ago and its output is still open`
  const timer = setTimeout(() => {
    isTold = true
    logger.warn(`${named} has not finished after ${secondsSince(startedAt)}: ${state()}`)
  }, SLOW_INVOCATION_MS).unref()
  return () => {
    clearTimeout(timer)
    if (isTold) logger.info(`${named} finished after ${secondsSince(startedAt)}`)
  }
}

const secondsSince = (at: number) => `${Math.round((Date.now() - at) / 1000)} s`
