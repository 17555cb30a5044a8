import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { canonicalizeThroughMissing, isAtOrIn } from '../../../permissions/places/host-paths.ts'
import type { NativeReach } from '../../../base/call-context.ts'
import type { HeldPlace } from '../held-places.ts'

// A program that can speak to the person's other programs acts through them, past every rule on files: the
// session's bus and keyring, the SSH agent, a terminal multiplexer, a container service, the screen itself.
// To connect to a socket, reading its folder is enough.

/** A line of the kernel's table: number, references, protocol, flags, type, state, inode and path. */
const SOCKET_LINE = /^\S+ \S+ \S+ (?<flags>\S+) (?<type>\S+) \S+ +\d+ (?<socket>\/.*)$/
const LISTENS = 0x10000
const DATAGRAM = '0002'

/** The paths of the sockets on which programs of this computer take connections or messages. */
function listeningSockets(table: string): string[] {
  const paths = table.split('\n').flatMap((line) => {
    const { flags = '0', socket, type } = SOCKET_LINE.exec(line)?.groups ?? {}
    return socket && (type === DATAGRAM || Number.parseInt(flags, 16) & LISTENS) ? [socket] : []
  })
  return [...new Set(paths)]
}

/** When each socket was last closed to a program. */
const closed = new Map<string, number>()
/** By then every sandbox for which it was closed stands. */
const WATCHED_MS = 60_000

/**
 * Where a socket goes while a sandbox is being made that closes it, bubblewrap leaves an empty file in its place, on the person's own
 * disk. The program that listened there could not start again.
 */
function removeStandIns(listening: ReadonlySet<string>): void {
  for (const [socket, at] of closed) {
    if (listening.has(socket)) continue
    removeStandIn(socket)
    if (Date.now() - at > WATCHED_MS) closed.delete(socket)
  }
}

function removeStandIn(place: string): void {
  try {
    const found = lstatSync(place)
    if (found.isFile() && found.size === 0 && (found.mode & 0o777) === 0o444 && found.uid === process.getuid?.()) rmSync(place)
  } catch {
    // Mostly nothing lies there.
  }
}

/** What a program must find closed so that it reaches no other program of the person. */
export function sessionPlaces(
  { readWrite, rules: { home, rules } }: NativeReach,
  environment: NodeJS.ProcessEnv = process.env,
): HeldPlace[] {
  // What the agent's own servers listen on in its own folders stays open to it.
  const isOwn = (socket: string) => readWrite.some((folder) => isAtOrIn(folder, socket))
  const listening = listeningSockets(readFileSync('/proc/net/unix', 'utf8'))
  removeStandIns(new Set(listening))
  const there = listening.filter((socket) => existsSync(socket))
  const sockets = [...there, ...renamedSockets(listening)].filter((socket) => !isOwn(socket))
  for (const socket of sockets) closed.set(socket, Date.now())
  const ruled = new Set(rules.map((rule) => rule.path))
  const session = [
    '/run',
    '/var/run',
    environment['XDG_RUNTIME_DIR'],
    environment['XAUTHORITY'],
    path.join(home, '.Xauthority'),
    path.join(home, '.ICEauthority'),
  ]
  const system = ['/etc/resolv.conf', ...SYSTEM_LINKS]
  return [
    ...session.flatMap(placesAt('closed')),
    ...[...new Set([...sockets.map((socket) => socketOrFolder(socket, ruled)), tmuxFolder(environment)])].flatMap(
      placesAt('closed', { mayVanish: true }),
    ),
    ...system.flatMap(placesAt('read')).filter(({ path: place }) => place.startsWith('/run/')),
  ]
}

/**
 * Where the person's tmux takes commands. Made before they start one: a program of an agent that was running by then would still reach
 * what appears in a folder that was not closed to it, and type into their terminals.
 */
function tmuxFolder({ TMUX_TMPDIR }: NodeJS.ProcessEnv): string {
  const folder = path.join(TMUX_TMPDIR || '/tmp', `tmux-${process.getuid?.()}`)
  try {
    mkdirSync(folder, { mode: 0o700 })
  } catch {
    // Mostly it is there.
  }
  return folder
}

/**
 * The kernel knows a socket by its first name. Some programs give it another one in the same folder, as `ssh` does with
 * the one by which it shares a connection.
 */
function renamedSockets(listening: readonly string[]): string[] {
  const folders = new Set(listening.flatMap((socket) => (existsSync(socket) ? [] : path.dirname(socket))))
  return Array.from(folders).flatMap((folder) => {
    try {
      return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isSocket() ? path.join(folder, entry.name) : []))
    } catch {
      // It has gone with its socket, or lies on another system's disk.
      return []
    }
  })
}

const placesAt =
  (access: HeldPlace['access'], more?: Pick<HeldPlace, 'mayVanish'>) =>
  (place: string | undefined): HeldPlace[] => {
    const real = place ? canonicalizeThroughMissing(place) : null
    return real === null ? [] : [{ path: real, access, ...more }]
  }

/** A folder that holds nothing but sockets is closed as a whole: nobody then moves it to where it is not looked for. */
function socketOrFolder(socket: string, ruled: ReadonlySet<string>): string {
  const folder = path.dirname(socket)
  if (ruled.has(folder)) return socket
  try {
    const holdsOnlySockets = readdirSync(folder, { withFileTypes: true }).every((entry) => entry.isSocket() || entry.isSymbolicLink())
    return holdsOnlySockets ? folder : socket
  } catch {
    // It has gone since.
    return socket
  }
}

/** Parts of the system that some distributions keep among what belongs to the session. */
const SYSTEM_LINKS = ['/run/current-system', '/run/opengl-driver']
