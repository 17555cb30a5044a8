import type { MessageMetadata } from '../session-message/message.ts'
import { errorInBody } from '../session-message/error-words.ts'
import type { TranscriptMessage } from './transcript-message.ts'
import type { Turn } from './turns/turn.ts'

/**
 * How a failed reply is shown. `card`: as a card. `none`: not at all. `nothing`: as an empty row. `online-retry`: as a retry in progress.
 */
export type ErrorDraws = 'card' | 'none' | 'nothing' | 'online-retry'
export type ErrorOutcome = { cause: string; draws: ErrorDraws }

/** Who or what stopped a reply. */
const ABORT_CAUSES: Readonly<Record<string, string>> = {
  agent: 'Stopped by the chat',
  app: 'Stopped by the app',
  message: 'Stopped for a newer message',
  person: 'Stopped by you',
  timeout: 'Timed out',
  unknown: 'Stopped',
}

const causeOfStop = (reason = 'unknown') => (Object.hasOwn(ABORT_CAUSES, reason) ? ABORT_CAUSES[reason] : ABORT_CAUSES.unknown)

/** Who or what stopped a reply, whether in its text or in a call. Undefined if it ended by itself. */
export function stopOfReply({ metadata: { error }, parts }: TranscriptMessage): string | undefined {
  if (error) return error.kind === 'aborted' ? (error.reason ?? 'unknown') : undefined
  const stops = parts.flatMap((part) => (part.type === 'step' && part.stoppedBy) || [])
  return stops.find((stop) => stop !== 'question' && stop !== 'timeout')
}

/**
 * Says who stopped a turn: the person, or the chat that started it as a task. Undefined if the app did, because the turn can continue then.
 */
export const stoppedBy = ({ stop }: Pick<Turn, 'stop'>): string | undefined =>
  stop === 'person' || stop === 'agent' ? causeOfStop(stop) : undefined

/** How to show a failed reply, depending on what followed. Undefined if the reply didn't fail. */
export function errorOutcomeOf(
  message: TranscriptMessage,
  {
    isLive,
    lastMessageId,
    next,
  }: {
    isLive: boolean
    /** The id of the session's newest message. */
    lastMessageId: string | undefined
    /** The next reply of the same turn. */
    next?: TranscriptMessage
  },
): ErrorOutcome | undefined {
  const { error, refusedMedia } = message.metadata
  if (message.role !== 'assistant' || !error) return undefined
  const { classification, kind } = error
  const isNewest = message.id === lastMessageId
  const endedTurn = !next
  const name = (classification ?? kind).replaceAll('-', ' ')

  if (kind === 'aborted')
    return { cause: causeOfStop(error.reason), draws: error.reason === 'timeout' && endedTurn && !isLive ? 'card' : 'none' }
  const passes = classification === 'rate-limit' || classification === 'transient' || Boolean(refusedMedia?.length)
  if (passes && !isNewest && !endedTurn) {
    const isRetrying = next.id === lastMessageId && !next.metadata.error && !next.parts.length
    return { cause: `Retried: ${name}`, draws: isRetrying ? 'online-retry' : 'none' }
  }
  const isSlip = kind === 'no-such-tool' || kind === 'invalid-tool-input' || classification === 'context-overflow'
  if (isSlip && !endedTurn) return { cause: `Made good: ${name}`, draws: 'none' }
  const nextError = endedTurn ? undefined : next.metadata.error
  if (classification && nextError?.kind === kind && nextError.classification === classification) {
    return { cause: `Repeated: ${name}`, draws: 'none' }
  }
  if (isConcurrencyRefusal(message.metadata)) return { cause: 'Waited for capacity', draws: isNewest ? 'card' : 'nothing' }
  // If the agent continued despite the error, the person needn't do anything.
  return endedTurn ? { cause: `Error: ${name}`, draws: 'card' } : { cause: `Went on after: ${name}`, draws: 'none' }
}

/** Whether the platform refused a request because the person already had too many running. */
export const isConcurrencyRefusal = ({ error }: Pick<MessageMetadata, 'error'>): boolean =>
  error !== undefined && errorInBody(error).code === 'concurrency-limit'
