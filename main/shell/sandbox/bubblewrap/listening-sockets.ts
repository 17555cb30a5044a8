import { readFileSync } from 'node:fs'

/** The same path with another number is another socket. */
export type ListeningSocket = { path: string; number: string }

/** A line of the kernel's table: number, references, protocol, flags, type, state, inode and path. */
const SOCKET_LINE = /^\S+ \S+ \S+ (?<flags>\S+) (?<type>\S+) \S+ +(?<number>\d+) (?<path>\/.*)$/
const LISTENS = 0x10000
const DATAGRAM = '0002'

/** The sockets with a path on which programs of this computer take connections or messages. */
export function listeningSockets(table: string = readFileSync('/proc/net/unix', 'utf8')): ListeningSocket[] {
  return table.split('\n').flatMap((line) => {
    const { flags = '0', number, path, type } = SOCKET_LINE.exec(line)?.groups ?? {}
    return path && number && (type === DATAGRAM || Number.parseInt(flags, 16) & LISTENS) ? [{ path, number }] : []
  })
}

/** Those that are still there. What came since is to a program that starts like what comes once it runs. */
export function stillListening(before: readonly ListeningSocket[]): ListeningSocket[] {
  const now = new Set(listeningSockets().map(({ number }) => number))
  return before.filter(({ number }) => now.has(number))
}
