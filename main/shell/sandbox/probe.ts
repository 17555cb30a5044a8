import path from 'node:path'
import { runProgramNow } from '@tesselwick/shared/processes/start-program.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { logger } from '../../base/logger.ts'

/** `failed` means that the check gave no answer. The next program repeats it. */
export type SandboxState = 'works' | 'unavailable' | 'failed'

const PROBE_TIMEOUT_MS = 10_000
const log = logger.scope('sandbox')
const warned = new Set<string>()

/** Whether a sandbox can be created here. `isImpossible` checks the system's settings for a reason why it can't. */
export function probeSandbox(program: string, args: readonly string[], isImpossible: () => boolean): SandboxState {
  const { error, signal, status, stderr } = runProgramNow(program, args, {
    stdio: ['ignore', 'ignore', 'pipe'],
    timeout: PROBE_TIMEOUT_MS,
  })
  if (status === 0) return 'works'
  if (codeOf(error) === 'ENOENT') return 'unavailable'
  if (status !== null && isImpossible()) return 'unavailable'
  const reason = codeOf(error) ?? signal ?? `exit ${status}`
  const words = `The native sandbox probe (${path.basename(program)}) gave no answer: ${reason} ${stderr ?? ''}`.trim()
  // Log each message only once. The check is repeated for each program, and whenever the person opens the screen that shows the result.
  if (!warned.has(words)) log.warn(words)
  warned.add(words)
  return 'failed'
}

/**
 * Remembers the result for the rest of the process. Repeats the check as long as it gives no answer. The check holds up the whole process,
 * so `learn` takes a result that was found without.
 */
export function keepAnswer(probe: () => SandboxState): (() => SandboxState) & { learn: (state: SandboxState) => SandboxState } {
  let known: SandboxState | undefined
  const learn = (state: SandboxState) => {
    if (state !== 'failed') known = state
    return state
  }
  return Object.assign(() => known ?? learn(probe()), { learn })
}
