import { statSync } from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { joint } from '@tesselwick/shared/joint.ts'
import { readLinesFrom } from '@tesselwick/workspace/lib/files/whole-lines.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { mkdirSync, readFileSync, rm, writeFileSync } from '../../base/files/own-data.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'

// What a turn changes on the disk is noted here before it happens: by the keeper for programs, and by the app for what it writes itself. Each
// turn has one journal, so everything is in the order in which it happened. It is complete at any moment, also if the app is killed.

/** What an original was like. `written` is in milliseconds. */
const StatsSchema = z.object({
  /** As `idOf` gives it. */
  id: z.string(),
  size: z.number(),
  mode: z.number(),
  written: z.number(),
  /** When anything about it last changed, such as its name. */
  changed: z.number().optional(),
  owner: z.tuple([z.number(), z.number()]).optional(),
  /** How many names a file had, if it had several. */
  names: z.number().optional(),
})

/** Why no original was kept. */
const LostSchema = z.enum(['no room', 'too slow', 'unreadable'])
export type Lost = z.infer<typeof LostSchema>

/** `copy`: the path of the original, in one of the stores. Absent for a folder, and where `lost` says why. */
const OriginalSchema = StatsSchema.extend({ copy: z.string().optional(), lost: LostSchema.optional() })
export type Original = z.infer<typeof OriginalSchema>

/**
 * One change that is about to happen, or has just happened. A change that was noted may still have failed, so look at the disk before relying
 * on it. All paths are real paths on the host, and none goes through a link.
 */
const WhatSchema = z.union([
  /** Something new is created at a free place. `isFile`: a regular file, or a further name of the one at `of`. */
  z.object({ made: z.string(), isFile: z.literal(true).optional(), of: z.string().optional() }),
  /** A file is written in place. Noted once for each program, until somebody else has written there. */
  z.object({ changed: z.string(), original: OriginalSchema }),
  /** Something loses its name: it is deleted, or replaced by a move that follows. `link`: where a removed link led. */
  z.object({ removed: z.string(), original: OriginalSchema, isFolder: z.literal(true).optional(), link: z.string().optional() }),
  z.object({ moved: z.string(), to: z.string(), id: z.string(), isFolder: z.literal(true).optional() }),
  /** Permissions are about to change from `mode`. */
  z.object({ permissions: z.string(), mode: z.number() }),
  /** How a program left a file that it had changed or made, noted once it had closed it. Whoever writes there later is somebody else. */
  z.object({ left: z.string(), id: z.string(), size: z.number(), written: z.number() }),
  /** Somebody else has written there, as the app has learned at `since`, while a program may still have the file open. */
  z.object({ others: z.string(), since: z.number().optional() }),
  /** The person has renamed or moved something with the app, which Undo leaves as it is. */
  z.object({ renamed: z.string(), to: z.string() }),
  /** What the turn found at `kept` with this id, and removed, has been put together again at `to`, where it has the id `as`. */
  z.object({ kept: z.string(), id: z.string(), to: z.string(), as: z.string() }),
  /** A program was kept from emptying a file of which no copy could be kept. Nothing has changed. */
  z.object({ refused: z.string(), lost: LostSchema }),
  /** Something changed that couldn't be followed, so the turn can't be taken back whole. `at` is where, if that is known. */
  z.object({ missed: z.string(), at: z.string().optional() }),
])
export type What = z.infer<typeof WhatSchema>

const ChangeSchema = z.intersection(
  WhatSchema,
  z.object({
    /** In milliseconds. */
    time: z.number(),
    /** The call that did it: the part of its message, or a name of its own. */
    call: z.string(),
  }),
)
export type Change = z.infer<typeof ChangeSchema>

/** The places at which something was changed. */
export function placesOf(change: Change): string[] {
  if ('made' in change) return [change.made]
  if ('changed' in change) return [change.changed]
  if ('removed' in change) return [change.removed]
  return 'moved' in change ? [change.moved, change.to] : []
}

