import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecord, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { PROJECT_FILE_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { AgentsInstructions } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { linesAdded } from '@tesselwick/workspace/lib/transcript/setup-changes.ts'
import { rmSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { z } from 'zod'
import { rm } from '../../base/files/own-data.ts'
import { notedHere } from '../../base/noted-here.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { readActions } from '../../diagnostics/activity/reading/read-actions.ts'
import { withoutShownByAgents } from '../../diagnostics/activity/shown-by-agents.ts'
import { holdShared } from '../../shell/file-system/shared-folder.ts'
import { toldText } from '../../shell/file-system/told-text.ts'
import type { Undone } from './undo-setup-changes.ts'

// Agents may write the workspace's instructions, which all later chats follow. What they wrote is marked as theirs until the person has
// opened the file in the app.

const NotedSchema = z.object({
  /** If the person has opened the file since then, they have seen it as it is. */
  at: z.string(),
  /** A digest of the text that an agent last left. */
  left: z.string(),
  /** The agents' lines that the person hasn't seen, the oldest first. Also those that are gone, because Undo may bring them back. */
  lines: z.array(z.string()),
})
/** Of the lines that are gone, the oldest are forgotten beyond this length. */
const MOST_GONE_CHARACTERS = 1_000_000

const noted = () => notedHere('instructions.json')
const digestOf = (text: string) => createHash('sha256').update(text.trim()).digest('hex')

export const workspaceInstructionsPath = (): string => path.join(getWorkspaceConfig().rootDir, PROJECT_FILE_NAME)

export async function workspaceInstructionsText(): Promise<string | null> {
  try {
    return (await toldText(workspaceInstructionsPath())) ?? null
  } catch (error) {
    // An agent could put a pipe or a huge file there. The turn's other changes must still be shown.
    if (['EFBIG', 'EISDIR'].includes(codeOf(error) ?? '')) return null
    throw error
  }
}

export async function noteAgentsInstructions({ after, before }: AgentsInstructions, at = new Date()): Promise<void> {
  const text = after ?? ''
  const added = linesAdded(before ?? '', text).map((each) => each.trim())
  const lines = Array.from(new Set([...(await unseenLines(before ?? '')), ...added]))
  const there = linesIn(text)
  let room = MOST_GONE_CHARACTERS
  const kept = lines.toReversed().filter((each) => there.has(each) || (room -= each.length) > 0)
  await updateJsonRecord(noted(), () => ({ at: at.toISOString(), left: digestOf(text), lines: kept.toReversed() }))
}

/** Without their indentation, so that an agent can't pass off its line as another one by moving it. */
const linesIn = (text: string) => new Set(text.split('\n').map((each) => each.trim()))

/**
 * The file's text while agents were working, and since when. Later changes count as the agents', except for what the person wrote in the
 * app.
 */
const AtWorkSchema = z.object({ at: z.string(), text: z.string().nullable() })
const atWork = () => notedHere('instructions-at-work.json')

/**
 * Records what agents have written to the instructions since they started. Programs that a turn left running also write between turns, and
 * one that ended with the app may have written last.
 */
export const noteWorkOnInstructions = (isGoingOn?: () => boolean | Promise<boolean>): Promise<void> =>
  inTurn('instructions at work', async () => {
    const read = await readJsonRecord(atWork())
    const before = read.kind === 'read' ? AtWorkSchema.safeParse(read.record).data : undefined
    if (!before && !isGoingOn) return
    const [at, text] = [new Date().toISOString(), await workspaceInstructionsText()]
    const isChanged = before?.text !== text
    if (before && isChanged && !(await didPerson(['edit'], Date.parse(before.at))))
      await noteAgentsInstructions({ file: PROJECT_FILE_NAME, before: before.text, after: text })
    if (isGoingOn && !(await isGoingOn())) await rm(atWork(), { force: true })
    else if (isChanged) await updateJsonRecord(atWork(), () => ({ at, text }))
  })

/** Splits the current instructions by who wrote them. */
export async function splitInstructionsByAuthor(text: string): Promise<{ own: string; agents: string; leftByAgent: boolean }> {
  await noteWorkOnInstructions()
  const lines = new Set(await unseenLines(text))
  const [agents, own] = [true, false].map((isAgents) =>
    text
      .split('\n')
      .filter((each) => lines.has(each.trim()) === isAgents)
      .join('\n'),
  )
  return { agents, own, leftByAgent: (await readNoted())?.left === digestOf(text) }
}

async function readNoted() {
  const read = await readJsonRecord(noted())
  return read.kind === 'read' ? NotedSchema.safeParse(read.record).data : undefined
}

/** The agents' lines that the person hasn't seen. If they have opened the file since it was last changed, they have seen `text`. */
async function unseenLines(text: string): Promise<string[]> {
  const record = await readNoted()
  const lines = (record?.lines ?? []).map((each) => each.trim())
  if (!record || !lines.length || !(await didPerson(['edit', 'file'], Date.parse(record.at)))) return lines
  const seen = linesIn(text)
  const unseen = lines.filter((each) => !seen.has(each))
  // Record this now, because the person's history may be cleared later.
  await updateJsonRecord(noted(), ({ at }) => (at === record.at ? { at: new Date().toISOString(), lines: unseen } : undefined))
  return unseen
}

async function didPerson(kinds: readonly ('edit' | 'file')[], since: number): Promise<boolean> {
  const actions = withoutShownByAgents(await readActions({ since, until: Date.now() }))
  const file = workspaceInstructionsPath()
  return actions.some((action) => kinds.some((kind) => action.kind === kind && action.path === file))
}

/** Restores the file as it was before the turn, unless somebody has changed it since. */
export async function undoInstructions({ after, before }: AgentsInstructions): Promise<Undone> {
  if ((await workspaceInstructionsText()) !== after) return { undone: 0, skipped: 1 }
  // If the person has opened the file, it was without the lines that come back now.
  await unseenLines(after ?? '')
  const { rootDir } = getWorkspaceConfig()
  using folder = holdShared(rootDir, rootDir)
  const file = folder.at(PROJECT_FILE_NAME)
  if (before === null) rmSync(file, { force: true })
  else replaceFileSync(file, before, { mode: statSync(file, { throwIfNoEntry: false })?.mode })
  return { undone: 1, skipped: 0 }
}
