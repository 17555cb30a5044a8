import { lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { runProgram } from '../../../base/run-program.ts'

/** A socket with the same path but another number is a different one. */
export type ListeningSocket = { path: string; number: string }

/**
 * A line of the kernel's table: number, references, protocol, flags, type, state, inode and name. The name of a socket without a file
 * starts with "@".
 */
const SOCKET_LINE = /^\S+ \S+ \S+ (?<flags>\S+) (?<type>\S+) \S+ +(?<number>\d+) (?<name>[^@\s].*)$/
const LISTENS = 0x10000
const DATAGRAM = '0002'

/** The sockets with a file on which programs of this computer are listening. */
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

/** Those that still exist. Newer ones don't matter here: they could also have appeared while the program was running. */
export function stillListening(before: readonly ListeningSocket[]): ListeningSocket[] {
  const now = new Set(namedSockets().map(({ number }) => number))
  return before.filter(({ number }) => now.has(number))
}

// The kernel lists a socket under the name that its program used, which can be relative to the program's working folder. That folder may be
// hidden, as with programs for keys, or the program may have left it. So such a socket is searched for, once.

const foundAt = new Map<string, string[]>()
let searching: Promise<void> | undefined
let searchedAt = -Infinity

/** Agents' own programs create such sockets too, and each search takes a moment. */
const SEARCH_EVERY_MS = 30_000
const SEARCH_TIMEOUT_MS = 5000
/** A disk with a million files has some ten thousand folders up to this depth. */
const SEARCHED_DEPTH = 6

/** Finds the sockets whose folder the kernel doesn't know. Await this before starting a program that must not reach them. */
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

/** The working folders of the person's programs, as far as these can be read. */
function foldersOfPrograms(): string[] {
  const folders = readdirSync('/proc').flatMap((name) => {
    try {
      return /^\d/.test(name) ? readlinkSync(`/proc/${name}/cwd`) : []
    } catch {
      // The process belongs to another account, hides this, or has ended.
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
