import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { currentCall, withinCall, type TreeListener } from '../../base/turns/call-context.ts'
import { runProgram } from '../../base/run-program.ts'
import { readProcessTable, type ProcessTable } from './process-table.ts'
import { groupIsAlive, processExists, programGroup, signalPrograms, signalProcess, signalProcessGroup } from './signals.ts'

/** How long a program has to end by itself once it was asked to. */
export const GRACEFUL_EXIT_MS = 2000
/** How long the system has to clear away what it was told to end. */
export const FORCE_EXIT_MS = 2000
const TASKKILL_TIMEOUT_MS = 10_000
const FIRST_LOOK_MS = 10
const MAX_LOOK_MS = 100

/** A tree was told to end, and its end was not confirmed. */
export class SubprocessTreeTerminationError extends Error {
  override readonly name = 'SubprocessTreeTerminationError'
  readonly pid: number

  constructor(pid: number) {
    super(`Could not confirm that process ${pid} and what it started have ended; they may still be running.`)
    this.pid = pid
  }
}

/** Ends a program with everything it started. True once all of it is gone, false when that was not confirmed. */
export async function terminateSubprocessTree(pid: number): Promise<boolean> {
  if (process.platform === 'win32') return taskkill(pid)
  const table = await readProcessTable()
  const groups = groupsOf(programGroup(pid), table)
  for (const group of groups) attempt(() => signalPrograms(group, 'SIGTERM', table))
  if (await allExit(groups, GRACEFUL_EXIT_MS)) return true
  const reached = groups.map((group) => attempt(() => signalProcessGroup(group, 'SIGKILL')))
  return !reached.includes(true) || allExit(groups, FORCE_EXIT_MS)
}

/** Ends one process of a tree; the rest keeps running, except on Windows. */
export async function terminateProcess(pid: number): Promise<boolean> {
  if (process.platform === 'win32') return taskkill(pid)
  const isGone = () => !processExists(pid)
  if (!attempt(() => signalProcess(pid, 'SIGTERM')) || (await waitForExit(isGone, GRACEFUL_EXIT_MS))) return true
  return !attempt(() => signalProcess(pid, 'SIGKILL')) || waitForExit(isGone, FORCE_EXIT_MS)
}

/** Ends a process with all that it started; what it was started by keeps running. */
export async function terminateWithDescendants(pid: number): Promise<boolean> {
  const tree = treeOf(pid, await readProcessTable())
  return (await Promise.all([...tree].map(terminateProcess))).every(Boolean)
}

/** True once no process of the group runs any more, false when the time ran out. */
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
/** One listener for every tree that this thread starts, whoever runs it. */
export function observeSubprocessTrees(listener: TreeListener | undefined): void {
  observer = listener
}

export const withSubprocessTreeListener = <Answer>(listener: TreeListener, work: () => Answer): Answer =>
  withinCall({ treeListener: listener }, work)
const currentSubprocessTreeListener = (): TreeListener | undefined => currentCall().treeListener

/**
 * Called right after a program was started, without a pid when it never did. The signal's abort ends
 * the whole tree. The answered function is awaited once the program and its output are done; it
 * rejects with `SubprocessTreeTerminationError` when the tree was told to end and may still run.
 */
export function watchSubprocessTree({ pid, signal }: { pid?: number; signal?: AbortSignal }): () => Promise<void> {
  if (pid === undefined) return async () => {}
  const listeners = [observer, currentSubprocessTreeListener()]
  for (const listener of listeners) listener?.started(pid)

  let termination: Promise<void> | undefined
  // Whoever gives the signal may do so from within a script, where the interpreter lets nothing wait or look around.
  const terminate = AsyncLocalStorage.bind(() => {
    termination ??= terminateSubprocessTree(pid).then((isGone) => {
      if (!isGone) throw new SubprocessTreeTerminationError(pid)
    })
    // Held for whoever awaits the end.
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
 * The group that a program leads, and the groups that its descendants made for themselves. A group
 * whose leader is no descendant is somebody else's, and a program may have joined it to be spared.
 */
const groupsOf = (leader: number, table: ProcessTable | undefined): number[] =>
  [...treeOf(leader, table)].filter((pid) => pid === leader || table?.get(pid)?.pgid === pid)

function treeOf(first: number, table: ProcessTable | undefined): Set<number> {
  const children = Map.groupBy(table?.values() ?? [], ({ ppid }) => ppid)
  const tree = new Set([first])
  // The set grows while it is gone through.
  for (const pid of tree) for (const child of children.get(pid) ?? []) tree.add(child.pid)
  return tree
}

const allExit = async (groups: number[], timeoutMs: number) =>
  (await Promise.all(groups.map((group) => waitForProcessGroupExit(group, timeoutMs)))).every(Boolean)

/** A process that may not be signalled is waited for like any other: whether it ends is what counts. */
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
