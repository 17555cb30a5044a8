import type { AskState } from '../agent-tools/asks/ask-state.ts'
import type { AskRecord } from '../agent-tools/asks/ask-record.ts'
import { askStates, CLOCK_SKEW_MS, isAskedAfter, waitsFor } from '../agent-tools/asks/ask-states.ts'
import { cardLine } from '../agent-tools/asks/card-line.ts'
import type { TaskAtWork } from '../chats/activity.ts'
import { chatAgents } from '../chats/chat-agents.ts'
import { isUntitledChatSessionTitle } from '../chats/session-titles.ts'
import type { ChatId } from '../ids/folder-name.ts'
import { UNTITLED_CHAT_TITLE } from '../records/write/session-row.ts'
import type { ChatDigest } from './digest.ts'
import { firstLine } from './message-facts.ts'
import type { ChatListRow, ChatStatus, LatestLine } from './rows/chat-list-row.ts'
import { chatStatusOf } from './rows/chat-status.ts'

/** What the chat's own records don't say. `computer` names the one on which its last turn is unfinished. */
export type AtWork = { tasks: readonly TaskAtWork[]; computer?: string; ownStep?: string }
/** What all rows of one reading share. */
type Shared = { knownApps: ReadonlySet<string>; now: Date }

/** What was begun since may only be about to go on. */
const PROCESS_BEGAN_AT = Date.now()

/** The most apps, files and sites that a row names. The newest are kept. */
const HELD_AT_MOST = 12

/** Makes a chat's row from its digest and its state in memory. */
export function chatFor(chatId: ChatId, digest: ChatDigest, { knownApps, now }: Shared, atWork: AtWork): ChatListRow {
  const { computer, ownStep, tasks } = atWork
  const { lastReplyAt, sent, session, used } = digest
  const { elsewhere } = digest.unfinished
  const asks = openAsksIn(askStates({ ...digest.asks, now }))
  const { ask, ownWorking, status, working } = statusOf(chatId, digest, tasks, asks)
  const step = ownWorking ? (ownStep ?? digest.stepInTurn) : undefined
  const latest = latestFor({ ask, digest, status, step: step ?? tasks[0]?.step ?? tasks[0]?.title })
  // In a chat that a wrong clock has dated ahead, only the messages tell the time.
  const changedAt = session.updatedAt.getTime() - now.getTime() > CLOCK_SKEW_MS ? (digest.lastMessageAt ?? 0) : session.updatedAt.getTime()
  const createdAt = digest.firstAskedAt ?? session.createdAt.getTime()
  const isKnown = (slug: string) => knownApps.has(slug)
  return {
    id: chatId,
    sessionId: session.id,
    title: shownTitleFrom(session.title, digest.firstAsk),
    titled: !isUntitledChatSessionTitle(session.title),
    titleByApp: session.titleByApp === true,
    ...(digest.lastMessageAt === undefined && !digest.isLacking && { isBlank: true }),
    archived: session.archivedAt !== undefined,
    starred: session.starredAt !== undefined,
    unread: session.unreadAt !== undefined,
    unreadByUser: session.unreadByUser === true,
    ...(session.project !== undefined && { project: session.project }),
    ...(session.formerProject !== undefined && { formerProject: session.formerProject }),
    createdAt,
    updatedAt: Math.max(changedAt, lastReplyAt ?? 0, latest?.at ?? 0),
    lastUserMessageAt: digest.lastUserMessageAt ?? createdAt,
    ...(lastReplyAt !== undefined && { lastReplyAt }),
    firstAsk: digest.firstAsk,
    ...(digest.lastAsk && { lastAsk: digest.lastAsk }),
    ...(latest && { latest }),
    ...(digest.spoken && latest?.kind !== 'reply' && { lastReply: digest.spoken.text }),
    status,
    working,
    ownWorking,
    ...(step && { ownStep: step }),
    ...(elsewhere && status === 'idle' && computer !== undefined && { elsewhere: { computer, grewAt: elsewhere.at } }),
    runningTasks: tasks.map((task) => ({ id: task.sessionId, title: task.title, ...(task.step && { step: task.step }) })),
    holds: {
      apps: behind(used.apps.filter(isKnown), sent.apps.filter(isKnown)),
      files: behind(used.files, sent.files),
      sites: behind(used.sites, sent.sites),
    },
  }
}

/** The newest of what the chat worked with, followed by what it was given. */
const behind = (first: readonly string[], last: readonly string[]) =>
  Array.from(new Set([...first.slice(-HELD_AT_MOST), ...last.slice(-HELD_AT_MOST)])).slice(0, HELD_AT_MOST)

/** A chat without a title is shown with the first line of its first message. Records from elsewhere may have a blank title. */
function shownTitleFrom(title: string, firstAsk: string): string {
  return isUntitledChatSessionTitle(title) || !title.trim() ? firstLine(firstAsk) || title.trim() || UNTITLED_CHAT_TITLE : title
}

/**
 * The asks that the person can answer now, the earliest first. `isAtRest`: no turn is under way that could hold questions back, even if
 * their records don't say so yet.
 */
export function openAsksIn(states: readonly AskState[], { isAtRest = false } = {}): AskRecord[] {
  return states
    .filter((state) => waitsFor(state) === 'person')
    .map(({ ask }) => ask)
    .filter((ask) => isAtRest || !(ask.kind === 'question' && ask.held))
    .toSorted((one, other) => (isAskedAfter(one, other) ? 1 : -1))
}

/** A chat's status, and the ask that its row shows, if any. */
function statusOf(chatId: ChatId, digest: ChatDigest, tasks: readonly TaskAtWork[], asks: readonly AskRecord[]) {
  const { failed, lastUserMessageAt: spokeAt = 0, limited, session, stopped, unfinished } = digest
  const stands = chatStatusOf({
    ...(asks.length && { askedAt: Math.max(...asks.map(({ askedAt }) => askedAt.getTime())) }),
    cutOff: unfinished.begunHere !== undefined && unfinished.begunHere < PROCESS_BEGAN_AT,
    failed,
    limited,
    stopped,
    ownTurn: chatAgents().isWorking(chatId, session.id),
    spokeAt,
    tasksAtWork: tasks.length > 0,
    wakeOnItsWay: chatAgents().hasWakeOnItsWay(chatId),
  })
  return { ...stands, ...(stands.status !== 'working' && asks.length > 0 && { ask: asks[0] }) }
}

type Latest = { ask?: AskRecord; digest: Pick<ChatDigest, 'failure' | 'lastMessageAt' | 'spoken'>; status: ChatStatus; step?: string }

function latestFor({ ask, digest: { failure, lastMessageAt, spoken }, status, step }: Latest): LatestLine | undefined {
  if (status === 'working' && step && lastMessageAt !== undefined) return { at: lastMessageAt, kind: 'step', text: step }
  if (ask) return { at: ask.askedAt.getTime(), kind: 'question', text: cardLine(ask) }
  if (failure && (status === 'failed' || status === 'limited')) return { ...failure, kind: 'failure' }
  return spoken && { ...spoken, kind: 'reply' }
}
