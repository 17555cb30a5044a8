import { readFile, readlink } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { entriesAt } from '../../../permissions/places/host-paths.ts'
import { untilNoted } from '../../changes/start-watched.ts'
import { isLauncher, processExists } from '../signals.ts'
import { firstOnes } from './left-of-session.ts'
import { readMarkedPrograms } from './marked-programs.ts'

/** A program whose changes are noted in a journal, and which may make more. */
export type JournalProgram = {
  pid: number
  command: string
  call: string
  /** Whether it, or something that it started, waits for others to connect. */
  isServer: boolean
}

/** What still runs of the programs that were started for a journal. Also knows those of an app that was killed. */
export async function programsOf(journal: string): Promise<JournalProgram[]> {
  const all = (await readMarkedPrograms()).filter((program) => program.journal === journal && !isLauncher(program))
  if (!all.length) return []
  const ports = await listeningSockets()
  const servers = new Set<number>()
  for (const { pid } of all) if (await listensOn(pid, ports)) servers.add(pid)
  const isOf = (first: number, pid: number): boolean => {
    if (first === pid) return true
    const parent = all.find((program) => program.pid === pid)?.ppid
    return parent !== undefined && isOf(first, parent)
  }
  return firstOnes(all).map(({ call = '', command, pid }) => ({
    pid,
    command,
    call,
    isServer: Array.from(servers).some((server) => isOf(pid, server)),
  }))
}

const LOOK_MS = 300

/** Resolves once none of them runs any more, and all that they have changed is noted. */
export async function programsEnded(journal: string, signal?: AbortSignal): Promise<void> {
  for (let running = await programsOf(journal); running.length; running = await programsOf(journal)) {
    while (running.some(({ pid }) => processExists(pid))) await sleep(LOOK_MS, undefined, { ref: false, ...(signal && { signal }) })
  }
  await untilNoted(journal)
}

/** The numbers of all sockets to which others can connect over the network, as the system lists them. */
async function listeningSockets(): Promise<Set<string>> {
  const LISTENS = '0A'
  const tables = await Promise.all(['tcp', 'tcp6'].map((kind) => readFile(`/proc/net/${kind}`, 'utf8').catch(() => '')))
  const rows = tables.flatMap((table) => table.split('\n').slice(1)).map((row) => row.trim().split(/\s+/))
  return new Set(rows.flatMap(([, , , state, , , , , , inode]) => (state === LISTENS && inode ? `socket:[${inode}]` : [])))
}

async function listensOn(pid: number, sockets: ReadonlySet<string>): Promise<boolean> {
  for (const { name } of await entriesAt(`/proc/${pid}/fd`))
    if (sockets.has(await readlink(`/proc/${pid}/fd/${name}`).catch(() => ''))) return true
  return false
}
