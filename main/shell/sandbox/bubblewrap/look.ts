import { accessSync, constants, lstatSync, type Dirent, type Stats } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { isOnSilentDisk } from '../../../base/disks/silent-disks.ts'
import { keptElsewhere, mkdirSync } from '../../../base/files/own-data.ts'
import type { NativeReach } from '../../../base/turns/call-context.ts'
import { canonicalizeThroughMissing, entriesNow } from '../../../permissions/places/host-paths.ts'
import { personsSettings } from '../../../permissions/places/settings-with-logins.ts'
import { accessAmongPlaces, accessByRules, heldPlaces, type HeldPlace } from '../held-places.ts'
import { settingsFile } from '../closed-file.ts'
import { withoutFarRepositories } from './far-repositories.ts'
import { gitCopiesFor } from './git-copies.ts'
import type { DiskView, PlaceKind, Told } from './plan.ts'
import { socketFolders } from './socket-folders.ts'

/** System files that some distributions keep among those of the session. */
const SYSTEM_LINKS = ['/etc/resolv.conf', '/run/current-system', '/run/opengl-driver']
/** The computer's own temporary folders. A chat may have its own in their place. */
const TEMPORARY = ['/tmp', '/var/tmp']

/** Here, a file with other contents always has another name. Some people's settings are links into it, and it holds all their programs. */
const NEVER_REPLACED = '/nix/store'

/** What a sandbox is planned from: the disk as it is now, and the sockets on which other programs listen. `cwd` is where the program works. */
export function lookAround(
  reach: NativeReach,
  sockets: readonly string[],
  environment: NodeJS.ProcessEnv = process.env,
  cwd?: string,
): Told {
  const { readWrite, rules, temp } = reach
  const { XAUTHORITY, XDG_RUNTIME_DIR } = environment
  const session = ['/run', '/var/run', XDG_RUNTIME_DIR, XAUTHORITY, `${rules.home}/.Xauthority`, `${rules.home}/.ICEauthority`]
  const standsFor = temp ? TEMPORARY.flatMap(realPath) : []
  const isHidden = (place: string) => standsFor.some((folder) => isAtOrIn(folder, place))
  const worksIn = [cwd, ...(reach.worksIn ?? [])].flatMap(realPath)
  const held = withoutFarRepositories(heldPlaces(reach), reach, worksIn)
  // Whoever only looks through a disk finds these empty.
  const keptOnDisks = held.flatMap(({ path: place }) => (keptElsewhere(place) === place ? place : []))
  if (temp) mkdirSync(temp.folder, { recursive: true, mode: 0o700 })
  // A folder with a rule of its own is for several programs, and one that the agent may change was opened to it.
  const ofSockets = socketFolders(rules.home, sockets)
    .flatMap(realPath)
    .filter((folder) => accessAmongPlaces(held, folder, 'read') === 'read' && !held.some((place) => place.path === folder))
  return {
    disk: diskOfPrograms(worksIn),
    places: [
      ...session.flatMap(realPath).map((place): HeldPlace => ({ path: place, access: 'closed' })),
      ...SYSTEM_LINKS.flatMap(realPath).flatMap((place): HeldPlace[] =>
        place.startsWith('/run/') ? [{ path: place, access: 'read' }] : [],
      ),
      // Permission to change everything around the home folder doesn't include the home folder itself.
      ...realPath(rules.home).map((place) => ({ path: place, access: accessByRules(rules, place) })),
      ...held.filter((place) => !keptOnDisks.includes(place.path)),
    ],
    copied: [...gitCopiesFor(reach, worksIn), ...(reach.copies ?? [])],
    replaced: personsSettings(rules.home).flatMap(({ at, shown }) => realPath(at).map((real) => ({ at: real, by: settingsFile(shown) }))),
    ...(temp && {
      temp: {
        folder: realPath(temp.folder)[0] ?? temp.folder,
        standsFor,
        kept: temp.kept
          .flatMap(realPath)
          .flatMap((place) => (isHidden(place) ? [{ path: place, access: accessAmongPlaces(held, place, 'read') }] : [])),
      },
    }),
    others: {
      sockets,
      folders: [...realPath(tmuxFolder(environment)).filter((folder) => !isHidden(folder) && isMade(folder)), ...ofSockets, ...keptOnDisks],
      own: readWrite,
    },
  }
}

function realPath(place: string | undefined): string[] {
  const real = place ? canonicalizeThroughMissing(place) : null
  return real === null ? [] : [real]
}

/** The folder of the sockets through which the person's tmux takes commands. */
const tmuxFolder = ({ TMUX_TMPDIR }: NodeJS.ProcessEnv) => path.join(TMUX_TMPDIR || '/tmp', `tmux-${process.getuid?.()}`)

/**
 * Creates the folder before the person starts tmux, so that it can be closed. Otherwise an agent's program that was already running could
 * reach new sockets there, and type into the person's terminals.
 */
function isMade(folder: string): boolean {
  try {
    mkdirSync(folder, { mode: 0o700 })
  } catch {
    // It usually exists. If it can't be created, tmux can't create it either.
  }
  return true
}

/**
 * The disk as programs in the sandbox can access it. For an ordinary account, that is the normal view. Root loses its privileges in a
 * sandbox, and can then only enter folders that are open to any other account.
 */
function diskOfPrograms(worksIn: readonly string[]): DiskView {
  const entered = new Map<string, boolean>([['/', true]])
  const enters = (folder: string): boolean => {
    let can = entered.get(folder)
    if (can === undefined) entered.set(folder, (can = enters(path.dirname(folder)) && opensWithoutRights(lstatSync(folder))))
    return can
  }
  const isReached = process.getuid?.() === 0 ? enters : () => true
  return {
    kindAt(place) {
      if (isOnSilentDisk(place)) return undefined
      try {
        const found = lstatSync(place, { throwIfNoEntry: false })
        return found && isReached(path.dirname(place)) ? kindOf(found) : undefined
      } catch {
        // It can't be looked at, or is already gone.
        return undefined
      }
    },
    list(folder) {
      if (isOnSilentDisk(folder)) return []
      try {
        return isReached(folder) ? entriesNow(folder).map((entry) => ({ name: entry.name, kind: kindOf(entry) })) : []
      } catch {
        // It is gone.
        return []
      }
    },
    usedAt(place) {
      // It can't start in a folder that is missing.
      if (worksIn.some((folder) => isAtOrIn(place, folder))) return Number.MAX_VALUE
      const found = isOnSilentDisk(place) ? undefined : lstatSync(place, { throwIfNoEntry: false })
      return found ? Math.max(found.atimeMs, found.mtimeMs) : 0
    },
    isReplaceable(folder) {
      // So much comes and goes in the temporary folders that they can't be shown entry by entry.
      if ([...TEMPORARY, NEVER_REPLACED].includes(folder) || isOnSilentDisk(folder)) return false
      const owner = lstatSync(folder, { throwIfNoEntry: false })?.uid
      return owner !== undefined && (owner !== 0 || canChange(folder))
    },
  }
}

function canChange(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}

function kindOf(entry: Dirent | Stats): PlaceKind {
  if (entry.isDirectory()) return 'folder'
  if (entry.isSymbolicLink()) return 'link'
  return entry.isSocket() ? 'socket' : 'file'
}

/** Whether a folder can be entered without privileges. Its owner can always open it. */
function opensWithoutRights({ gid, mode, uid }: Stats): boolean {
  if (uid === process.getuid?.()) return true
  return (mode & (process.getgroups?.().includes(gid) ? 0o010 : 0o001)) !== 0
}
