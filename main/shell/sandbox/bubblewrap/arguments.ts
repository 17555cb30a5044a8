import { closeSync, constants, existsSync, lstatSync, mkdirSync, openSync, readlinkSync, rmSync } from 'node:fs'
import path from 'node:path'
import { codeOf, NO_FOLLOW } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { NativeReach } from '../../../base/turns/call-context.ts'
import { emptyFolder, unreadableFile } from '../closed-file.ts'
import { unnamedFile } from '../unnamed-file.ts'
import { listeningSockets, type ListeningSocket } from './listening-sockets.ts'
import { lookAround } from './look.ts'
import { PlaceMovedError, planMounts, type Mount, type MountPlan, type Narrowed } from './plan.ts'
import { refusedCalls } from './refused-calls.ts'

/** What an installed bubblewrap can do beyond what all of them can. */
export type BubblewrapFeatures = { bindsDescriptors: boolean; endsNesting: boolean }

/** Descriptors that a program is started with: its own three, the script channel's token, then those for the sandbox. */
const FIRST_SANDBOX_DESCRIPTOR = 4

/**
 * Namespaces of its own, without any right over them. Without these a program of the system's administrator reads
 * closed files through `/proc/<process>/root`, and takes the mounts over closed folders away.
 */
export const ISOLATION = ['--unshare-user', '--unshare-pid', '--unshare-ipc', '--cap-drop', 'ALL']

export type SandboxStart = {
  args: string[]
  /** Open descriptors that the arguments name; whoever starts the program hands them over in this order and then closes them. */
  descriptors: number[]
  narrowed: Narrowed[]
  /** The sockets over which it was planned. */
  listening: ListeningSocket[]
  /** Removes what the launcher leaves on the disk where a socket went while it closed it; for once the sandbox stands, or failed to. */
  clearUp: () => void
}

export type SandboxServices = {
  /** How the program inside begins. */
  cwd?: string | undefined
  env?: Record<string, string> | undefined
  listening?: ListeningSocket[] | undefined
  /** Whoever starts it hears when the sandbox stands, on one more descriptor after the others. */
  isAwaited?: boolean | undefined
}

/**
 * The arguments that hold a program to a reach. Most of them lie in a file, since everybody on the computer can read a command line, and
 * the environment has secrets.
 */
export function bubblewrapStart(
  reach: NativeReach,
  features: BubblewrapFeatures,
  { cwd, env = {}, isAwaited = false, listening = listeningSockets() }: SandboxServices = {},
): SandboxStart {
  const plan = planMounts(
    lookAround(
      reach,
      listening.map((socket) => socket.path),
    ),
  )
  const descriptors: number[] = []
  const passed = (descriptor: number) => String(FIRST_SANDBOX_DESCRIPTOR + descriptors.push(descriptor) - 1)
  try {
    for (const point of plan.mountPoints) makeMountPoint(point)
    const filter = refusedCalls(process.env)
    const args = [
      ...ISOLATION,
      ...(features.endsNesting ? ['--disable-userns'] : []),
      plan.wholeDisk === 'write' ? '--bind' : '--ro-bind',
      '/',
      '/',
      '--dev',
      '/dev',
      '--proc',
      '/proc',
      // A file that is made here by mistake would be gone with the program. Shared memory is meant to be.
      '--tmpfs',
      '/dev/shm',
      '--remount-ro',
      '/dev',
      ...kernelSettings(),
      ...plan.mounts.flatMap((mount) => mountArgs(mount, features, passed)),
      // Only now: the places inside had to be made first.
      ...plan.mounts.flatMap((mount) => (isFilled(mount) ? ['--remount-ro', mount.at] : [])),
      ...(filter ? ['--seccomp', passed(unnamedFile(filter))] : []),
      // Without the folder's name it would go on in another one where this one is closed.
      ...(cwd === undefined ? [] : ['--chdir', cwd]),
      ...Object.entries(env).flatMap(([name, value]) => ['--setenv', name, value]),
    ]
    const listed = ['--args', passed(unnamedFile(Buffer.from(args.map((arg) => `${arg}\0`).join(''))))]
    const gate = isAwaited ? ['--block-fd', String(FIRST_SANDBOX_DESCRIPTOR + descriptors.length)] : []
    return { args: [...listed, ...gate], descriptors, narrowed: plan.narrowed, listening, clearUp: () => removeStandIns(plan) }
  } catch (error) {
    descriptors.forEach((descriptor) => closeSync(descriptor))
    throw isMoved(error) ? new PlaceMovedError(error.message, { cause: error }) : error
  }
}

