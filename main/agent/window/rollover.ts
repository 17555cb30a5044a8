import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { endOfText, startOfText } from '@tesselwick/shared/cut-text.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type MessageId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { applyContextRollover, charactersSaid } from '@tesselwick/workspace/lib/records/views/context-rollover.ts'
import type { SessionRow } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { opensTurn } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { RequestNote, Summary } from '../contracts.ts'
import { readHandoffNotes } from './handoff-notes.ts'
import { CHARACTERS_PER_TOKEN } from '../../base/turns/tokens.ts'

type Verdict = { lifted: boolean; usableTokens: number }

/** A cut made for a smaller window is lifted where the whole history has twice its room. */
const LIFTED_FROM = 2

function verdictFor(rolledOverUnder: number | undefined, usable: number | undefined): Verdict | undefined {
  if (usable === undefined) return undefined
  return { lifted: rolledOverUnder !== undefined && usable >= rolledOverUnder * LIFTED_FROM, usableTokens: usable }
}

/** The session with a verdict on whether its cut holds for a model that it is asked with for the first time since. */
export async function withRolloverDecision({
  chatId,
  model,
  readOnly,
  session,
  usable,
}: {
  chatId: ChatId
  /** Its canonical id. */
  model: string
  readOnly: boolean
  session: SessionRow | undefined
  usable: number | undefined
}): Promise<SessionRow | undefined> {
  if (!session?.rolledOverAfterMessageId || (session.rolloverWindows && Object.hasOwn(session.rolloverWindows, model))) return session
  const verdict = verdictFor(session.rolledOverUnderUsableTokens, usable)
  if (!verdict || readOnly) return session
  const decided = { ...session, rolloverWindows: { ...session.rolloverWindows, [model]: verdict } }
  const saved = await ChatWrites.saveSession(decided, chatId)
  return saved.ok ? decided : session
}

/** Of a small window, the person's words from before a cut take no more than this: with more, the next cut would soon be due. */
const RETAINED_FRACTION = 0.2

/** What is sent of a history that was cut after a message. The person's newest message always is. */
export function keptAfterCut(history: readonly SessionMessage[], boundary: MessageId, usableTokens: number = Infinity): SessionMessage[] {
  const kept = applyContextRollover({ messages: history, rolledOverAfterMessageId: boundary })
  const isRetained = (message: SessionMessage) => opensTurn(message) && message.id <= boundary
  let characters = 0
  let from = kept.findLastIndex(isRetained)
  for (let index = from; index >= 0; index--) {
    characters += charactersSaid(kept[index])
    if (characters > usableTokens * RETAINED_FRACTION * CHARACTERS_PER_TOKEN) break
    from = index
  }
  return kept.slice(Math.max(0, from))
}

type Cut = { boundary: MessageId; narrowed: SessionMessage[] }

/** Cuts the history after its newest message. Nothing is cut that is not written down first. */
export async function recordRollover({
  chatId,
  history,
  model,
  sessionId,
  summary,
  usable,
}: {
  chatId: ChatId
  /** As the request would send it. */
  history: readonly SessionMessage[]
  /** Its canonical id. */
  model: string
  sessionId: SessionId
  summary?: Summary | undefined
  usable?: number | undefined
}): Promise<Cut | undefined> {
  const newest = history.at(-1)
  if (!newest) return undefined
  const narrowed = keptAfterCut(history, newest.id, usable)
  if (narrowed.length >= history.length) return undefined
  const marker: DataPart<'contextRollover'> = {
    type: 'data-contextRollover',
    data: { droppedMessages: history.length - narrowed.length, retainedUserMessages: narrowed.length, ...said(summary) },
    // One whose cut was never written is written over.
    metadata: { createdAt: new Date(), id: abandonedMarkerOf(newest) ?? StoreId.newPartId(), messageId: newest.id, sessionId },
  }
  const mark = () => ChatWrites.savePart(marker, chatId)
  if (summary && !(await mark()).ok) return undefined
  const session = await ChatReads.session({ chatId, sessionId })
  if (!session.ok) return undefined
  const { rolledOverUnderUsableTokens: _, rolloverWindows: __, ...row } = session.value
  const saved = await ChatWrites.saveSession(
    {
      ...row,
      rolledOverAfterMessageId: newest.id,
      ...(usable !== undefined && {
        rolledOverUnderUsableTokens: usable,
        rolloverWindows: { [model]: { lifted: false, usableTokens: usable } },
      }),
    },
    chatId,
  )
  if (!saved.ok) return undefined
  if (!summary) await mark()
  return { boundary: newest.id, narrowed }
}

const said = (summary: Summary | undefined) => summary && { summary: summary.summary, summaryUsage: summary.usage }

/** The history is cut after its newest message at most once, so a marker that stands there already belongs to no cut. */
const abandonedMarkerOf = ({ parts }: SessionMessage) => parts.findLast(({ type }) => type === 'data-contextRollover')?.metadata.id

/**
 * What the agent knows of the conversation from before the cut: the summary it wrote as it was made, and its notes.
 * Where no summary could be made, the one of the cut before tells more than none.
 */
export async function rolloverNote(
  { chatId, sessionId }: OfSession,
  leftOut: readonly SessionMessage[],
  usableTokens: number = Infinity,
): Promise<RequestNote> {
  const marked = leftOut.findLast((message) => summaryIn(message) !== undefined)
  const most = usableTokens * TOLD_FRACTION * CHARACTERS_PER_TOKEN
  const summary = marked && shortened(summaryIn(marked)?.summary ?? '', most)
  const notes = shortened((await readHandoffNotes(chatId, sessionId)) ?? '', most)
  const text = [
    "This conversation grew longer than you can be sent. What came before is left out, except for the user's newest messages and the step you were in. Carry on where you were, and don't mention this to the user.",
    ...(summary
      ? [
          marked === leftOut.at(-1) ? 'Your summary of what came before:' : 'Your summary of the beginning; what followed it is not in it:',
          summary,
        ]
      : []),
    ...(notes ? ['Your handoff notes:', notes] : []),
    ...(summary || notes
      ? []
      : ['You left no notes. Find out from your work folder and the files that you made how far you came before you go on.']),
  ]
  return { kind: 'rollover', text: text.join('\n\n') }
}

/** What the summary, and the notes, may take of the room: what they are to save would be full again at once. */
const TOLD_FRACTION = 0.15

/** Without its middle: the end tells what is next. */
const shortened = (text: string, most: number) =>
  text.length > most ? `${startOfText(text, Math.floor(most / 2))}\n\n[…]\n\n${endOfText(text, Math.floor(most / 2))}` : text

/** The summary of all up to and with a message after which the history was to be cut. */
export function summaryIn({ parts }: SessionMessage): Summary | undefined {
  const marker = parts.findLast((part) => part.type === 'data-contextRollover')
  if (marker?.type !== 'data-contextRollover' || marker.data.summary === undefined) return undefined
  return { summary: marker.data.summary, usage: marker.data.summaryUsage ?? {} }
}
