import { accessSync, closeSync, constants, fstatSync, readFileSync, readlinkSync, type BigIntStats } from 'node:fs'
import { asBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { BY_NO_LINK, openInRoot, readingMemory, targetOf } from '../../../base/system-calls.ts'
import { mountOfPlace, placeOnComputer, type SeenMount } from './mount-view.ts'
import type { ReportedCall } from './reported-calls.ts'
import type { Sandbox } from './sandboxes.ts'

// Looks up what a program names, as that program sees it, and never outside its sandbox: the keeper may read more than the program. Paths
// have one character for each byte, since names needn't be text.

export const byBytes = (place: string): Buffer => Buffer.from(place, 'latin1')

export type Folder = {
  /** Its real path in the sandbox. */
  inside: string
  /** Its real path on the computer. Undefined if nothing can change there, or nothing that is worth keeping. */
  real: string | undefined
  mount: SeenMount
  /** The names in it at which something else is mounted. */
  mounted: ReadonlySet<string> | undefined
  mayChange: boolean
  /** Parts of one mount can be disks of their own, such as subvolumes. */
  disk: bigint
}
/** What a program names, at a place where it may change something. `was` is what is there now, and is open as `held` until it is released. */
export type Found = { folder: Folder; name: string; real: string; held: number; was?: BigIntStats; isMounted: boolean }

/** The places that lead nowhere, for the program as well: ENOENT, EACCES, ENOTDIR and ELOOP. */
const LEADS_NOWHERE = new Set([-2, -13, -20, -40])
const [O_PATH, O_DIRECTORY, O_NOFOLLOW] = [0o10000000, constants.O_DIRECTORY, constants.O_NOFOLLOW]
const MOST_LINKS = 40

function openAt({ root }: Sandbox, place: string, flags: number): number | undefined {
  const found = openInRoot(root, place, flags)
  if (found < 0 && !LEADS_NOWHERE.has(found)) throw new Error(`it can't be looked up (${-found})`)
  return found < 0 ? undefined : found
}

export const ofDescriptor = (descriptor: number): string => `/proc/self/fd/${descriptor}`

/**
 * The kernel's own links in `/proc` lead each program elsewhere, so the keeper can't open a folder by them. Returns where the first link leads
 * that it can't follow, and the rest of the path. Undefined if the folder is simply missing.
 */
function pastOwnLink(sandbox: Sandbox, thread: number, folder: string): string | undefined {
  // A program can ask for thousands of deep folders that are missing.
  const found = openInRoot(sandbox.root, folder, O_PATH, BY_NO_LINK)
  if (found >= 0) closeSync(found)
  if (found !== IS_LINK) return undefined
  const names = folder.split('/')
  let [around, opens, fails] = ['', 1, names.length]
  while (fails - opens > 1) {
    const middle = (opens + fails) >> 1
    const opened = openAt(sandbox, names.slice(0, middle).join('/'), O_PATH)
    if (opened === undefined) fails = middle
    else {
      opens = middle
      around = readlinkSync(ofDescriptor(opened), 'latin1')
      closeSync(opened)
    }
  }
  const target = linkAt(sandbox, thread, `${around}/${names[opens]}`)
  if (target === undefined) return undefined
  return [target.startsWith('/') ? target : `${around}/${target}`, ...names.slice(fails)].join('/')
}
const IS_LINK = -40

function linkAt(sandbox: Sandbox, thread: number, place: string): string | undefined {
  if (place === '/proc/self') return numberInside(thread, 'NStgid')
  if (place === '/proc/thread-self') return `${numberInside(thread, 'NStgid')}/task/${numberInside(thread, 'NSpid')}`
  const opened = openAt(sandbox, place, O_PATH | O_NOFOLLOW)
  if (opened === undefined) return undefined
  try {
    return fstatSync(opened).isSymbolicLink() ? targetOf(opened) : undefined
  } finally {
    closeSync(opened)
  }
}

/** The number of a program or thread in its own sandbox. */
const numberInside = (thread: number, line: 'NSpid' | 'NStgid'): string | undefined =>
  new RegExp(`^${line}:.*\\s(\\d+)$`, 'm').exec(readFileSync(`/proc/${thread}/status`, 'latin1'))?.[1]

export function createLookups(notKept: readonly string[]) {
  const places = notKept.map((place) => asBytes(place))
  const isNotKept = (real: string) => places.some((place) => real === place || real.startsWith(`${place}/`))
  let held: number[] = []

  function folderAt(sandbox: Sandbox, place: string): Folder | undefined {
    const found = sandbox.folders.get(place) ?? lookAtFolder(sandbox, place)
    // One that is missing is often created next.
    if (found) sandbox.folders.set(place, found)
    return found
  }

  function lookAtFolder(sandbox: Sandbox, place: string): Folder | undefined {
    const opened = openAt(sandbox, place, O_PATH | O_DIRECTORY)
    if (opened === undefined) return undefined
    try {
      const inside = readlinkSync(ofDescriptor(opened), 'latin1').replace(/^\/$/, '')
      const mount = mountOfPlace(sandbox.mounts, inside)
      if (!mount) return undefined
      const real = keptPlace(sandbox, mount, inside)
      const mounted = sandbox.mounts.names.get(inside)
      const is = fstatSync(opened, { bigint: true })
      return { inside, mount, mounted, real, disk: is.dev, mayChange: real !== undefined && may(is, WRITE, opened) }
    } finally {
      closeSync(opened)
    }
  }

  function keptPlace({ computer }: Sandbox, mount: SeenMount, inside: string): string | undefined {
    const real = mount.isReadOnly ? undefined : placeOnComputer(computer, mount, inside)
    return real !== undefined && isNotKept(real) ? undefined : real
  }

  /** Opens the place itself, until it is released. */
  function hold(sandbox: Sandbox, place: string, flags = O_PATH): number | undefined {
    const opened = openAt(sandbox, place, flags)
    if (opened !== undefined) held.push(opened)
    return opened
  }

  return {
    /** Undefined if nothing can change there, or nothing that is worth keeping. */
    find: (sandbox: Sandbox, thread: number, place: string, follows: boolean): Found | undefined => {
      let wanted = place
      for (let links = 0; links <= MOST_LINKS; links++) {
        const end = wanted.endsWith('/') ? wanted.replace(/\/+$/, '') : wanted
        const cut = end.lastIndexOf('/')
        const name = end.slice(cut + 1)
        if (name === '.' || name === '..') {
          const itself = hold(sandbox, end)
          if (itself === undefined) return undefined
          wanted = readlinkSync(ofDescriptor(itself), 'latin1')
          continue
        }
        const folder = name ? folderAt(sandbox, end.slice(0, cut) || '/') : undefined
        if (!folder) {
          const led = name ? pastOwnLink(sandbox, thread, end.slice(0, cut)) : undefined
          if (led === undefined) return undefined
          wanted = `${led}/${name}`
          continue
        }
        const inside = `${folder.inside}/${name}`
        // A single file can be mounted, with other rights than the folder around it.
        const isMounted = folder.mounted?.has(name) ?? false
        const mount = isMounted ? mountOfPlace(sandbox.mounts, inside) : undefined
        const real = mount ? keptPlace(sandbox, mount, inside) : folder.real && `${folder.real}/${name}`
        if (real === undefined && !follows) return undefined
        const itself = hold(sandbox, inside, O_PATH | O_NOFOLLOW)
        const was = itself === undefined ? undefined : fstatSync(itself, { bigint: true })
        if (itself === undefined || !follows || !was?.isSymbolicLink())
          return real === undefined ? undefined : { folder, name, real, isMounted, held: itself ?? -1, ...(was && { was }) }
        // A link may lead from a folder that can't change to one that can.
        const target = targetOf(itself)
        wanted = target.startsWith('/') ? target : `${folder.inside}/${target}`
      }
      return undefined
    },
    /** Lets go of everything that was found. With `except`, somebody else closes that. */
    release(except?: number) {
      for (const descriptor of held) if (descriptor !== except) closeSync(descriptor)
      held = []
    },
  }
}

export type Lookups = ReturnType<typeof createLookups>

const [READ, WRITE] = [4, 2]
const [account, groups] = [process.getuid?.() ?? 0, new Set([process.getgid?.() ?? 0, ...(process.getgroups?.() ?? [])])]

/** Whether this account may read or write something without the privileges of root, which no program in a sandbox has. */
function may({ gid, mode, uid }: BigIntStats, access: number, opened: number): boolean {
  const rights = Number(mode) >> (Number(uid) === account ? 6 : groups.has(Number(gid)) ? 3 : 0)
  if (rights & access) return true
  if (account === 0) return false
  try {
    // Some disks have further lists of who may do what.
    accessSync(ofDescriptor(opened), access)
    return true
  } catch {
    return false
  }
}

/** Only the owner of a file can change its rights. */
export const isOwners = ({ was }: Found): boolean => was !== undefined && Number(was.uid) === account
export const mayWrite = ({ held, was }: Found): boolean => was !== undefined && may(was, WRITE, held)
/** The owner of a file can always give itself the right to read it. */
export const mayRead = (found: Found): boolean => found.was !== undefined && (isOwners(found) || may(found.was, READ, found.held))

const FROM_WORKING_FOLDER = -100
const PAGE = 4096
const text = Buffer.alloc(2 * PAGE)
let reading: ReturnType<typeof readingMemory> | undefined
const readMemory = (thread: number, address: bigint, length: number) => (reading ??= readingMemory(text))(thread, address, length)

/** The path that a program has given for a call, from the root of its sandbox. Undefined if it names no file, such as a pipe. */
export function pathOf(
  sandbox: Sandbox,
  thread: number,
  { folder, isOpen, path }: Pick<ReportedCall, 'folder' | 'isOpen' | 'path'>,
  args: (index: number) => bigint,
): string | undefined {
  if (isOpen) {
    const opened = readlinkSync(`/proc/${thread}/fd/${BigInt.asIntN(32, args(path))}`, 'latin1')
    return opened.startsWith('/') ? opened : undefined
  }
  const word = wordAt(thread, args(path))
  if (word.startsWith('/')) return word
  const from = folder === undefined ? FROM_WORKING_FOLDER : Number(BigInt.asIntN(32, args(folder)))
  const around = from === FROM_WORKING_FOLDER ? workingFolder(sandbox, thread) : readlinkSync(`/proc/${thread}/fd/${from}`, 'latin1')
  return `${around === '/' ? '' : around}/${word}`
}

/** Another thread of the same program may just be on its way elsewhere. */
const ENTERED_WITHIN_MS = 50

function workingFolder({ entered, workingFolders }: Sandbox, thread: number): string {
  const known = workingFolders.get(thread)
  if (known !== undefined) return known
  const found = readlinkSync(`/proc/${thread}/cwd`, 'latin1')
  if (Date.now() - entered > ENTERED_WITHIN_MS) workingFolders.set(thread, found)
  return found
}

function wordAt(thread: number, address: bigint): string {
  // The next page may not exist.
  const first = PAGE - Number(address & BigInt(PAGE - 1))
  for (const length of [first, first + PAGE]) {
    if (!readMemory(thread, address, length)) break
    const end = text.indexOf(0)
    if (end >= 0 && end < length) return text.toString('latin1', 0, end)
  }
  throw new Error('its path is unreadable')
}
