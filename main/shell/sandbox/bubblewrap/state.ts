import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { closedUserNamespaces } from '@tesselwick/shared/processes/user-namespaces.ts'
import { runProgram } from '../../../base/run-program.ts'
import { keepAnswer, probeSandbox } from '../probe.ts'
import { ISOLATION, type BubblewrapFeatures } from './arguments.ts'

/** Looked up once, and never on the PATH given to a program, where the agent could have put another one. */
export const BUBBLEWRAP =
  ['/usr/bin', '/bin', ...(process.env['PATH'] ?? '').split(path.delimiter)]
    .filter((folder) => path.isAbsolute(folder))
    .map((folder) => path.join(folder, 'bwrap'))
    .find((file) => existsSync(file)) ?? '/usr/bin/bwrap'

const PROBE = [...ISOLATION, '--ro-bind', '/', '/', '--proc', '/proc', '--dev', '/dev', 'true']

export const bubblewrapState = keepAnswer(() =>
  process.platform === 'linux' ? probeSandbox(BUBBLEWRAP, PROBE, () => closedUserNamespaces() !== undefined) : 'unavailable',
)

/** Finds out while nobody waits for it that the sandbox works, as it does nearly everywhere. */
export async function checkBubblewrapAhead(run = runProgram): Promise<void> {
  if (process.platform !== 'linux') return
  const { code } = await run(BUBBLEWRAP, PROBE, { timeoutMs: AHEAD_TIMEOUT_MS })
  if (code === 0) bubblewrapState.learn('works')
}
const AHEAD_TIMEOUT_MS = 10_000

let features: BubblewrapFeatures | undefined

/** Read from the program's help text, because distributions add newer features to older versions. */
export function bubblewrapFeatures(): BubblewrapFeatures {
  if (features) return features
  const help = spawnSync(BUBBLEWRAP, ['--help'], { encoding: 'utf8' }).stdout ?? ''
  features = { bindsDescriptors: help.includes('--ro-bind-fd'), endsNesting: help.includes('--disable-userns') }
  return features
}

export const isBubblewrapInstalled = (): boolean => spawnSync(BUBBLEWRAP, ['--version'], { stdio: 'ignore' }).status === 0
