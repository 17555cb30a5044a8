import { randomUUID } from 'node:crypto'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { logger } from '../../../base/logger.ts'
import { replyPrintOf } from '../continuation/continuation-of.ts'
import type { FramedPlan } from '../continuation/plan.ts'
import { replayFrames } from '../continuation/replay-frames.ts'
import { recordedTranscript, writeResumeRecord } from '../continuation/resume-record.ts'
import { dropTranscript, noteTranscriptWriter } from '../continuation/transcripts.ts'
import type { HistoryFrame } from '../driver/frames.ts'
import { ClaudeCodeSession } from '../session/claude-code-session.ts'
import { coldStartContent } from '../session/content/cold-start.ts'
import type { PromptMessage } from '../session/prompt.ts'
import type { ClaudeCodeShape, ClaudeCodeTranscript } from '../session/shape.ts'
import { TOOL_PREFIX } from '../session/tool-server.ts'
import type { Reply } from './read-reply.ts'

// The processes on which sessions' steps run. A process continues after its step and waits for the next one.

/** The processes that write a transcript, by slot. */
const sessions = new Map<string, ClaudeCodeSession>()
/** All running processes, including those for questions outside of sessions. */
const running = new Set<ClaudeCodeSession>()
const atWork = new Set<ClaudeCodeSession>()
/** The transcript that each slot's resume record names. */
const recorded = new Map<string, string>()

export type Taken = { live: ClaudeCodeSession | undefined; isBusy: boolean }

/** Takes the slot's running process for a step, if it can continue there. Nobody else gets that process until `releaseSession`. */
export function takeLive(slot: string, { effort, modelId }: ClaudeCodeShape): Taken {
  const live = sessions.get(slot)
  if (!live || atWork.has(live)) return { live: undefined, isBusy: live !== undefined }
  if (live.modelId === modelId && live.effort === effort) {
    atWork.add(live)
    return { live, isBusy: false }
  }
  // A new process continues from the transcript with the other model or effort.
  live.close()
  return { live: undefined, isBusy: false }
}

export function releaseSession(session: ClaudeCodeSession | undefined) {
  if (session) atWork.delete(session)
}

/** Starts the process for a step. Only a session's own steps write a transcript; questions outside of it leave none. */
export function startOn(
  plan: FramedPlan<ClaudeCodeSession>,
  isPersistent: boolean,
  slot: string,
  shape: ClaudeCodeShape,
): ClaudeCodeSession {
  if (plan.type === 'live') return plan.process
  logStart(plan, isPersistent, slot)
  const start = startOf(plan)
  const claudeSessionId = randomUUID()
  if (!isPersistent) {
    const reading = start.type === 'fork' ? { claudeSessionId, start: { ...start, type: 'read' as const } } : undefined
    return noteRunning(new ClaudeCodeSession(slot, shape, () => {}, reading))
  }
  const onClose = () => {
    if (sessions.get(slot) === session) sessions.delete(slot)
  }
  const session: ClaudeCodeSession = noteRunning(new ClaudeCodeSession(slot, shape, onClose, { claudeSessionId, start }))
  sessions.set(slot, session)
  atWork.add(session)
  noteTranscriptWriter(claudeSessionId, session)
  void session.exited.then(() => {
    session.close()
    if (recorded.get(slot) !== claudeSessionId && shape.configDir) return dropTranscript(shape.configDir, claudeSessionId)
    return undefined
  })
  return session
}

function noteRunning(session: ClaudeCodeSession): ClaudeCodeSession {
  running.add(session)
  void session.exited.then(() => running.delete(session))
  return session
}

function startOf(plan: FramedPlan<ClaudeCodeSession>): Extract<ClaudeCodeTranscript['start'], { type: 'fork' | 'new' }> {
  if (plan.type === 'resume') return { type: 'fork', from: plan.claudeSessionId, at: plan.at }
  return plan.type === 'fork' ? { type: 'fork', from: plan.from, at: plan.at } : { type: 'new' }
}