/** Here whoever has the administrator's number changes the whole computer, with no other right. */
const KERNEL_SETTINGS = ['sys', 'sysrq-trigger', 'irq', 'bus', 'fs', 'acpi', 'scsi', 'driver', 'mtrr'].map((name) => `/proc/${name}`)

function kernelSettings(): string[] {
  if (process.getuid?.() !== 0) return []
  return KERNEL_SETTINGS.flatMap((place) => (existsSync(place) ? ['--ro-bind', place, place] : []))
}

const isFilled = (mount: Mount) => mount.access === 'listed' || (mount.access === 'closed' && mount.as === 'passage')

function mountArgs(mount: Mount, { bindsDescriptors }: BubblewrapFeatures, passed: (descriptor: number) => string): string[] {
  const { at } = mount
  if (mount.access === 'listed')
    return ['--perms', '0755', '--tmpfs', at, ...mount.links.flatMap((link) => ['--symlink', readlinkSync(link), link])]
  if (mount.access !== 'closed') {
    const bind = mount.access === 'write' ? '--bind' : '--ro-bind'
    return bindsDescriptors ? [`${bind}-fd`, passed(openItself(mount.from)), at] : [bind, mount.from, at]
  }
  switch (mount.as) {
    case 'file':
    case 'socket':
      return ['--ro-bind', unreadableFile(), at]
    case 'folder':
      // At once: the launcher reads the list of all mounts for it, which grows.
      return ['--perms', '0000', '--tmpfs', at, '--remount-ro', at]
    case 'passage':
      return ['--perms', '0111', '--tmpfs', at]
    case 'empty':
      // Named through the folder, which may go at any moment: without it the mount is left out.
      return ['--ro-bind-try', `${at}/${path.relative(at, emptyFolder())}`, at]
  }
}

/** Opens a place only to name it. Node has no name for the flag. */
const O_PATH = 0o10000000

/** The very place that was judged, not what a link put there meanwhile leads to. */
function openItself(place: string): number {
  const descriptor = openSync(place, O_PATH | NO_FOLLOW)
  if (readlinkSync(`/proc/self/fd/${descriptor}`) === place) return descriptor
  closeSync(descriptor)
  throw new PlaceMovedError(`${place} is another place by now`)
}

const MOVED = ['EEXIST', 'ELOOP', 'ENOENT', 'ENOTDIR']
const isMoved = (error: unknown): error is Error => error instanceof PlaceMovedError || MOVED.includes(codeOf(error) ?? '')

function makeMountPoint({ isFolder, place }: MountPlan['mountPoints'][number]): void {
  const folder = openItself(path.dirname(place))
  const at = `/proc/self/fd/${folder}/${path.basename(place)}`
  try {
    if (isFolder) mkdirSync(at, { mode: 0o700 })
    else closeSync(openSync(at, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, STAND_IN_MODE))
  } catch (error) {
    // Two places may need the same folder.
    if (codeOf(error) !== 'EEXIST') throw error
  } finally {
    closeSync(folder)
  }
}

/** Of the empty files that the launcher makes where it finds nothing to put its mount over. */
const STAND_IN_MODE = 0o444

/** The program that listened there could not start again. */
function removeStandIns({ mounts }: MountPlan): void {
  for (const mount of mounts) {
    if (mount.access !== 'closed' || mount.as !== 'socket') continue
    try {
      const found = lstatSync(mount.at, { throwIfNoEntry: false })
      const isStandIn = found?.isFile() && found.size === 0 && (found.mode & 0o777) === STAND_IN_MODE && found.uid === process.getuid?.()
      if (isStandIn) rmSync(mount.at, { force: true })
    } catch {
      // Its folder has gone as well.
    }
  }
}
