import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { keepAnswer, probeSandbox } from '../probe.ts'
import { ISOLATION, type BubblewrapFeatures } from './arguments.ts'

/** Found once, and never by the PATH that a program is started with: the agent could put another one there. */
export const BUBBLEWRAP =
  ['/usr/bin', '/bin', ...(process.env['PATH'] ?? '').split(path.delimiter)]
    .filter((folder) => path.isAbsolute(folder))
    .map((folder) => path.join(folder, 'bwrap'))
    .find((file) => existsSync(file)) ?? '/usr/bin/bwrap'

const PROBE = [...ISOLATION, '--ro-bind', '/', '/', '--proc', '/proc', '--dev', '/dev', 'true']

export const bubblewrapState = keepAnswer(() =>
  process.platform === 'linux' ? probeSandbox(BUBBLEWRAP, PROBE, userNamespacesAreClosed) : 'unavailable',
)

let features: BubblewrapFeatures | undefined

/** Read from the program's own help, since distributions add to older versions what newer ones have. */
export function bubblewrapFeatures(): BubblewrapFeatures {
  if (features) return features
  const help = spawnSync(BUBBLEWRAP, ['--help'], { encoding: 'utf8' }).stdout ?? ''
  features = { bindsDescriptors: help.includes('--ro-bind-fd'), endsNesting: help.includes('--disable-userns') }
  return features
}

export const isBubblewrapInstalled = (): boolean => spawnSync(BUBBLEWRAP, ['--version'], { stdio: 'ignore' }).status === 0

/** Settings of the kernel, each with the value by which it lets no ordinary program make a namespace of its own. */
const CLOSING_SETTINGS = {
  '/proc/sys/user/max_user_namespaces': '0',
  '/proc/sys/kernel/unprivileged_userns_clone': '0',
  '/proc/sys/kernel/apparmor_restrict_unprivileged_userns': '1',
}

function userNamespacesAreClosed(): boolean {
  return Object.entries(CLOSING_SETTINGS).some(([setting, closed]) => {
    try {
      return readFileSync(setting, 'utf8').trim() === closed
    } catch {
      // Not every kernel has each of them.
      return false
    }
  })
}