function logStart(plan: FramedPlan<ClaudeCodeSession>, isPersistent: boolean, key: string) {
  if (plan.type === 'fork') logger.info(`[claude-account] session ${key} forked its parent's Claude Code transcript`)
  if (plan.type !== 'resume') return
  const { messages, restart } = plan
  const why = restart === undefined ? '' : ` (its live process could not continue: ${restart})`
  logger.info(
    isPersistent
      ? `[claude-account] session ${key} resumed its Claude Code transcript at its last finished step, replaying ${messages.length} messages after it${why}`
      : `[claude-account] an aside read its session's Claude Code transcript at its last finished step, asking ${messages.length} messages after it`,
  )
}

/** Sends a process what the step asks, according to its plan. `rest` is the whole conversation. */
export async function tell(session: ClaudeCodeSession, plan: FramedPlan<ClaudeCodeSession>, rest: readonly PromptMessage[]): Promise<void> {
  if (plan.type === 'live') return session.continueWith(plan.continuation)
  if (plan.type === 'cold') {
    await coldStart(session, rest)
    return undefined
  }
  if (!plan.frames) return session.continueWith({ type: 'turn', messages: plan.messages })
  session.noteGiven(plan.messages, true)
  return session.replay(plan.frames)
}

/** Sends a whole history, as separate turns if Claude Code accepts that, or else as a text that describes them. */
async function coldStart(session: ClaudeCodeSession, rest: readonly PromptMessage[]): Promise<'native' | 'text'> {
  session.noteGiven(rest, true)
  let frames: HistoryFrame[]
  try {
    frames = replayFrames(rest, { toolPrefix: TOOL_PREFIX })
  } catch (error) {
    logger.info(`[claude-account] native replay refused, replaying as text: ${messageOf(error)}`)
    session.send(coldStartContent(rest))
    return 'text'
  }
  const startedAt = performance.now()
  await session.replay(frames)
  if (frames.length > 1) {
    logger.info(`[claude-account] replayed ${frames.length} frames in ${Math.round(performance.now() - startedAt)}ms`)
  }
  return 'native'
}

type Finished = { configDir: string | undefined; reply: Reply; seen: readonly string[]; slot: string }

/** Stores the state of a session's conversation after a reply, for its next step and for a later process. */
export async function keepReply(session: ClaudeCodeSession, { configDir, reply, seen, slot }: Finished): Promise<void> {
  const { awaitingToolCallIds, leaf, texts } = reply
  Object.assign(session, { seen, awaitingToolCallIds, replyPrint: replyPrintOf(texts) })
  const claudeSessionId = session.transcript?.claudeSessionId
  if (claudeSessionId === undefined || configDir === undefined || !leaf) return
  try {
    const before = recorded.get(slot) ?? (await recordedTranscript(configDir, slot))
    recorded.set(slot, claudeSessionId)
    await writeResumeRecord(configDir, slot, {
      claudeSessionId,
      leaf,
      ...(session.stepBeganAt !== undefined && { forkPoint: session.stepBeganAt }),
      seen: [...seen],
      awaitingToolCallIds,
      replyPrint: session.replyPrint,
    })
    if (before !== undefined && before !== claudeSessionId) void dropTranscript(configDir, before)
  } catch (error) {
    // The reply itself isn't affected. A later process starts over from the app's own history.
    logger.warn(`[claude-account] could not keep a resume record: ${String(error)}`)
  }
  // Another process has replaced this one while it was working.
  if (sessions.get(slot) !== session) session.close()
}

/** Ends the processes of sessions that are gone. As no record names their transcripts any more, these are deleted. */
export function endProcessesOf(gone: readonly string[]): void {
  const isGone = (slot: string) => gone.some((session) => slot.startsWith(`${session}/`))
  for (const slot of Array.from(recorded.keys()).filter(isGone)) recorded.delete(slot)
  for (const [slot, session] of Array.from(sessions)) if (isGone(slot)) session.close()
}

/** Ends all processes. Settles once they have written the end of their transcripts. */
export async function closeClaudeSessions(): Promise<void> {
  for (const session of running) session.close()
  await Promise.all(Array.from(running, ({ exited }) => exited))
}
