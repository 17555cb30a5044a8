import { findProgram, runProgramNow } from '@tesselwick/shared/processes/start-program.ts'
import { closedUserNamespaces } from '@tesselwick/shared/processes/user-namespaces.ts'
import { runProgram } from '../../../base/run-program.ts'
import { keepAnswer, probeSandbox } from '../probe.ts'
import { ISOLATION, type BubblewrapFeatures } from './arguments.ts'

let found: string | undefined

/** Looked up once, and never where an agent could have put another one. */
export const bubblewrap = (): string =>
  (found ??= findProgram('bwrap', ['/usr/bin', '/bin', process.env['PATH']].join(':'))) ?? '/usr/bin/bwrap'

const PROBE = [...ISOLATION, '--ro-bind', '/', '/', '--proc', '/proc', '--dev', '/dev', 'true']

export const bubblewrapState = keepAnswer(() =>
  process.platform === 'linux' ? probeSandbox(bubblewrap(), PROBE, () => closedUserNamespaces() !== undefined) : 'unavailable',
)

/** Finds out while nobody waits for it that the sandbox works, as it does nearly everywhere. */
export async function checkBubblewrapAhead(run = runProgram): Promise<void> {
  if (process.platform !== 'linux') return
  const { code } = await run(bubblewrap(), PROBE, { timeoutMs: AHEAD_TIMEOUT_MS })
  if (code === 0) bubblewrapState.learn('works')
}
const AHEAD_TIMEOUT_MS = 10_000

let features: BubblewrapFeatures | undefined

/** Read from the program's help text, because distributions add newer features to older versions. */
export function bubblewrapFeatures(): BubblewrapFeatures {
  if (features) return features
  const help = runProgramNow(bubblewrap(), ['--help']).stdout ?? ''
  features = { bindsDescriptors: help.includes('--ro-bind-fd'), endsNesting: help.includes('--disable-userns') }
  return features
}

export const isBubblewrapInstalled = (): boolean => runProgramNow(bubblewrap(), ['--version'], { stdio: 'ignore' }).status === 0
