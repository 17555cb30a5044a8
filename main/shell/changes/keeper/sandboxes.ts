import { closeSync, openSync, readFileSync, readlinkSync } from 'node:fs'
import { openProcess } from '../../../base/system-calls.ts'
import type { Folder } from './lookups.ts'
import { mountTable, type MountTable } from './mount-view.ts'
import { openTurnNotes, type TurnNotes } from './turn-notes.ts'

// Whose call it is that was reported. Each sandbox has its own process namespace, which also holds what goes on in the background after its
// command. Its first process is the launcher, which carries the mark of the app.

const PROGRAM_MARK = /(?:^|\0)TESSELWICK_PROGRAM=[\w-]*\/[\w-]*\/([\w-]+)\/([\w-]+)(?:\0|$)/

export type Sandbox = {
  call: string
  notes: TurnNotes
  /** The launcher, which stays as its first process. */
  first: number
  /** Its root folder, and what tells its end. While the latter is open, no other sandbox gets the number of its namespace. */
  root: number
  life: number
  /** Its own `/proc`, which lists only its processes. */
  processes: number
  mounts: MountTable
  computer: MountTable
  folders: Map<string, Folder>
  /** The working folders of threads. */
  workingFolders: Map<number, string>
  /** When one of them last went elsewhere. */
  entered: number
}

/** Call this when a folder gets another name, or none. */
export function forgetFolders({ folders, workingFolders }: Sandbox): void {
  folders.clear()
  workingFolders.clear()
}

/** How long a thread counts as the same one. Their numbers are used again. */
const KNOWN_MS = 100
/** Later commands of a turn also change what earlier ones have made. */
const MOST_TURNS = 30

export function openSandboxes(store: string, isNext: boolean) {
  const own = readlinkSync('/proc/self/ns/pid')
  const sandboxes = new Map<string, Sandbox>()
  const threads = new Map<number, Sandbox | undefined>()
  const turns = new Map<string, TurnNotes>()
  let since = 0
  let all: readonly Sandbox[] = []

  function look(thread: number): Sandbox | undefined {
    const namespace = readlinkSync(`/proc/${thread}/ns/pid`)
    // The launcher before it has a namespace of its own.
    if (namespace === own) return undefined
    const known = sandboxes.get(namespace)
    if (known) return known.first === thread ? undefined : known
    const first = firstOf(thread)
    // The launcher still sets up the folders.
    if (first === thread) return undefined
    const [, journal, call] = PROGRAM_MARK.exec(readFileSync(`/proc/${first}/environ`, 'latin1')) ?? []
    const life = journal && call ? openProcess(first) : undefined
    if (life === undefined) return undefined
    const sandbox: Sandbox = {
      call,
      notes: notesOf(journal),
      first,
      root: openSync(`/proc/${first}/root`, 'r'),
      life,
      processes: openSync(`/proc/${first}/root/proc`, 'r'),
      mounts: mountTable(first),
      computer: mountTable('self'),
      folders: new Map(),
      workingFolders: new Map(),
      entered: 0,
    }
    sandboxes.set(namespace, sandbox)
    all = [...sandboxes.values()]
    return sandbox
  }

  function notesOf(journal: string): TurnNotes {
    const notes = turns.get(journal) ?? openTurnNotes(store, journal, isNext)
    turns.delete(journal)
    turns.set(journal, notes)
    for (const [name, old] of turns) {
      if (turns.size <= MOST_TURNS) break
      if (!all.some((sandbox) => sandbox.notes === old)) turns.delete(name)
    }
    return notes
  }

  return {
    /** The sandbox of a thread. Undefined for its launcher. */
    of(thread: number): Sandbox | undefined {
      const now = Date.now()
      if (now - since > KNOWN_MS) {
        threads.clear()
        for (const sandbox of sandboxes.values()) forgetFolders(sandbox)
        since = now
      }
      if (threads.has(thread)) return threads.get(thread)
      const found = look(thread)
      threads.set(thread, found)
      return found
    },
    /** Undefined if no program has changed anything for this journal. */
    knownNotes: (journal: string) => turns.get(journal) ?? (isNext ? notesOf(journal) : undefined),
    /** The same list until one begins or ends. */
    all: (): readonly Sandbox[] => all,
    /** Nothing stays open on a disk after its last command there. */
    end(ended: Sandbox) {
      for (const [namespace, sandbox] of sandboxes) if (sandbox === ended) sandboxes.delete(namespace)
      all = [...sandboxes.values()]
      threads.clear()
      closeSync(ended.root)
      closeSync(ended.life)
      closeSync(ended.processes)
      if (!all.some(({ notes }) => notes === ended.notes)) ended.notes.close()
    },
  }
}

function firstOf(process: number): number {
  for (let each = process; ;) {
    const status = readFileSync(`/proc/${each}/status`, 'latin1')
    // Its number in each of its namespaces, from the outside to the inside.
    const numbers = /^NStgid:\t(.+)$/m.exec(status)?.[1].split('\t')
    if (numbers?.[1] === '1') return each
    each = Number(/^PPid:\t(\d+)/m.exec(status)?.[1])
    if (!(each > 1)) throw new Error('its sandbox is unknown')
  }
}
