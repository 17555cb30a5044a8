import type { MessageId } from '../ids/store-id.ts'
import type { SessionMessage } from '../session-message/message.ts'
import { describeMessageError } from '../session-message/error-words.ts'
import { lastAssistantTextIn } from '../session-message/readings.ts'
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

const isFromChat = ({ parts, role }: SessionMessage) => role === 'user' && parts.some(({ type }) => type === 'data-fromChat')

/** `cut` is the start of the next section. Anything that the task did later isn't part of this one. */
function sliceOf(run: readonly SessionMessage[], cut = Infinity): TaskSlice {
  const trimmed = run.map((message) => ({
    ...message,
    parts: message.parts.filter(({ metadata }) => metadata.createdAt.getTime() <= cut),
  }))
  const hasNext = cut !== Infinity
  const finishedAt = run.findLast(({ role }) => role === 'assistant')?.metadata.finishedAt
  const endedInIt = !hasNext || (finishedAt !== undefined && finishedAt.getTime() <= cut)
  const { failed, line } = endingOf(trimmed, endedInIt)
  const written = trimmed.reduce((latest, message) => Math.max(latest, lastWrittenAt(message)), 0)
  return {
    from: run[0].id,
    startedAt: run[0].metadata.createdAt,
    endedAt: new Date(Math.min(cut, written)),
    ...(failed ? { failed } : {}),
    ...(hasNext && !endedInIt ? { handedOn: true } : {}),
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

/** When the work in a message last changed, in milliseconds. Ignores the summary, which is written after the work is done. */
export function lastWrittenAt({ metadata, parts }: SessionMessage): number {
  let latest = Math.max(metadata.createdAt.getTime(), metadata.finishedAt?.getTime() ?? 0)
  for (const part of parts) {
    if (part.type === 'data-workSummary') continue
    latest = Math.max(latest, part.metadata.createdAt.getTime(), part.metadata.endedAt?.getTime() ?? 0)
  }
  return latest
}
