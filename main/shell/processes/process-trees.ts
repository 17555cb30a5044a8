import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { currentCall, type TreeListener } from '../../base/turns/call-context.ts'
import { runProgram } from '../../base/run-program.ts'
import { readProcessTable, type ProcessTable } from './process-table.ts'
import { groupIsAlive, processExists, programGroup, signalPrograms, signalProcess, signalProcessGroup } from './signals.ts'

/** How long a program may take to end after being asked to. */
export const GRACEFUL_EXIT_MS = 2000
/** How long to wait for the system after killing a process. */
export const FORCE_EXIT_MS = 2000
const TASKKILL_TIMEOUT_MS = 10_000
const FIRST_LOOK_MS = 10
const MAX_LOOK_MS = 100

/** A process tree was told to end, but may still be running. */
export class SubprocessTreeTerminationError extends Error {
  override readonly name = 'SubprocessTreeTerminationError'
  readonly pid: number

  constructor(pid: number) {
    super(`Could not confirm that process ${pid} and what it started have ended; they may still be running.`)
    this.pid = pid
  }
}

/** Ends a program with everything that it started. Returns true once all of it is gone, or false if that couldn't be confirmed. */
export async function terminateSubprocessTree(pid: number): Promise<boolean> {
  if (process.platform === 'win32') return taskkill(pid)
  const table = await readProcessTable()
  const groups = groupsOf(programGroup(pid), table)
  for (const group of groups) attempt(() => signalPrograms(group, 'SIGTERM', table))
  if (await allExit(groups, GRACEFUL_EXIT_MS)) return true
  const reached = groups.map((group) => attempt(() => signalProcessGroup(group, 'SIGKILL')))
  return !reached.includes(true) || allExit(groups, FORCE_EXIT_MS)
}

/** Ends one process of a tree. The others continue to run, except on Windows. */
export async function terminateProcess(pid: number): Promise<boolean> {
  if (process.platform === 'win32') return taskkill(pid)
  const isGone = () => !processExists(pid)
  if (!attempt(() => signalProcess(pid, 'SIGTERM')) || (await waitForExit(isGone, GRACEFUL_EXIT_MS))) return true
  return !attempt(() => signalProcess(pid, 'SIGKILL')) || waitForExit(isGone, FORCE_EXIT_MS)
}

/** Ends a process with everything that it started, but not its parents. */
export async function terminateWithDescendants(pid: number): Promise<boolean> {
  const tree = treeOf(pid, await readProcessTable())
  return (await Promise.all([...tree].map(terminateProcess))).every(Boolean)
}

/** Resolves to true once no process of the group is running, or to false after the time limit. */
export const waitForProcessGroupExit = (group: number, timeoutMs: number): Promise<boolean> =>
  waitForExit(async () => !(await groupIsAlive(group)), timeoutMs)

export async function waitForExit(isGone: () => boolean | Promise<boolean>, timeoutMs: number): Promise<boolean> {
  const deadline = performance.now() + timeoutMs
  for (let pause = FIRST_LOOK_MS; ; pause = Math.min(pause * 2, MAX_LOOK_MS)) {
    if (await isGone()) return true
    if (performance.now() >= deadline) return false
    await sleep(Math.min(pause, deadline - performance.now()))
  }
}

let observer: TreeListener | undefined
/** Sets the only listener for all trees that this thread starts. */
export function observeSubprocessTrees(listener: TreeListener | undefined): void {
  observer = listener
}

/**
 * Call it right after starting a program, without a pid if the start failed. Aborting the signal ends the whole tree. Await the returned
 * function once the program and its output have ended. It rejects with `SubprocessTreeTerminationError` if the tree was told to end but may
 * still be running.
 */
export function watchSubprocessTree({ pid, signal }: { pid?: number; signal?: AbortSignal }): () => Promise<void> {
  if (pid === undefined) return async () => {}
  const listeners = [observer, currentCall().treeListener]
  for (const listener of listeners) listener?.started(pid)

  let termination: Promise<void> | undefined
  // The signal may be aborted from within a script, where the interpreter doesn't allow waiting or looking at processes. So use the context
  // from outside.
  const terminate = AsyncLocalStorage.bind(() => {
    termination ??= terminateSubprocessTree(pid).then((isGone) => {
      if (!isGone) throw new SubprocessTreeTerminationError(pid)
    })
    // Whoever awaits the end gets the error.
    termination.catch(() => {})
  })
  if (signal?.aborted) terminate()
  else signal?.addEventListener('abort', terminate, { once: true })

  return async () => {
    signal?.removeEventListener('abort', terminate)
    for (const listener of listeners) listener?.settled(pid)
    await termination
  }
}

/**
 * The group that a program leads, and those that its descendants created. A group whose leader isn't a descendant belongs to somebody else,
 * even if the program has joined it.
 */
const groupsOf = (leader: number, table: ProcessTable | undefined): number[] =>
  [...treeOf(leader, table)].filter((pid) => pid === leader || table?.get(pid)?.pgid === pid)

function treeOf(first: number, table: ProcessTable | undefined): Set<number> {
  const children = Map.groupBy(table?.values() ?? [], ({ ppid }) => ppid)
  const tree = new Set([first])
  // The set grows during the loop.
  for (const pid of tree) for (const child of children.get(pid) ?? []) tree.add(child.pid)
  return tree
}

const allExit = async (groups: number[], timeoutMs: number) =>
  (await Promise.all(groups.map((group) => waitForProcessGroupExit(group, timeoutMs)))).every(Boolean)

/** Ignores a process that may not be signaled. It is waited for like any other, since only its end matters. */
function attempt(signal: () => boolean) {
  try {
    return signal()
  } catch {
    return true
  }
}

async function taskkill(pid: number) {
  const ended = await runProgram('taskkill', ['/pid', String(pid), '/t', '/f'], { timeoutMs: TASKKILL_TIMEOUT_MS })
  return ended.code === 0 || !processExists(pid)
}
