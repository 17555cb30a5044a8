import { existsSync } from 'node:fs'
import { runProgramNow } from '@tesselwick/shared/processes/start-program.ts'
import { keepLatest } from '../../../../src/shared/keep-latest.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { keepAnswer, probeSandbox } from '../probe.ts'

const SANDBOX_EXEC = '/usr/bin/sandbox-exec'
const COMPILED_KEPT = 32
const COMPILE_TIMEOUT_MS = 10_000

export const seatbeltState = keepAnswer(() =>
  process.platform === 'darwin'
    ? probeSandbox(SANDBOX_EXEC, ['-p', '(version 1)(allow default)', '/usr/bin/true'], () => !existsSync(SANDBOX_EXEC))
    : 'unavailable',
)

/**
 * The command that starts a program under a profile. The app's own launcher takes compiled profiles, which makes each program start faster.
 */
export function underProfile(profile: string, program: string, args: readonly string[]): { file: string; args: string[] } {
  const launcher = getWorkspaceConfig().seatbeltHelperPath
  const compiled = launcher && compiledProfile(launcher, profile)
  return launcher && compiled
    ? { file: launcher, args: ['run', compiled, program, ...args] }
    : { file: SANDBOX_EXEC, args: ['-p', profile, program, ...args] }
}

/** Keyed by profile, with the most recently used last. A profile that couldn't be compiled isn't tried again. */
const known = new Map<string, string | undefined>()

function compiledProfile(launcher: string, profile: string): string | undefined {
  const compiled = known.has(profile) ? known.get(profile) : compile(launcher, profile)
  keepLatest(known, profile, compiled, COMPILED_KEPT)
  return compiled
}

function compile(launcher: string, profile: string): string | undefined {
  const { status, stdout } = runProgramNow(launcher, ['compile'], {
    encoding: 'latin1',
    input: profile,
    stdio: ['pipe', 'pipe', 'ignore'],
    timeout: COMPILE_TIMEOUT_MS,
  })
  return status === 0 && stdout.length > 0 ? Buffer.from(stdout, 'latin1').toString('base64') : undefined
}
