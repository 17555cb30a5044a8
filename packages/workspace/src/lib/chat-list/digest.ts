import type { AskRecords } from '../agent-tools/asks/ask-state.ts'
import { movedPastOf } from '../agent-tools/asks/ask-states.ts'
import { cacheByChatGeneration } from '../chats/by-generation.ts'
import { withChatRecords } from '../chats/with-chat-records.ts'
import type { ChatId } from '../ids/folder-name.ts'
import { idCreatedAt } from '../ids/mint.ts'
import type { SessionId } from '../ids/store-id.ts'
import type { FoldedChat, FoldedSession } from '../records/fold/folded-chat.ts'
import { sessionOf, type SessionRow } from '../records/write/session-row.ts'
import { describeMessageError } from '../session-message/error-words.ts'
import type { SessionMessage } from '../session-message/message.ts'
import { joinedMidTurn } from '../session-message/predicates.ts'
import { wholeTextOf } from '../session-message/readings.ts'
import { excerptOf } from '../transcript/excerpt.ts'
import { latestStepIn } from '../transcript/latest-step.ts'
import { opensTurn } from '../transcript/turns/opener.ts'
import { keepDigest, keptDigest, stampOfUnchanged } from './kept-digests.ts'
import { askedIn, messageFactsIn, firstLine, newestLast, type Held } from './message-facts.ts'
import { unfinishedIn, type Unfinished } from './unfinished.ts'

/** What the chat list knows about a chat from its own session. A row adds what is only in memory. Times are in milliseconds. */
export type ChatDigest = {
  session: SessionRow
  /** The session's asks and answers. Their state also depends on the time, so each row computes it again. */
  asks: AskRecords
  /** What the agent worked with. Sites include those that the browser of the chat or of one of its tasks visited. */
  used: Held
  /** What the person attached or mentioned. */
  sent: Held
  firstAsk: string
  firstAskedAt?: number
  lastAsk: string
  lastUserMessageAt?: number
  lastMessageAt?: number
  lastReplyAt?: number
  /** The last text that the agent wrote. */
  spoken?: { at: number; text: string }
  stepInTurn?: string
  /** How the last turn ended. */
  failed: boolean
  limited: boolean
  stopped: boolean
  /** Why the last turn failed, in a few words. */
  failure?: { at: number; text: string }
  unfinished: Unfinished
  tasks: SessionId[]
  /** Some of the chat's files can't be read now or haven't arrived yet, so it may have more messages. */
  isLacking?: true
}

const digests = cacheByChatGeneration<ChatDigest | undefined>({ keepWhen: (digest) => digest !== undefined })

/**
 * Returns a chat's digest, reading the chat only if its own session has changed. Shared by all code that looks at every chat: the list, and
 * the check for asks. Undefined if the chat can't be read.
 */
export function chatDigest(chatId: ChatId, sessionId: SessionId): Promise<ChatDigest | undefined> {
  return digests(chatId, sessionId, async () => {
    const stamp = stampOfUnchanged(chatId)
    const kept = stamp && keptDigest(chatId, stamp)
    if (kept) return kept
    const read = await withChatRecords(chatId, async (records) => ({
      chat: (await records.read(chatId)).chat,
      lacking: await records.lacking(chatId),
    }))
    const session = read.ok ? read.value.chat.sessions.find(({ id }) => id === sessionId) : undefined
    if (!read.ok || !session) return undefined
    const { chat, lacking } = read.value
    const digest = { ...digestOf(session, chat), ...(lacking.length > 0 && { isLacking: true as const }) }
    // A file can become readable again without a change that the stamp would show.
    if (stamp && !lacking.some(({ why }) => why === 'unreadable')) keepDigest(chatId, stamp, digest)
    return digest
  })
}

