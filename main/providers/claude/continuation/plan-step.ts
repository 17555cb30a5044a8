import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { HistoryFrame } from '../driver/frames.ts'
import { TOOL_PREFIX } from '../session/tool-server.ts'
import { branchOf, continuationOf, tailAfter, type LiveConversation } from './continuation-of.ts'
import type { ColdPlan, ColdStartReason, ColdStartTag, FramedPlan, StepPlan } from './plan.ts'
import { replayFrames } from './replay-frames.ts'
import { isSaid, type RequestView } from './request-view.ts'
import type { ReadRecord, ResumeRecord } from './resume-record.ts'

type StepSources<Process> = {
  /** The slot's running process, if there is one and it is free. Closed if it can't continue. */
  live: Process | undefined
  readRecord: () => Promise<ReadRecord>
  /** The parent session's record. Returns undefined if there is none. */
  readParentRecord: () => Promise<ReadRecord | undefined>
}

const cold = (tag: ColdStartTag, detail: string): ColdPlan => ({ type: 'cold', why: { tag, detail } })

/**
 * Decides where a step starts: with the slot's running process, or else its recorded conversation, or else its parent's, or else from
 * scratch. Each record is read only if everything before it has failed.
 */
export async function planStep<Process extends LiveConversation & { close(): void }>(
  from: StepSources<Process>,
  prompt: RequestView,
): Promise<StepPlan<Process>> {
  const { live } = from
  let restart: string | undefined
  if (live) {
    const continuation = continuationOf(live, prompt)
    if (continuation.type !== 'restart') return { type: 'live', process: live, continuation }
    restart = continuation.reason
    // Closing the process completes its transcript, from which the conversation is then read.
    live.close()
  }
  const { missing, record } = await from.readRecord()
  if (record) return planResume(record, prompt, restart)
  if (restart !== undefined) return cold('restart', `${restart}; its transcript has ${missing}`)
  return planFork(await from.readParentRecord(), prompt, missing)
}

function planResume(record: ResumeRecord, prompt: RequestView, restart: string | undefined): StepPlan<never> {
  const tail = tailAfter(record, prompt)
  if (tail.type === 'restart') {
    return restart === undefined ? cold('transcript', tail.reason) : cold('restart', `${restart}; its transcript: ${tail.reason}`)
  }
  const { awaitingToolCallIds, claudeSessionId, leaf } = record
  return {
    type: 'resume',
    claudeSessionId,
    at: leaf,
    messages: tail.messages,
    awaitingToolCallIds,
    ...(restart !== undefined && { restart }),
  }
}

function planFork(parent: ReadRecord | undefined, prompt: RequestView, missing: string): StepPlan<never> {
  if (!parent) return cold('no-record', `no live process and ${missing}`)
  if (!parent.record) return cold('fork', `the parent has ${parent.missing}`)
  const { claudeSessionId, forkPoint, seen, seenAtFork = seen } = parent.record
  if (forkPoint === undefined) return cold('fork', "the parent's record has no fork point")
  const branch = branchOf(seenAtFork, prompt)
  if (branch.type === 'restart') return cold('fork', `${branch.reason} (${missing} of its own)`)
  return { type: 'fork', from: claudeSessionId, at: forkPoint, messages: branch.messages }
}

/** Adds what the process must be told about the conversation. Becomes a cold start if that can't be expressed. */
export function withResumeFrames<Process>(plan: StepPlan<Process>): FramedPlan<Process> {
  if (plan.type === 'live' || plan.type === 'cold') return plan
  if (plan.type === 'fork' && plan.messages.every(isSaid)) return plan
  const isFork = plan.type === 'fork'
  let frames: HistoryFrame[]
  try {
    frames = replayFrames(plan.messages, { toolPrefix: TOOL_PREFIX, awaited: isFork ? [] : plan.awaitingToolCallIds, isFork })
  } catch (error) {
    const detail = `what follows its transcript cannot be replayed: ${messageOf(error)}`
    if (isFork) return cold('fork', detail)
    return plan.restart === undefined ? cold('transcript', detail) : cold('restart', `${plan.restart}; ${detail}`)
  }
  return { ...plan, frames }
}

type ColdStart = {
  /** Whether the slot's process is busy with another request's step. */
  isBusy: boolean
  /** Describes which parts of the session's shape have changed since its last step. */
  changedShape: string | undefined
  kept: RequestView['kept']
  /** Whether nothing will continue the conversation, as for a title or a summary. */
  isOneOff: boolean
  why: ColdStartReason
}

/** Why a conversation starts over, for the log. Undefined if there was none to lose. */
export function coldStartReason({ changedShape, isBusy, isOneOff, kept, why }: ColdStart): ColdStartReason | undefined {
  if (isOneOff || !kept.some(({ role }) => role === 'assistant')) return undefined
  if (isBusy) return { tag: 'busy', detail: 'its process is mid-step on another request' }
  if (why.tag !== 'no-record' || !changedShape) return why
  return { tag: 'shape', detail: `the session's ${changedShape} changed since its last step, which needs a process of its own` }
}
