import type { SessionId } from '../../ids/store-id.ts'
import { joinedMidTurn } from '../../session-message/predicates.ts'
import { stopOfReply } from '../error-outcome.ts'
import type { TranscriptMessage } from '../transcript-message.ts'
import { foldedRows, markDeadEnd } from './fold.ts'
import { lastEventAt, liveOf, workedMsOf } from './live.ts'
import { openerOf, opensTurn } from './opener.ts'
import { rowsOf } from './rows.ts'
import { isStillGoing, turnSlices } from './slices.ts'
import type { ActivityRow, Turn, TurnPhase } from './turn.ts'

type Build = {
  cutAcross: boolean
  endsSession: boolean
  holdsLast: boolean
  isLive: boolean
  slice: readonly TranscriptMessage[]
  /** Who or what stopped the last reply. */
  stop: string | undefined
  turn: Turn
}
/** The last result for each turn, by the id of its first message. Each transcript on screen has its own cache. */
export type TurnCache = Map<string, Build>

/**
 * Divides a session's messages into turns, oldest first. With a cache, turns with unchanged messages stay the same objects, so that each
 * streamed word only rebuilds one turn.
 */
export function turnsOf(
  messages: readonly TranscriptMessage[],
  { isRunning, sessionId }: { isRunning: boolean; sessionId?: SessionId },
  cache?: TurnCache,
): Turn[] {
  const slices = turnSlices(messages)
  const lastMessage = messages.at(-1)
  const lastOpened = slices.findLastIndex(([first]) => opensTurn(first))
  const atWork = isRunning ? turnAtWork(slices) : -1
  let stop: string | undefined
  return slices.map((slice, at) => {
    const [first] = slices[at + 1] ?? []
    const cutAcross = first !== undefined && joinedMidTurn(first)
    const isLast = at === slices.length - 1
    const waits = atWork >= 0 && at > atWork && joinedMidTurn(slice[0])
    const isLive = isRunning && (at === atWork || (isLast && !waits))
    const reply = slice.findLast(({ role }) => role === 'assistant')
    // A message that arrived during a reply, and got none of its own, was stopped together with that reply.
    if (reply || !joinedMidTurn(slice[0])) stop = reply && stopOfReply(reply)
    const given = { cutAcross, endsSession: isLast, holdsLast: at >= lastOpened, isLive, slice, stop }
    const kept = cache?.get(slice[0].id)
    if (kept && stands(kept, given)) return kept.turn
    const turn = buildTurn(slice[0], slice, { cutAcross, isLive, lastMessage, sessionId, stop, writtenPast: !given.holdsLast })
    cache?.set(slice[0].id, { ...given, turn })
    return turn
  })
}

/**
 * The index of the turn with which a running agent is still busy, or -1 if that can only be the last one. Messages that arrived since wait
 * until its step is over. Of the last one, that may not be on record yet.
 */
function turnAtWork(slices: readonly (readonly TranscriptMessage[])[]): number {
  const at = slices.findLastIndex((slice) => slice.some(({ role }) => role === 'assistant'))
  const reply = slices[at]?.findLast(({ role }) => role === 'assistant')
  const since = slices.slice(at + 1)
  if (!reply || !since.slice(0, -1).every(([first]) => joinedMidTurn(first))) return -1
  return isStillGoing(reply) || (since.every(([first]) => joinedMidTurn(first)) && hasOpenCall(reply)) ? at : -1
}

const hasOpenCall = ({ parts }: TranscriptMessage) =>
  parts.some((part) => part.type === 'step' && part.status !== 'done' && part.status !== 'failed')

/**
 * Whether a cached turn is still correct. Apart from the turn's own messages, only errors and open cards depend on the rest of the session.
 */
function stands(kept: Build, given: Omit<Build, 'turn'>): boolean {
  return (
    kept.isLive === given.isLive &&
    kept.cutAcross === given.cutAcross &&
    kept.stop === given.stop &&
    kept.slice.length === given.slice.length &&
    given.slice.every((message, at) => message === kept.slice[at]) &&
    (kept.endsSession === given.endsSession || !given.slice.some(({ metadata }) => metadata.error)) &&
    (kept.holdsLast === given.holdsLast || !kept.turn.rows.some(({ kind }) => kind === 'ask'))
  )
}

type TurnContext = {
  /** The next turn's first message arrived while this one was under way. */
  cutAcross: boolean
  isLive: boolean
  /** The session's newest message. */
  lastMessage?: TranscriptMessage
  sessionId?: SessionId
  stop: string | undefined
  /** The person has begun another turn since. */
  writtenPast: boolean
}

function buildTurn(
  first: TranscriptMessage,
  slice: readonly TranscriptMessage[],
  { cutAcross, isLive, lastMessage, sessionId, stop, writtenPast }: TurnContext,
): Turn {
  const opener = opensTurn(first) ? openerOf(first) : undefined
  const body = opener ? slice.slice(1) : slice
  const rows = rowsOf(body, { isLive, lastMessageId: lastMessage?.id, writtenPast })
  const replies = body.filter(({ role }) => role === 'assistant')
  // A reply is also interrupted if it is unfinished although nobody is writing it.
  const wasInterrupted = !cutAcross && (stop !== undefined || replies.slice(-1).some(isStillGoing))
  const phase: TurnPhase = isLive ? 'working' : wasInterrupted ? 'interrupted' : 'done'
  if (phase === 'done' && !cutAcross) markDeadEnd(rows)
  const endedAt = isLive ? undefined : lastEventAt(body)
  const live = isLive ? liveOf(rows, body, first) : undefined
  const activities = rows.filter((row): row is ActivityRow => row.kind === 'activity')
  return {
    id: first.id,
    startedAt: first.metadata.createdAt,
    phase,
    rows,
    replies,
    apps: once(activities, 'apps'),
    sites: once(activities, 'sites'),
    inherited: sessionId !== undefined && first.metadata.sessionId !== sessionId,
    workedMs: workedMsOf(first, body),
    ...foldedRows(rows, { corrected: correctedIn(replies), cutAcross, isTask: opener?.fromChat !== undefined, phase }),
    ...notesOf(body),
    ...(endedAt && { endedAt }),
    ...(opener && { opener }),
    ...(live && { live }),
    ...(phase === 'interrupted' && stop !== undefined && { stop }),
  }
}

/** The ids of the replies that a later one corrects. */
function correctedIn(replies: readonly TranscriptMessage[]): ReadonlySet<string> {
  const correctedBy = (at: number) => replies.slice(0, at).findLast(({ corrects }) => !corrects)?.id ?? []
  return new Set(replies.flatMap(({ corrects }, at) => (corrects ? correctedBy(at) : [])))
}

const once = (rows: readonly ActivityRow[], field: 'apps' | 'sites') => [...new Set(rows.flatMap((row) => row[field]))]

/** Collects notes about the turn as a whole. */
function notesOf(body: readonly TranscriptMessage[]): Pick<Turn, 'branchedFrom' | 'ratingCard' | 'sources' | 'summary'> {
  const notes: Pick<Turn, 'branchedFrom' | 'ratingCard' | 'sources' | 'summary'> = { sources: [] }
  for (const { parts } of body)
    for (const part of parts) {
      if (part.type === 'source-document' || part.type === 'source-url') notes.sources.push(part)
      else if (part.type === 'data-ratingCard') notes.ratingCard ??= part
      else if (part.type === 'data-branchedFrom') notes.branchedFrom ??= part
      else if (part.type === 'data-workSummary') notes.summary = part.data.words
    }
  return notes
}
