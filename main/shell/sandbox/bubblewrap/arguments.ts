import { closeSync, existsSync, openSync, readlinkSync } from 'node:fs'
import path from 'node:path'
import { codeOf, NO_FOLLOW } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { NativeReach } from '../../../base/call-context.ts'
import { unreadableFile, emptyFolder } from '../closed-file.ts'
import { accessAt, heldPlaces } from '../held-places.ts'
import { unnamedFile } from '../unnamed-file.ts'
import { planMounts, type Mount } from './mounts.ts'
import { sessionPlaces } from './outside-sockets.ts'
import { refusedCalls } from './refused-calls.ts'

/** What an installed bubblewrap can do beyond what all of them can. */
export type BubblewrapFeatures = { bindsDescriptors: boolean; endsNesting: boolean }

/** Descriptors that a program is started with: its own three, the script channel's token, then those for the sandbox. */
export const FIRST_SANDBOX_DESCRIPTOR = 4

/**
 * Namespaces of its own, without any right over them. Without these a program of the system's administrator reads
 * closed files through `/proc/<process>/root`, and takes the mounts over closed folders away.
 */
export const ISOLATION = ['--unshare-user', '--unshare-pid', '--unshare-ipc', '--cap-drop', 'ALL']

/** How the program inside begins. */
export type ProgramServices = { cwd?: string | undefined; env?: Record<string, string> | undefined }

type HeldStart = { args: string[]; descriptors: number[] }

/** As often as the places are looked up again because one was gone by the time it was opened. */
const MAX_LOOKS = 10

/**
 * The arguments that hold a program to a reach, and the open descriptors that they name, which whoever starts the
 * program hands over in this order and then closes. Most of them lie in a file, since everybody on the computer can
 * read a command line, and the environment has secrets.
 */
export function bubblewrapArgs(reach: NativeReach, features: BubblewrapFeatures, services: ProgramServices = {}): HeldStart {
  for (let look = 1; ; look++) {
    try {
      return argsNow(reach, features, services)
    } catch (error) {
      // Around other programs' sockets lie their own folders, which go with them at any moment.
      if (codeOf(error) !== 'ENOENT' || look === MAX_LOOKS) throw error
    }
  }
}

function argsNow(reach: NativeReach, features: BubblewrapFeatures, { cwd, env = {} }: ProgramServices): HeldStart {
  const descriptors: number[] = []
  const passed = (descriptor: number) => String(FIRST_SANDBOX_DESCRIPTOR + descriptors.push(descriptor) - 1)
  try {
    const places = byDepth([...sessionPlaces(reach), ...heldPlaces(reach)])
    const wholeDisk = accessAt(places, '/', 'read')
    if (wholeDisk === 'closed') throw new Error('The permission settings close the whole disk, and no program runs without it.')
    const mounts = planMounts(places, wholeDisk)
    const binds = mounts.flatMap((mount) => mountArgs(mount, features, passed))
    const filter = refusedCalls(process.env)
    const args = [
      ...ISOLATION,
      ...(features.endsNesting ? ['--disable-userns'] : []),
      wholeDisk === 'write' ? '--bind' : '--ro-bind',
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
      ...binds,
      // Only now: the places inside had to be made first.
      ...mounts.flatMap(({ access, isFolder, mayVanish, path: place }) =>
        access === 'closed' && isFolder && !mayVanish ? ['--remount-ro', place] : [],
      ),
      ...(filter ? ['--seccomp', passed(unnamedFile(filter))] : []),
      // Without the folder's name it would go on in another one where this one is closed.
      ...(cwd === undefined ? [] : ['--chdir', cwd]),
      ...Object.entries(env).flatMap(([name, value]) => ['--setenv', name, value]),
    ]
    return { args: ['--args', passed(unnamedFile(Buffer.from(args.map((arg) => `${arg}\0`).join(''))))], descriptors }
  } catch (error) {
    descriptors.forEach((descriptor) => closeSync(descriptor))
    throw error
  }
}

/** Here whoever has the administrator's number changes the whole computer, with no other right. */
const KERNEL_SETTINGS = ['sys', 'sysrq-trigger', 'irq', 'bus', 'fs', 'acpi', 'scsi', 'driver', 'mtrr'].map((name) => `/proc/${name}`)

function kernelSettings(): string[] {
  if (process.getuid?.() !== 0) return []
  return KERNEL_SETTINGS.flatMap((place) => (existsSync(place) ? ['--ro-bind', place, place] : []))
}

function byDepth<Place extends { path: string }>(places: Place[]): Place[] {
  // Of two that name one place, the later one holds: what the person opened in the session's folders is open.
  const last = new Map(places.map((place) => [place.path, place]))
  const depthOf = (place: string) => place.split(path.sep).filter(Boolean).length
  return [...last.values()].toSorted((one, other) => depthOf(one.path) - depthOf(other.path))
}

function mountArgs(mount: Mount, { bindsDescriptors }: BubblewrapFeatures, passed: (descriptor: number) => string): string[] {
  const { access, couldBeSwapped, isFolder, isPassage, mayVanish, path: place } = mount
  if (mayVanish)
    return isFolder
      ? ['--ro-bind-try', throughFolder(place, emptyFolder()), place]
      : ['--ro-bind-try', throughFolder(path.dirname(place), unreadableFile()), place]
  if (access === 'closed')
    return isFolder ? ['--perms', isPassage ? '0111' : '0000', '--tmpfs', place] : ['--ro-bind', unreadableFile(), place]
  const bind = access === 'write' ? '--bind' : '--ro-bind'
  if (!couldBeSwapped || !bindsDescriptors) return [`${bind}-try`, place, place]
  return [`${bind}-fd`, passed(openItself(place)), place]
}

/** A path that leads to a file only as long as the folder is there; without it the mount is left out. */
const throughFolder = (folder: string, file: string) => `${folder}/${path.relative(folder, file)}`

/** Opens a place only to name it. Node has no name for the flag. */
const O_PATH = 0o10000000

/** The very place that was judged, not what a link put there meanwhile leads to. */
function openItself(place: string): number {
  const descriptor = openSync(place, O_PATH | NO_FOLLOW)
  if (readlinkSync(`/proc/self/fd/${descriptor}`) === place) return descriptor
  closeSync(descriptor)
  throw new Error(`${place} was changed while a program was being started; run it again.`)
}
