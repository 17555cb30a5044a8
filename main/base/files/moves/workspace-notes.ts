import { randomUUID } from 'node:crypto'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { MOVES_DOMAIN } from '@tesselwick/workspace/lib/synced/domains.ts'
import { foldSyncedFiles, type SyncedPlace } from '@tesselwick/workspace/lib/synced/synced-files.ts'
import type { SyncedOp } from '@tesselwick/workspace/lib/synced/synced-lines.ts'
import { openSyncedStore } from '@tesselwick/workspace/lib/synced/synced-store.ts'
import { z } from 'zod'
import { MoveTrail, type Places } from './move-trail.ts'

// The computers of a workspace tell each other what was moved in it, each in a file of its own. A sync service may bring the note before the
// files, after them, or while both places exist.

/** Names below the workspace. Anybody who shares the workspace can write notes, so none may lead out of it or into the app's own data. */
const NamesSchema = z
  .array(z.string().refine((name) => name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name)))
  .refine(([first]) => first !== undefined && first.toLowerCase() !== PRIVATE_FOLDER_NAME)
const NoteSchema = z.object({ from: NamesSchema, to: NamesSchema })

function placesOf(rootDir: string, value: unknown): Places | undefined {
  const note = NoteSchema.safeParse(value).data
  return note && { from: path.join(rootDir, ...note.from), to: path.join(rootDir, ...note.to) }
}

/** Everything that the workspace's computers have noted until now. */
export function notedMovesIn(rootDir: string): MoveTrail {
  const { devicesDir } = workspaceLayout(rootDir)
  const notes = Array.from(foldSyncedFiles({ devicesDir, domain: MOVES_DOMAIN }).entries().values())
  return new MoveTrail(notes.flatMap((value) => placesOf(rootDir, value) ?? []).map((places, at) => ({ ...places, at })))
}

/** Git, editors and sync services remove a file for a moment when they replace it. */
const GONE_FOR_MS = 1000

type Noting = SyncedPlace & {
  rootDir: string
  /** The notes of other computers that have been followed here. */
  isFollowed: (id: string) => boolean
  /** Called for each new note of another computer, and at each start until it is followed. */
  onAnnounced: (move: Places) => unknown
  /**
   * Called once the thing has left its old place here too, in the order of the notes. If it was moved again before it arrived, `to` is where
   * it is now; `noted` is this move alone.
   */
  onMoved: (move: Places, noted: Places & { id: string }) => unknown
  onError: (error: unknown) => void
  lookEveryMs?: number
}

export type WorkspaceNotes = {
  /** Notes a move before it is made. Call the returned function if it fails. Does nothing for moves outside the workspace. */
  note: (move: Places) => Promise<() => Promise<unknown>>
  close: () => void
}

export async function openWorkspaceNotes(noting: Noting): Promise<WorkspaceNotes> {
  const { device, devicesDir, isFollowed, lookEveryMs = 10_000, onAnnounced, onError, onMoved, rootDir } = noting
  const store = await openSyncedStore({ device, devicesDir, domain: MOVES_DOMAIN, onError })
  const own = `${device}/`
  const waiting = new Map<string, Places & { at: number }>()
  const seen = new Set<string>()
  let isClosed = false
  /** Everything that was noted. The order counts, not the time. */
  const trail = new MoveTrail()

  async function look() {
    for (const [id, value] of store.entries()) {
      if (seen.has(id)) continue
      seen.add(id)
      const move = placesOf(rootDir, value)
      if (!move) continue
      const noted = { ...move, at: seen.size }
      trail.add(noted)
      if (id.startsWith(own) || isFollowed(id)) continue
      waiting.set(id, noted)
      await onAnnounced(move)
    }
    const arrived: [Places, Places & { id: string }][] = []
    // From the latest note back: if a thing arrives just now, none of its earlier moves is left behind by a later one.
    for (const [id, { at, from, to }] of Array.from(waiting).toReversed()) {
      if (await isThere(from)) continue
      const [last = to] = (await isThere(to)) ? [to] : trail.placesAfter(from, at)
      if (await isThere(last))
        arrived.unshift([
          { from, to: last },
          { from, id, to },
        ])
    }
    if (arrived.length) await sleep(GONE_FOR_MS, undefined, { ref: false })
    for (const [move, noted] of arrived) {
      if (isClosed || (await isThere(move.from))) continue
      waiting.delete(noted.id)
      await onMoved(move, noted)
    }
  }
  let last = Promise.resolve()
  const lookInTurn = () => void (last = last.then(look).catch(onError))
  const stop = store.subscribe(lookInTurn)
  const timer = setInterval(() => waiting.size && lookInTurn(), lookEveryMs).unref()
  lookInTurn()

  let ops: SyncedOp[] = []
  let lastWrite: Promise<unknown> = Promise.resolve()
  let nextWrite: Promise<unknown> | undefined
  /** An agent can move thousands of files one by one. What comes during a write is written together. */
  function write(op: SyncedOp): Promise<unknown> {
    ops.push(op)
    nextWrite ??= lastWrite.then(() => {
      const together = ops
      ops = []
      nextWrite = undefined
      const written = store.apply(together)
      lastWrite = written.catch(() => {}) // Those who wait for it get the error.
      return written
    })
    return nextWrite
  }

  return {
    async note({ from, to }) {
      const value = NoteSchema.safeParse({ from: namesIn(rootDir, from), to: namesIn(rootDir, to) }).data
      if (!value) return async () => {}
      const key = own + randomUUID()
      await write({ t: 'set', key, value })
      return () => write({ t: 'del', key })
    },
    close() {
      isClosed = true
      clearInterval(timer)
      stop()
      store.close()
    },
  }
}

const namesIn = (rootDir: string, place: string) => hostPathWithin(rootDir, place)?.split('/').filter(Boolean) ?? []

const isThere = (place: string) =>
  lstat(place).then(
    () => true,
    () => false,
  )
