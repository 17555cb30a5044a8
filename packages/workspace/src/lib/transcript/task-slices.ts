import type { MessageId } from '../ids/store-id.ts'
import { INTERRUPTED_TOOL_CALL_ERROR_TEXT } from '../records/write/current-part.ts'
import type { SessionMessage } from '../session-message/message.ts'
import { describeMessageError } from '../session-message/error-words.ts'
import { isToolPart } from '../session-message/predicates.ts'
import { lastAssistantTextIn } from '../session-message/readings.ts'
import { stopOf, type StopReason } from '../session-message/stopped-call.ts'
import { excerptOf } from './excerpt.ts'
import { latestStepIn } from './latest-step.ts'

/** A section of a task's log, from one message of the chat to the next. Each has its own task card. */
export type TaskSlice = {
  /** The id of the section's first message. */
  from: MessageId
  startedAt: Date
  endedAt: Date
  failed?: true
  /** The chat sent another message before the task had finished its reply. */
  handedOn?: true
  /** The task was stopped before it was done, and the chat sent another message later. */
  stopped?: true
  /** How long the task rested before it went on with this section. */
  restedMs?: number
  /** A line that says how the section ended. */
  line?: string
}

/** Splits a task's own messages into sections, oldest first. Only the last one can still be in progress. */
export function taskSlices(messages: readonly SessionMessage[]): TaskSlice[] {
  const runs: SessionMessage[][] = []
  for (const message of messages) {
    if (!runs.length || isFromChat(message)) runs.push([message])
    else runs.at(-1)?.push(message)
  }
  return runs.map((run, at) => sliceOf(run, runs[at + 1]?.[0].metadata.createdAt.getTime()))
}

/** Earlier versions wrote this in the chat's name when the person let a task go on. */
const WENT_ON = 'The app was closed while you were at work. Go on from where you were.'

const isFromChat = ({ parts, role }: SessionMessage) =>
  role === 'user' && parts.some((part) => part.type === 'data-fromChat' && part.data.text !== WENT_ON)

/** `cut` is the start of the next section. Anything that the task did later isn't part of this one. */
function sliceOf(run: readonly SessionMessage[], cut = Infinity): TaskSlice {
  const hasNext = cut !== Infinity
  const trimmed = hasNext
    ? run.map((message) => ({ ...message, parts: message.parts.filter(({ metadata }) => metadata.createdAt.getTime() <= cut) }))
    : run
  const finishedAt = run.findLast(({ role }) => role === 'assistant')?.metadata.finishedAt
  const endedInIt = !hasNext || (finishedAt !== undefined && finishedAt.getTime() <= cut)
  const { failed, line } = endingOf(trimmed, endedInIt)
  const written = trimmed.reduce((latest, message) => Math.max(latest, lastWrittenAt(message)), 0)
  const restedMs = resumesIn(trimmed).reduce((sum, resume) => sum + resume.restedMs, 0)
  return {
    from: run[0].id,
    startedAt: run[0].metadata.createdAt,
    endedAt: new Date(Math.min(cut, written)),
    ...(failed ? { failed } : {}),
    ...(hasNext && !endedInIt ? { handedOn: true } : {}),
    ...(hasNext && endedInIt && wasStopped(trimmed) ? { stopped: true } : {}),
    ...(restedMs ? { restedMs } : {}),
    ...(line === undefined ? {} : { line }),
  }
}

/** How a section ended. An error only counts if it happened within the section. */
function endingOf(run: readonly SessionMessage[], endedInIt: boolean): { failed: boolean; line?: string } {
  const last = run.findLast(({ role }) => role === 'assistant')
  const said = lastAssistantTextIn(run)
  const error = said ? undefined : last?.metadata.error
  if (error && error.kind !== 'aborted' && endedInIt) return { failed: true, line: describeMessageError(error).summary }
  const summary = last?.parts.findLast((part) => part.type === 'data-workSummary')
  if (summary) return { failed: false, line: summary.data.words }
  const line = said ? excerptOf(said) : latestStepIn(run)
  return line ? { failed: false, line } : { failed: false }
}

/** Whether the work of a section ended because somebody stopped it or the app ended. */
function wasStopped(run: readonly SessionMessage[]): boolean {
  const last = run.findLast(({ role }) => role === 'assistant')
  if (!last || lastAssistantTextIn(run)) return false
  const { error } = last.metadata
  return error ? error.kind === 'aborted' && error.reason !== 'timeout' : hasStoppedCall(last)
}

const STOPS: ReadonlySet<StopReason | undefined> = new Set<StopReason>(['agent', 'app', 'person', 'unknown'])
const hasStoppedCall = ({ parts }: SessionMessage) =>
  parts.some((part) => isToolPart(part) && (STOPS.has(stopOf(part)) || part.errorText === INTERRUPTED_TOOL_CALL_ERROR_TEXT))

/** Finds where a session went on after it had been stopped or had failed, with how long it rested before. */
export function resumesIn(messages: readonly SessionMessage[]): { at: Date; restedMs: number }[] {
  const resumes: { at: Date; restedMs: number }[] = []
  let before: SessionMessage | undefined
  for (const message of messages) {
    if (message.role !== 'assistant') continue
    const at = message.metadata.createdAt
    if (before && endedWork(before)) resumes.push({ at, restedMs: Math.max(0, at.getTime() - lastWrittenAt(before)) })
    before = message
  }
  return resumes
}

/** Whether the agent rested after a reply that wasn't complete. It didn't if it tried again by itself, or read a message instead. */
function endedWork(reply: SessionMessage): boolean {
  const { error, retryAt } = reply.metadata
  return error ? !retryAt && error.reason !== 'message' : hasStoppedCall(reply)
}

/** When the work in a message last changed, in milliseconds. Ignores the summary, which is written after the work is done. */
export function lastWrittenAt({ metadata, parts }: SessionMessage): number {
  let latest = Math.max(metadata.createdAt.getTime(), metadata.finishedAt?.getTime() ?? 0)
  for (const part of parts) {
    if (part.type === 'data-workSummary') continue
    latest = Math.max(latest, part.metadata.createdAt.getTime(), part.metadata.endedAt?.getTime() ?? 0)
  }
  return latest
}
