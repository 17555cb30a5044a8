import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { logger } from '../../base/logger.ts'

/** `failed`: the probe gave no answer, so it is asked again by the next program. */
export type SandboxState = 'works' | 'unavailable' | 'failed'

const PROBE_TIMEOUT_MS = 10_000
const log = logger.scope('sandbox')
const warned = new Set<string>()

/** Whether a sandbox can be made here. `isImpossible` tells from the system's settings why a probe could only fail. */
export function probeSandbox(program: string, args: readonly string[], isImpossible: () => boolean): SandboxState {
  const { error, signal, status, stderr } = spawnSync(program, args, {
    encoding: 'utf8',
    stdio: ['ignore', 'ignore', 'pipe'],
    timeout: PROBE_TIMEOUT_MS,
  })
  if (status === 0) return 'works'
  if (codeOf(error) === 'ENOENT') return 'unavailable'
  if (status !== null && isImpossible()) return 'unavailable'
  const reason = codeOf(error) ?? signal ?? `exit ${status}`
  const words = `The native sandbox probe (${path.basename(program)}) gave no answer: ${reason} ${stderr ?? ''}`.trim()
  // It is asked again by each program, and whenever the person looks at what the app says of it.
  if (!warned.has(words)) log.warn(words)
  warned.add(words)
  return 'failed'
}

/** Keeps an answer for the rest of the process, and asks again as long as there is none. */
export function keepAnswer(probe: () => SandboxState): () => SandboxState {
  let known: SandboxState | undefined
  return () => {
    if (known) return known
    const state = probe()
    if (state !== 'failed') known = state
    return state
  }
}
