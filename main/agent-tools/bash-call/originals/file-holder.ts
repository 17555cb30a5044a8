import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { captureFor } from '../../../base/capture-exception.ts'
import { followMoves } from '../../../base/files/moves.ts'
import { followPersonsFiles } from '../../../base/files/persons-files.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { type Changes, type HeldPlaces, type HoldsLarge, NO_CHANGES, type PersonsDoing, seenAt, seenOf } from './held-files.ts'

/** Holds files for a call, asks what became of them, or lets them go. `rest` says that a reply has ended. */
export type HoldAsked =
  | { call: number; places: readonly string[]; isLook: boolean; large?: HoldsLarge }
  | { call: number; became: HeldPlaces }
  | { call: number; isLetGo: true }
  | { call: number; movedTo: readonly string[] }
  | { persons: PersonsDoing }
  | 'rest'
export type HolderMessage = 'started' | { call: number; changes: Changes }

/** In the built app, this file is next to the bundled main process. */
const ENTRY = new URL(import.meta.filename.endsWith('.ts') ? './hold-worker.ts' : './hold-worker.js', import.meta.url)
/** After this long without use, the thread ends and forgets the files it held. */
const IDLE_MS = 120_000
/** The longest that a disk may hold up a command. */
const ANSWERS_WITHIN_MS = 10_000

type Holder = {
  worker: Worker
  started: Promise<void>
  /** Calls whose files are held. */
  open: Set<number>
  waiting: Map<number, (changes: Changes) => void>
  /** Answers whoever waits. The next question starts another thread. */
  lose: () => void
  idle?: NodeJS.Timeout
}
let current: Holder | undefined
let lastCall = 0

function startFileHolder(): Holder {
  if (current) return current
  const { promise: started, resolve: hasStarted } = Promise.withResolvers<void>()
  const worker = new Worker(ENTRY)
  const lose = () => {
    for (const end of unfollow) end()
    if (current === holder) current = undefined
    hasStarted()
    for (const answer of holder.waiting.values()) answer(NO_CHANGES)
  }
  const holder: Holder = { worker, lose, open: new Set(), started, waiting: new Map() }
  worker.unref()
  const tell = (persons: PersonsDoing) => {
    if (holder.open.size) holder.worker.postMessage({ persons } satisfies HoldAsked)
  }
  const unfollow = [
    followMoves({
      after({ by, from, kind, to }, undone) {
        // What an agent's command removes goes to the trash, and comes back from there.
        if ((by === 'agent' && kind !== 'trashed') || undone) return
        const isTrashed = kind === 'trashed'
        tell(kind === 'copied' ? { at: to } : { from, to, isTrashed, isAgents: by === 'agent' })
      },
    }),
    followPersonsFiles(({ at, saved }) => {
      if (!saved || !holder.open.size) return tell({ at })
      const { bytes, was } = saved
      const there = seenAt(at)
      // A command may have removed or overwritten the file again at once.
      const gone = { changedAt: 0, id: '', mode: was?.mode ?? 0o600, size: bytes.length, writtenAt: 0 }
      tell({ at, saved: { bytes, seen: there?.size === bytes.length ? there : gone, was: was && seenOf(was) } })
    }),
  ]
  worker
    .on('message', (told: HolderMessage) => (told === 'started' ? hasStarted() : holder.waiting.get(told.call)?.(told.changes)))
    .on('error', lose)
    .on('exit', lose)
  current = holder
  return holder
}

let emptied: { folder: string; done: Promise<void> } | undefined

/** Removes the copies of large files that the app has left when it was killed. Returns their folder. */
export async function removeLeftCopies(): Promise<string> {
  const folder = path.join(getWorkspaceConfig().workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.heldFiles)
  // Later, commands that run need what is there.
  if (emptied?.folder !== folder)
    emptied = { folder, done: rm(folder, { recursive: true, force: true }).catch(captureFor('file-versions')) }
  await emptied.done
  return folder
}

/** Without such a folder, as on a full disk, commands still run. */
async function copiesFolder(): Promise<string | undefined> {
  try {
    const folder = await removeLeftCopies()
    await mkdir(folder, { recursive: true, mode: 0o700 })
    return folder
  } catch (error) {
    captureFor('file-versions')(error)
    return undefined
  }
}

export type HeldFiles = {
  /** Returns what became of the files until this was first called. After `letGo`, only file times tell what has changed. */
  changes: () => Promise<Changes>
  /** Always call this at the end. Until then, earlier contents can be read. */
  letGo: () => Promise<unknown>
}

/**
 * Remembers the contents of files before a command runs, and of large ones if it is said where the command can't write. With `isLook`, only
 * which files there are.
 */
export async function holdFiles(
  places: readonly string[],
  { closed, isLook = false }: { closed?: readonly string[]; isLook?: boolean } = {},
): Promise<HeldFiles> {
  const folder = closed && (await copiesFolder())
  const holder = startFileHolder()
  let call = ++lastCall
  // Nothing is kept in memory for as long as a server runs.
  if (!isLook) holder.open.add(call)
  await ask(holder, { call, isLook, places, ...(closed && folder !== undefined && { large: { closed, folder } }) })
  const became = { isLook, places, since: Date.now() }
  let found: Promise<Changes> | undefined
  const changes = async () => {
    const answer = await ask(startFileHolder(), { call, became })
    // The disk doesn't answer, so anything may have changed.
    return answer === NO_CHANGES ? { ...NO_CHANGES, partly: Array.from(places) } : answer
  }
  return {
    changes: () => (found ??= changes()),
    letGo() {
      const isLetGo = ask(holder, { call, isLetGo: true })
      holder.open.delete(call)
      call = ++lastCall
      found = undefined
      return isLetGo
    },
  }
}

/** Removes the copies of large files that the commands of a reply needed. */
export const endHolding = (): void => current?.worker.postMessage('rest' satisfies HoldAsked)

/** Returns where things were before the commands that run now moved them to the given places. */
export async function placesBeforeMoves(places: readonly string[]): Promise<ReadonlyMap<string, string>> {
  const { moved } = current?.open.size ? await ask(current, { call: ++lastCall, movedTo: places }) : NO_CHANGES
  return new Map(moved.map(({ from, to }) => [to, from]))
}

async function ask(holder: Holder, asked: Extract<HoldAsked, { call: number }>): Promise<Changes> {
  const { lose, open, waiting, worker } = holder
  if (current !== holder) return NO_CHANGES
  clearTimeout(holder.idle)
  const { promise, resolve } = Promise.withResolvers<Changes>()
  waiting.set(asked.call, resolve)
  worker.ref()
  // Don't count the thread's start towards the limit: a slow start on a busy computer says nothing about the disk.
  await holder.started
  // The requests of other chats are served first, so allow time for each.
  const givesUp = setTimeout(() => {
    // A thread that waits for a disk only ends once that answers.
    void worker.terminate()
    lose()
  }, ANSWERS_WITHIN_MS * waiting.size)
  try {
    worker.postMessage(asked)
    return await promise
  } finally {
    clearTimeout(givesUp)
    waiting.delete(asked.call)
    if (!waiting.size) worker.unref()
    if (!open.size) holder.idle = setTimeout(() => void worker.terminate(), IDLE_MS).unref()
  }
}
