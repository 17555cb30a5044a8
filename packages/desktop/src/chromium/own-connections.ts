import { readdir, readFile, readlink } from 'node:fs/promises'
import type { Socket } from 'node:net'

/**
 * Tells the connections of one program, and of those that it has started, from all others on this computer, also of the same account. Both
 * ends are on loopback. Linux lists each connection with a number, and for each process the numbers of what it has open. Other systems
 * aren't asked: there, every connection counts.
 */
export function connectionsOf(program: () => number | undefined): (connection: Socket) => Promise<boolean> {
  if (process.platform !== 'linux') return async () => true
  const listConnections = readAfterAsked(() => readFile('/proc/net/tcp', 'latin1'))
  // It is nearly always the same process.
  let last = 0
  return async ({ localPort = 0, remotePort = 0 }) => {
    const [, number] = rowOf(remotePort, localPort).exec(await listConnections()) ?? []
    const top = program()
    if (number === undefined || top === undefined) return false
    if ((await isBelow(top, last)) && (await hasOpen(last, number))) return true
    for (const pid of await processesBelow(top)) {
      if (!(await hasOpen(pid, number))) continue
      last = pid
      return true
    }
    return false
  }
}

/** Whether the system keeps secret what a program has open, as some hardened ones do. Then none of its connections would count. */
export async function hidesConnections(program: number): Promise<boolean> {
  return process.platform === 'linux' && (await readdir(`/proc/${program}/fd`).catch(() => [])).length === 0
}

/** An open connection as it is listed for whoever opened it. The sixth value after its state is its number. */
const rowOf = (from: number, to: number) => new RegExp(` ${loopback(from)} ${loopback(to)} 01(?: +\\S+){5} +([1-9]\\d*) `)
const loopback = (port: number) => `0100007F:${port.toString(16).toUpperCase().padStart(4, '0')}`

/** The list takes some milliseconds, so it is read for all who ask meanwhile at once. */
function readAfterAsked(read: () => Promise<string>): () => Promise<string> {
  let reading: Promise<unknown> = Promise.resolve()
  let next: Promise<string> | undefined
  return () =>
    (next ??= reading.then(() => {
      next = undefined
      const text = read()
      reading = text.catch(() => {})
      return text
    }))
}

async function hasOpen(pid: number, number: string): Promise<boolean> {
  const folder = `/proc/${pid}/fd`
  // Ended, or of another account.
  const names = await readdir(folder).catch(() => [])
  const opened = await Promise.all(names.map((name) => readlink(`${folder}/${name}`).catch(() => '')))
  return opened.includes(`socket:[${number}]`)
}

/** Zero for a process that has ended. */
async function parentOf(pid: number): Promise<number> {
  const stat = await readFile(`/proc/${pid}/stat`, 'latin1').catch(() => '')
  // The name of the program can contain anything.
  return Number(stat.slice(stat.lastIndexOf(')')).split(' ')[2] ?? 0)
}

async function isBelow(top: number, pid: number): Promise<boolean> {
  for (let at = pid; at > 1; at = await parentOf(at)) if (at === top) return true
  return false
}

async function processesBelow(top: number): Promise<number[]> {
  const pids = (await readdir('/proc')).map(Number).filter((pid) => pid > 0)
  const parents = new Map(await Promise.all(pids.map(async (pid) => [pid, await parentOf(pid)] as const)))
  const isIn = (pid = 0): boolean => pid === top || (pid > 1 && isIn(parents.get(pid)))
  return pids.filter((pid) => isIn(pid))
}
