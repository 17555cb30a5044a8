import { hash } from 'node:crypto'
import { realpathSync, statSync } from 'node:fs'
import { processMark, runningPid } from '@tesselwick/shared/processes/running-process.ts'
import { untilDiskAnswers } from '@tesselwick/workspace/lib/files/answering-disks.ts'
import { readJsonRecord, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { rmSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { PROJECT_FILE_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { AgentsInstructionsSchema, type AgentsInstructions } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { INSTRUCTIONS_DOMAIN } from '@tesselwick/workspace/lib/synced/domains.ts'
import { applySyncedOps, readSyncedFiles } from '@tesselwick/workspace/lib/synced/synced-files.ts'
import type { SyncedOp } from '@tesselwick/workspace/lib/synced/synced-lines.ts'
import { linesAdded } from '@tesselwick/workspace/lib/transcript/setup-changes.ts'
import { z } from 'zod'
import { identityNow } from '../../base/files/identity.ts'
import { rm } from '../../base/files/own-data.ts'
import { notedHere } from '../../base/noted-here.ts'
import { getTurnContext, turnKey } from '../../base/turns/call-context.ts'
import { noteInTurn } from '../../base/turns/notes-under-way.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { readActions } from '../../diagnostics/activity/reading/read-actions.ts'
import { withoutShownByAgents } from '../../diagnostics/activity/shown-by-agents.ts'
import { holdShared } from '../../shell/file-system/shared-folder.ts'
import { standingInstructions, standingInstructionsPath } from '../../shell/file-system/standing-instructions.ts'
import { instructionsFileIn } from '../../projects/projects/agents-file.ts'
import { readMarkedPrograms } from '../../shell/processes/left/marked-programs.ts'
import { runName } from '../../shell/processes/left/program-marks.ts'
import { nativeSandboxOff } from '../../shell/sandbox/wrap.ts'
import type { Undone } from './undo-setup-changes.ts'

// Agents may write the workspace's instructions, which all later chats follow. What they wrote is marked as theirs until the person has
// opened the file in the app. The marks travel with the workspace, as the file does.

/** By a digest of the line. */
const MarkSchema = z.object({
  /** If the person has opened the file since then, they have seen the line. */
  at: z.number(),
  device: z.string(),
})
/** Has a digest of the text that an agent last left. */
const LEFT = 'left'
/** Marks the whole text. Used for a change with more than `MOST_MARKS` lines. */
const ALL = 'all'
const MOST_MARKS = 2000
/** Goes before the digest of a line of the person's that an agent took out. If Undo or an agent brings it back, it is theirs again. */
const TAKEN_OUT = 'taken out '

const marksPlace = () => ({ devicesDir: workspaceLayout(getWorkspaceConfig().rootDir).devicesDir, domain: INSTRUCTIONS_DOMAIN })
/** Without indentation, so that an agent can't pass off its line as another one by moving it. */
const digestOf = (text: string) => hash('sha256', text.trim()).slice(0, 24)
const digestsIn = (text: string) => new Set(text.split('\n').map(digestOf))

function mark(ops: readonly SyncedOp[]): void {
  if (ops.length) applySyncedOps({ ...marksPlace(), device: thisDevice(), ops })
}

export async function markAgentsInstructions(
  { after, before }: Pick<AgentsInstructions, 'after' | 'before'>,
  at = Date.now(),
): Promise<void> {
  // What the person has seen until now doesn't include what comes back later.
  const { marks, takenOut } = await unseenMarks(before ?? '')
  const digestsOf = (lines: readonly string[]) => Array.from(new Set(lines.filter((each) => each.trim()).map(digestOf)))
  const added = digestsOf(linesAdded(before ?? '', after ?? '')).filter((line) => !takenOut.has(line))
  const removed = marks.has(ALL) ? [] : digestsOf(linesAdded(after ?? '', before ?? '')).filter((line) => !marks.has(line))
  const value = { at, device: thisDevice() }
  mark([
    ...(removed.length > MOST_MARKS ? [] : removed).map((line): SyncedOp => ({ t: 'set', key: `${TAKEN_OUT}${line}`, value: true })),
    ...(added.length > MOST_MARKS ? [ALL] : added).map((key): SyncedOp => ({ t: 'set', key, value })),
    { t: 'set', key: LEFT, value: digestOf(after ?? '') },
  ])
}

/** Splits the current instructions by who wrote them. */
export async function splitInstructionsByAuthor(text: string): Promise<{ own: string; agents: string; leftByAgent: boolean }> {
  await noteWorkOnInstructions()
  const { left, marks } = await unseenMarks(text)
  const [agents, own] = [true, false].map((isAgents) =>
    text
      .split('\n')
      .filter((each) => !each.trim() || (marks.has(ALL) || marks.has(digestOf(each))) === isAgents)
      .join('\n'),
  )
  return { agents, own, leftByAgent: left === digestOf(text) }
}

/** The marks of lines that the person hasn't seen. If they have opened the file since it was last changed, they have seen `text`. */
async function unseenMarks(text: string): Promise<{ marks: Set<string>; left: unknown; takenOut: Set<string> }> {
  await takeOverEarlierNotes()
  const entries = (await readSyncedFiles(marksPlace())).entries()
  // Another computer's lines may have arrived long after it wrote them.
  const arrivedAt = statSync(standingInstructionsPath(), { throwIfNoEntry: false })?.ctimeMs ?? 0
  const since = new Map(
    Array.from(entries).flatMap(([key, value]) => {
      const { data } = MarkSchema.safeParse(value)
      return data ? [[key, data.device === thisDevice() ? data.at : Math.max(data.at, arrivedAt)] as const] : []
    }),
  )
  const marks = new Set(since.keys())
  const left = entries.get(LEFT)
  const takenOut = new Set(Array.from(entries.keys()).flatMap((key) => (key.startsWith(TAKEN_OUT) ? key.slice(TAKEN_OUT.length) : [])))
  if (!marks.size) return { marks, left, takenOut }
  const lastSeen = Math.max(...(await personsActions(['edit', 'file'], Math.min(...since.values()))))
  const there = digestsIn(text)
  const seen = Array.from(since).flatMap(([key, at]) => (at <= lastSeen && (key === ALL || there.has(key)) ? key : []))
  // Record this now, because the person's history may be cleared later.
  mark(seen.map((key) => ({ t: 'del', key })))
  return { marks: marks.difference(new Set(seen)), left, takenOut }
}

const EarlierNotesSchema = z.object({ at: z.string(), left: z.string(), lines: z.array(z.string()) })

/** Earlier builds kept the agents' lines on this computer alone. */
async function takeOverEarlierNotes(): Promise<void> {
  const file = notedHere('instructions.json')
  const read = await readJsonRecord(file)
  const noted = read.kind === 'read' ? EarlierNotesSchema.safeParse(read.record).data : undefined
  if (!noted) return
  const value = { at: Date.parse(noted.at), device: thisDevice() }
  mark(noted.lines.map((line) => ({ t: 'set', key: digestOf(line), value })))
  await rm(file, { force: true })
}

/** What running turns changed, from before their first change to after their last. */
const changedBy = new Map<string, AgentsInstructions>()
const ChangedSchema = z.object({ instructions: AgentsInstructionsSchema })

/** Notes a change that an agent is known to have made. */
export async function noteInstructionsOfAgent(texts: { before: string | null; after: string | null }): Promise<void> {
  const turn = getTurnContext()
  if (turn) {
    const instructions = { file: PROJECT_FILE_NAME, before: (changedBy.get(turnKey(turn)) ?? texts).before, after: texts.after }
    changedBy.set(turnKey(turn), instructions)
    noteInTurn('setup', turn, [{ instructions }])
  }
  await markAgentsInstructions(texts)
}

/** What a turn changed. `lines` are the notes of one that was cut off. */
export function takeInstructionsOf(turn: OfSession, lines: readonly object[] = []): AgentsInstructions | undefined {
  const changed = changedBy.get(turnKey(turn)) ?? lines.map((line) => ChangedSchema.safeParse(line).data?.instructions).findLast(Boolean)
  changedBy.delete(turnKey(turn))
  return changed && changed.after !== changed.before ? changed : undefined
}

/**
 * The file's text while agents were working, and since when. If their programs could change it, later changes count as theirs, except for
 * what the person wrote in the app.
 */
const AtWorkSchema = z.object({
  at: z.string(),
  text: z.string().nullable(),
  /** Where the file is, if no program could change it. */
  held: z.string().optional(),
  /** Which file it is, and the programs that ran when it was first seen there. */
  file: z.string().optional(),
  writers: z.array(z.string()).optional(),
})
type AtWork = z.infer<typeof AtWorkSchema>
const atWork = () => notedHere('instructions-at-work.json')

async function readAtWork(): Promise<AtWork | undefined> {
  const read = await readJsonRecord(atWork())
  return read.kind === 'read' ? AtWorkSchema.safeParse(read.record).data : undefined
}

/**
 * Looks which file the instructions are, and whether an agent's programs can change it, so that whoever does is the person. They can without a
 * sandbox, and while there is no such file: to keep that name free, the whole folder would have to be closed to them. Those that run when a file
 * comes to its place may have it open, and a sandbox protects only what was there before it.
 */
async function lookAtInstructions(before: AtWork | undefined): Promise<Pick<AtWork, 'file' | 'held' | 'writers'>> {
  const isHeld = getWorkspaceConfig().nativeSandbox && process.platform !== 'win32' && nativeSandboxOff() === undefined
  const place = isHeld ? realPathOf(standingInstructionsPath()) : undefined
  const identity = place === undefined ? null : identityNow(place)
  if (!identity) return { file: undefined, writers: undefined, held: undefined }
  const file = `${identity.ino}@${identity.born}`
  const writers = before?.file === file ? (before.writers ?? []).filter((mark) => runningPid(mark) !== undefined) : await runningPrograms()
  // A program that has made the file can have given it a second name, which stays open to all that come later.
  const hasOneName = place !== undefined && statSync(place, { throwIfNoEntry: false })?.nlink === 1
  return { file, writers, held: hasOneName && writers.length === 0 ? place : undefined }
}

/** Includes the launchers of their sandboxes, which stay for as long as anything runs there. */
const runningPrograms = async (): Promise<string[]> =>
  (await readMarkedPrograms()).flatMap(({ pid, run }) => (run === runName() ? processMark(pid) : []))

/** Whether no program of an agent's can have changed the instructions. */
export const areInstructionsHeld = async (): Promise<boolean> => (await lookAtInstructions(await readAtWork())).held !== undefined

function realPathOf(file: string): string | undefined {
  try {
    return realpathSync(file)
  } catch {
    return undefined
  }
}

/**
 * Records what agents have written to the instructions since they started. Programs that a turn left running also write between turns, and
 * one that ended with the app may have written last.
 */
export const noteWorkOnInstructions = (isGoingOn?: () => boolean | Promise<boolean>): Promise<void> =>
  inTurn('instructions at work', async () => {
    const before = await readAtWork()
    if (!before && !isGoingOn) return
    await untilDiskAnswers(getWorkspaceConfig().rootDir)
    const now: AtWork = { at: new Date().toISOString(), ...(await lookAtInstructions(before)), text: standingInstructions() }
    const { held, text } = now
    const isPersons = async (since: string) => (await personsActions(['edit'], Date.parse(since))).length > 0
    if (before && before.text !== text && (held === undefined || before.held !== held) && !(await isPersons(before.at)))
      await markAgentsInstructions({ before: before.text, after: text })
    if (isGoingOn && !(await isGoingOn())) await rm(atWork(), { force: true })
    else if (!before || stateIn(before) !== stateIn(now)) await updateJsonRecord(atWork(), () => now)
  })

const stateIn = ({ file, held, text, writers }: AtWork) => JSON.stringify([file, held, text, writers])

async function personsActions(kinds: readonly ('edit' | 'file')[], since: number): Promise<number[]> {
  const actions = withoutShownByAgents(await readActions({ since, until: Date.now() }))
  const file = standingInstructionsPath()
  return actions.flatMap((action) => (kinds.some((kind) => action.kind === kind && action.path === file) ? Date.parse(action.at) : []))
}

/** Restores the file as it was before the turn, unless somebody has changed it since. */
export async function undoInstructions({ after, before }: AgentsInstructions): Promise<Undone> {
  if (standingInstructions() !== after) return { undone: 0, skipped: 1 }
  const { marks } = await unseenMarks(after ?? '')
  const { rootDir } = getWorkspaceConfig()
  using folder = holdShared(rootDir, rootDir)
  const { file } = instructionsFileIn(folder)
  if (before === null) rmSync(file, { force: true })
  else replaceFileSync(file, before, { mode: statSync(file, { throwIfNoEntry: false })?.mode })
  // If the person has opened the file, it was without the agents' lines that come back now.
  const value = { at: Date.now(), device: thisDevice() }
  mark(Array.from(marks.intersection(digestsIn(before ?? '')), (key): SyncedOp => ({ t: 'set', key, value })))
  return { undone: 1, skipped: 0 }
}
