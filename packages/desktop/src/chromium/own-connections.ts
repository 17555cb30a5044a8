import { readdir, readFile, readlink } from 'node:fs/promises'
import type { Socket } from 'node:net'
import type { Session } from './pipe.ts'

/**
 * Tells the connections that a browser has opened to a server of this process from those of all other programs, also of the same account.
 * Linux lists each connection with a number, and for each process the numbers of what it has open. Other systems aren't asked: there, every
 * connection counts.
 */
export function connectionsOf(browser: () => Session | undefined): (connection: Socket) => Promise<boolean> {
  if (process.platform !== 'linux') return async () => true
  const look = forAllWhoWait(async () => {
    const [listed, opened] = await Promise.all([readFile('/proc/net/tcp', 'latin1'), socketsOf(browser())])
    return { listed, opened }
  })
  return async ({ localPort = 0, remoteAddress, remotePort = 0 }) => {
    // Each address of this computer has ports of its own, so from another one, a program can come with the number of the browser's port.
    if (remoteAddress !== '127.0.0.1') return false
    const { listed, opened } = await look()
    const [, number] = rowOf(remotePort, localPort).exec(listed) ?? []
    return opened.has(`socket:[${number}]`)
  }
}

/** Whether the system keeps secret what the browser has open, as some hardened ones do. Then none of its connections would count. */
export const hidesConnections = async (browser: Session) => process.platform === 'linux' && (await socketsOf(browser)).size === 0

/** An open connection as it is listed for whoever opened it. The sixth value after its state is its number. */
const rowOf = (from: number, to: number) => new RegExp(` ${loopback(from)} ${loopback(to)} 01(?: +\\S+){5} +([1-9]\\d*) `)
const loopback = (port: number) => `0100007F:${port.toString(16).toUpperCase().padStart(4, '0')}`

/** Each look begins after it was asked for. It takes some milliseconds, so everybody who asks meanwhile shares the next one. */
function forAllWhoWait<Seen>(look: () => Promise<Seen>): () => Promise<Seen> {
  let current: Promise<unknown> = Promise.resolve()
  let next: Promise<Seen> | undefined
  return () =>
    (next ??= current.then(() => {
      next = undefined
      const seen = look()
      current = seen.catch(() => {})
      return seen
    }))
}

async function socketsOf(browser: Session | undefined): Promise<Set<string>> {
  const { processInfo = [] } = (await browser?.send('SystemInfo.getProcessInfo')) ?? {}
  // Pages have no connections of their own. Which of the others has them depends on the browser.
  const folders = processInfo.flatMap(({ id, type }) => (type === 'renderer' || type === 'GPU' ? [] : `/proc/${id}/fd`))
  const opened = folders.map(async (folder) => {
    const names = await readdir(folder).catch(() => [])
    return Promise.all(names.map((name) => readlink(`${folder}/${name}`).catch(() => '')))
  })
  return new Set((await Promise.all(opened)).flat().filter((name) => name.startsWith('socket:')))
}
