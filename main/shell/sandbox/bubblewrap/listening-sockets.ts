import { lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { runProgram } from '../../../base/run-program.ts'

/** The same path with another number is another socket. */
export type ListeningSocket = { path: string; number: string }

/** A line of the kernel's table: number, references, protocol, flags, type, state, inode and name. Without a file, the name begins with "@". */
const SOCKET_LINE = /^\S+ \S+ \S+ (?<flags>\S+) (?<type>\S+) \S+ +(?<number>\d+) (?<name>[^@\s].*)$/
const LISTENS = 0x10000
const DATAGRAM = '0002'

/** The sockets with a file on which programs of this computer take connections or messages. */
export function listeningSockets(table?: string): ListeningSocket[] {
  return namedSockets(table).flatMap(({ name, number }) =>
    path.isAbsolute(name) ? { path: name, number } : (foundAt.get(number) ?? []).map((place) => ({ path: place, number })),
  )
}

function namedSockets(table = readFileSync('/proc/net/unix', 'utf8')): { name: string; number: string }[] {
  return table.split('\n').flatMap((line) => {
    const { flags = '0', name, number, type } = SOCKET_LINE.exec(line)?.groups ?? {}
    return name && number && (type === DATAGRAM || Number.parseInt(flags, 16) & LISTENS) ? [{ name, number }] : []
  })
}

/** Those that are still there. What came since is to a program that starts like what comes once it runs. */
export function stillListening(before: readonly ListeningSocket[]): ListeningSocket[] {
  const now = new Set(namedSockets().map(({ number }) => number))
  return before.filter(({ number }) => now.has(number))
}

// The kernel tells a socket by the name that its program gave, which may start at the folder in which that program was. Where that is the
// program itself may hide, as one for keys does, or have left. So such a socket is looked for, once.

const foundAt = new Map<string, string[]>()
let searching: Promise<void> | undefined
let searchedAt = -Infinity

/** Agents' own programs bring such sockets as well, and each search takes a moment. */
const SEARCH_EVERY_MS = 30_000
const SEARCH_TIMEOUT_MS = 5000
/** A disk of a million files has some ten thousand folders up to here. */
const SEARCHED_DEPTH = 6

/** Finds the sockets whose folder the kernel doesn't tell; to be awaited before a program starts that must not reach them. */
export async function findSockets(): Promise<void> {
  await searching
  const unknown = namedSockets().filter(({ name, number }) => !path.isAbsolute(name) && !foundAt.has(number))
  if (unknown.length === 0) return
  const folders = foldersOfPrograms()
  const isFound = unknown.filter(({ name, number }) => {
    const places = folders.map((folder) => path.join(folder, name)).filter(isSocket)
    if (places.length > 0) foundAt.set(number, places)
    return places.length > 0
  })
  if (isFound.length === unknown.length || performance.now() - searchedAt < SEARCH_EVERY_MS) return
  searchedAt = performance.now()
  searching = search(unknown.filter((each) => !isFound.includes(each))).finally(() => (searching = undefined))
  await searching
}

async function search(unknown: readonly { name: string; number: string }[]): Promise<void> {
  const hidden = ['/dev', '/proc', '/run', '/sys'].flatMap((folder) => ['-o', '-path', folder]).slice(1)
  const wanted = ['-maxdepth', String(SEARCHED_DEPTH), '(', ...hidden, ')', '-prune', '-o', '-type', 's', '-print0']
  const { stdout } = await runProgram('find', ['/', homedir(), '-xdev', ...wanted], { cwd: '/', timeoutMs: SEARCH_TIMEOUT_MS })
  const sockets = stdout.split('\0')
  for (const { name, number } of unknown) {
    const end = path.join('/', name)
    foundAt.set(number, [...new Set(sockets.filter((place) => place.endsWith(end)))])
  }
}

/** Where the person's programs are at work, as far as they let others see it. */
function foldersOfPrograms(): string[] {
  const folders = readdirSync('/proc').flatMap((name) => {
    try {
      return /^\d/.test(name) ? readlinkSync(`/proc/${name}/cwd`) : []
    } catch {
      // It is another account's, keeps itself to itself, or has ended.
      return []
    }
  })
  return [...new Set(folders)]
}

function isSocket(place: string): boolean {
  try {
    return lstatSync(place).isSocket()
  } catch {
    return false
  }
}