function digestOf(session: FoldedSession, { sessions }: FoldedChat = { sessions: [] }): ChatDigest {
  const { messages, sites = [], stopped } = session
  const tasks = sessions.filter(({ parent }) => parent === session.id)
  const { sent, used } = messageFactsIn(messages)
  const visited = [...tasks.flatMap((task) => task.sites ?? []), ...sites]

  const firstAsked = messages.find(isAsked)
  const lastAsked = messages.findLast(isAsked)
  const typed = messages.findLast((message) => isAsked(message) && !isNewsAlone(message))
  const spokenAt = messages.findLastIndex((message) => isReply(message) && hasWords(message))
  const spoken = messages[spokenAt]
  const finished = messages.findLast((message) => isReply(message) && message.metadata.finishedAt && hasWords(message))

  const opening = messages.findLastIndex((message) => opensTurn(message) && !joinedMidTurn(message))
  const stepInTurn = latestStepIn(messages.slice(opening + 1))
  // What the chat has reported since, such as the end of a task, opens no turn.
  const newest = messages.findLast((message, index) => index === opening || isReply(message))
  const isStopped = stopped?.by === 'person' && (!newest || stopped.at.getTime() >= idCreatedAt(newest.id))
  return {
    session: sessionOf(session),
    asks: session.asks?.length
      ? { asks: Array.from(session.asks), answers: Array.from(session.answers ?? []), movedPast: movedPastOf(session) }
      : NO_ASKS,
    used: { ...used, sites: newestLast([...visited, ...used.sites]) },
    sent,
    firstAsk: firstAsked ? askedIn(firstAsked) : '',
    lastAsk: lastAsked ? firstLine(askedIn(lastAsked)) : '',
    ...(firstAsked && { firstAskedAt: timeOf(firstAsked) }),
    ...(typed && { lastUserMessageAt: timeOf(typed) }),
    ...(messages.length && { lastMessageAt: timeOf(messages.at(-1)!) }),
    ...(finished && { lastReplyAt: finished.metadata.finishedAt!.getTime() }),
    ...(spoken && {
      spoken: {
        at: (spoken.metadata.finishedAt ?? spoken.metadata.createdAt).getTime(),
        text: excerptOf(wholeTextOf(messages, spokenAt) ?? ''),
      },
    }),
    ...(stepInTurn && { stepInTurn }),
    ...endOfTurn(messages.findLast(({ role }, index) => role === 'assistant' && index > opening)),
    stopped: isStopped || messages.some((message) => newest && isSince(message, newest) && tellsOfStop(message)),
    unfinished: unfinishedIn(session),
    tasks: tasks.map(({ id }) => id),
  }
}

const NO_ASKS: AskRecords = { asks: [], answers: [] }

const timeOf = ({ metadata }: SessionMessage) => metadata.createdAt.getTime()
const isAsked = ({ role }: SessionMessage) => role === 'user'
const isReply = ({ role }: SessionMessage) => role === 'assistant'
const hasWords = ({ parts }: SessionMessage) => parts.some((part) => part.type === 'text' && /\S/.test(part.text))

const NEWS: ReadonlySet<string> = new Set(['data-taskEvent', 'data-appEvent', 'data-jobEvent'])
/** Whether nobody typed the message, because it only brings news to the agent. */
const isNewsAlone = ({ parts }: SessionMessage) => parts.length > 0 && parts.every(({ type }) => NEWS.has(type))

/** Whether a message came after a reply had ended, or after the message that waits for one. */
const isSince = ({ metadata }: SessionMessage, { metadata: { createdAt, finishedAt = createdAt } }: SessionMessage) =>
  metadata.createdAt > finishedAt

/** Whether the news is that the person stopped a task. The agent doesn't reply to that. */
const tellsOfStop = ({ parts }: SessionMessage) =>
  parts.some((part) => part.type === 'data-taskEvent' && part.data.events.some(({ stoppedBy }) => stoppedBy === 'person'))

/** How a turn ended, judged by its last reply. A reply that somebody stopped doesn't count as failed. */
function endOfTurn(reply: SessionMessage | undefined): Pick<ChatDigest, 'failed' | 'failure' | 'limited'> {
  const { createdAt, error, finishedAt = createdAt, finishReason } = reply?.metadata ?? {}
  const isError = error ? error.kind !== 'aborted' || error.reason === 'timeout' : finishReason === 'error'
  const limited = isError && error?.classification === 'usage-limit'
  const { summary } = describeMessageError(error ?? { kind: 'unknown', message: '' })
  return { failed: isError && !limited, limited, ...(isError && finishedAt && { failure: { at: finishedAt.getTime(), text: summary } }) }
}