/** Where everything is that belongs to changes: the journals, and the originals that are on the same disk. Closed to all agents. */
export const changesDir = (): string => path.join(getWorkspaceConfig().workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.changes)
const journalsDir = () => path.join(changesDir(), 'journals')
/** Its lines are changes as JSON. */
export const fileOf = (journal: string): string => path.join(journalsDir(), `${journal}.jsonl`)

const running = new Map<SessionId, string>()
const open = new Set<string>()
/** Those of all turns that have ended, also once nothing is left of them on the disk. */
const over = new Set<string>()

/** Begins the journal of a session's next turn, and returns its name. */
export function beginJournal({ sessionId }: OfSession): string {
  // A turn that was stopped may still be ending.
  endJournal(sessionId)
  const journal = `${sessionId}-${Date.now().toString(36)}`
  over.delete(journal)
  running.set(sessionId, journal)
  open.add(journal)
  return journal
}
/** When a journal's turn began, in milliseconds. */
export const beganAt = (journal: string): number => Number.parseInt(journal.slice(journal.lastIndexOf('-') + 1), 36)
/** The session whose turn it is. */
export const sessionOf = (journal: string): string => journal.slice(0, journal.lastIndexOf('-'))
export function endJournal(sessionId: SessionId): void {
  const journal = running.get(sessionId)
  if (journal !== undefined) over.add(journal)
  running.delete(sessionId)
}
export const isTurnOver = (journal: string): boolean => over.has(journal)

/** The journal of a session's running turn. Only the main thread knows it: pass it on as `changes` of the call (`call-context.ts`). */
export const journalOf = (sessionId: SessionId): string | undefined => running.get(sessionId)
/** Those of all running turns. */
export const runningJournals = (): string[] => Array.from(running.values())
/** Also those of ended turns whose programs go on, or have only just ended. */
export const openJournals = (): string[] => Array.from(open)

/** Adds what the app itself changes for a call, right before it does. Throws if the disk takes nothing. */
export function noteChange(journal: string, call: string, what: What): void {
  const line = `${JSON.stringify({ ...what, time: Date.now(), call } satisfies Change)}\n`
  mkdirSync(journalsDir(), { recursive: true, mode: 0o700 })
  writeFileSync(fileOf(journal), line, { flag: 'a' })
}

/** Whether a turn has changed exactly this place. Reads all of its journal. */
export function isTold(journal: string, place: string): boolean {
  try {
    return readFileSync(fileOf(journal), 'utf8').includes(JSON.stringify(place))
  } catch {
    return false // Nothing was noted, or all of it has been saved.
  }
}

/** How many bytes a journal has by now. What follows is read from there. */
export const journalLength = (journal: string): number => statSync(fileOf(journal), { throwIfNoEntry: false })?.size ?? 0

/** Reads what was noted since byte `from`. `end` is where to go on. */
export async function changesIn(journal: string, from = 0): Promise<{ changes: Change[]; end: number }> {
  const { end, lines } = await readLinesFrom(fileOf(journal), from).catch(() => ({ end: from, lines: [] }))
  const changes: Change[] = []
  for (const [index, line] of lines.entries()) {
    // A command can change tens of thousands of files, and the app must answer in between.
    if (index % PARSED_AT_ONCE === PARSED_AT_ONCE - 1) await nextTurn()
    const change = parseChange(line)
    if (change) changes.push(change)
  }
  return { end, changes }
}
const PARSED_AT_ONCE = 500

/** Undefined if a full disk or a power cut left the line incomplete. */
export function parseChange(line: string): Change | undefined {
  try {
    return ChangeSchema.parse(JSON.parse(line))
  } catch {
    return undefined
  }
}

/** Called before a journal goes, with the last chance to read what an ended turn's programs have changed. */
export const journalGoes = joint('journalGoes', async (_journal: string): Promise<void> => {})

/** What was noted goes, while the originals stay. */
export async function forgetJournal(journal: string): Promise<void> {
  await journalGoes()(journal)
  open.delete(journal)
  await rm(fileOf(journal), { force: true })
}

/** Also removes the originals, when nobody can need them any more. */
export async function forgetChanges(journal: string): Promise<void> {
  await forgetJournal(journal)
  await rm(path.join(changesDir(), 'originals', journal), { recursive: true, force: true })
}
