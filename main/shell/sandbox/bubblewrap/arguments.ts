import { closeSync, constants, existsSync, lstatSync, readlinkSync } from 'node:fs'
import path from 'node:path'
import { mkdirSync, openSync, rmSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdJudged, openItself } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { NativeReach } from '../../../base/turns/call-context.ts'
import { openPipe } from '../../launch/process/pipes.ts'
import { emptyFolder, unreadableFile } from '../closed-file.ts'
import { unnamedFile } from '../unnamed-file.ts'
import { listeningSockets, type ListeningSocket } from './listening-sockets.ts'
import { lookAround } from './look.ts'
import { PlaceMovedError, planMounts, type Mount, type MountPlan, type Narrowed } from './plan.ts'
import { refusedCalls } from './refused-calls.ts'

/** What the installed bubblewrap supports, beyond what all versions do. */
export type BubblewrapFeatures = { bindsDescriptors: boolean; endsNesting: boolean }

/** Descriptors 0 to 2 are the program's own, and 3 is for the script channel's token. Those for the sandbox follow. */
const FIRST_SANDBOX_DESCRIPTOR = 4

/**
 * Separate namespaces without any privileges. Otherwise, a program running as root could read closed files through `/proc/<process>/root`,
 * and remove the mounts over closed folders.
 */
export const ISOLATION = ['--unshare-user', '--unshare-pid', '--unshare-ipc', '--cap-drop', 'ALL']

export type SandboxStart = {
  args: string[]
  /** Open descriptors that the arguments refer to. Whoever starts the program passes them on in this order and then closes them. */
  descriptors: number[]
  narrowed: Narrowed[]
  /** The listening sockets that the plan takes into account. */
  listening: ListeningSocket[]
  /**
   * Removes files that the launcher leaves behind if a socket disappeared while it was being closed. Call it once the sandbox is set up or
   * has failed.
   */
  clearUp: () => void
  /** An open descriptor, if the start is awaited. The launcher starts no other process before it is closed. */
  holdsBack?: number
}

export type SandboxServices = {
  /** The working folder of the program inside. */
  cwd?: string | undefined
  env?: Record<string, string> | undefined
  listening?: ListeningSocket[] | undefined
  /** Adds one more descriptor at the end, through which the caller learns when the sandbox is set up. */
  isAwaited?: boolean | undefined
}

/**
 * The arguments that restrict a program to a reach. Most of them are passed in a file, because everybody on the computer can read a command
 * line, and the environment contains secrets.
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
      process.env,
      cwd,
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
      // The rest of `/dev` becomes read-only, since a file created there by mistake would be lost with the program. Shared memory stays
      // writable.
      '--tmpfs',
      '/dev/shm',
      '--remount-ro',
      '/dev',
      ...kernelSettings(),
      ...MEMORY_OF_FIRST_PROCESS.flatMap((file) => ['--ro-bind', unreadableFile(), file]),
      ...plan.mounts.flatMap((mount) => mountArgs(mount, features, passed)),
      // Make these read-only last: the mount points inside had to be created first.
      ...plan.mounts.flatMap((mount) => (isFilled(mount) ? ['--remount-ro', mount.at] : [])),
      ...(filter ? ['--seccomp', passed(unnamedFile(filter))] : []),
      // Name the folder explicitly. If it is closed, the program would otherwise start in another one.
      ...(cwd === undefined ? [] : ['--chdir', cwd]),
      ...Object.entries(env).flatMap(([name, value]) => ['--setenv', name, value]),
    ]
    const listed = ['--args', passed(unnamedFile(Buffer.from(args.map((arg) => `${arg}\0`).join(''))))]
    const hold = isAwaited ? openPipe() : undefined
    // The launcher reads these arguments to their end. There are none, but the end only comes when the pipe is closed.
    const holding = hold ? ['--args', passed(hold.read)] : []
    const gate = isAwaited ? ['--block-fd', String(FIRST_SANDBOX_DESCRIPTOR + descriptors.length)] : []
    return {
      args: [...listed, ...holding, ...gate],
      descriptors,
      narrowed: plan.narrowed,
      listening,
      clearUp: () => removeStandIns(plan),
      ...(hold && { holdsBack: hold.write }),
    }
  } catch (error) {
    descriptors.forEach((descriptor) => closeSync(descriptor))
    throw isMoved(error) ? new PlaceMovedError(error.message, { cause: error }) : error
  }
}

/** Whoever writes there changes the mark that tells whose programs these are (`refused-calls.ts`). */
const MEMORY_OF_FIRST_PROCESS = ['/proc/1/mem', '/proc/1/task/1/mem']

/** Settings of the kernel. Root could change the whole computer through these, even without any privileges. */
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
      // Make it read-only immediately. The launcher reads the list of all mounts for this, and the list grows.
      return ['--perms', '0000', '--tmpfs', at, '--remount-ro', at]
    case 'passage':
      return ['--perms', '0111', '--tmpfs', at]
    case 'empty':
      // Refer to the empty folder through this one, which may disappear at any moment. If it has, the mount is skipped.
      return ['--ro-bind-try', `${at}/${path.relative(at, emptyFolder())}`, at]
  }
}

const MOVED = ['EEXIST', 'ELOOP', 'ENOENT', 'ENOTDIR']
const isMoved = (error: unknown): error is Error => error instanceof PlaceMovedError || MOVED.includes(codeOf(error) ?? '')

function makeMountPoint({ isFolder, place }: MountPlan['mountPoints'][number]): void {
  using folder = holdJudged(path.dirname(place))
  const at = folder.at(path.basename(place))
  try {
    if (isFolder) mkdirSync(at, { mode: 0o700 })
    else closeSync(openSync(at, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, STAND_IN_MODE))
  } catch (error) {
    // Two places may need the same folder.
    if (codeOf(error) !== 'EEXIST') throw error
  }
}

/** The mode of the empty files that the launcher creates if there is nothing to mount on. */
const STAND_IN_MODE = 0o444

/** Removes these files at the paths of sockets. Otherwise the program that listened there couldn't start again. */
function removeStandIns({ mounts }: MountPlan): void {
  for (const mount of mounts) {
    if (mount.access !== 'closed' || mount.as !== 'socket') continue
    try {
      const found = lstatSync(mount.at, { throwIfNoEntry: false })
      const isStandIn = found?.isFile() && found.size === 0 && (found.mode & 0o777) === STAND_IN_MODE && found.uid === process.getuid?.()
      if (!isStandIn) continue
      using folder = holdJudged(path.dirname(mount.at))
      rmSync(folder.at(path.basename(mount.at)), { force: true })
    } catch {
      // The folder around it is gone too.
    }
  }
}
