import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { endOfText, startOfText } from '@tesselwick/shared/cut-text.ts'
import { newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { applyContextRollover, messageTextLength } from '@tesselwick/workspace/lib/records/views/context-rollover.ts'
import type { SessionRow } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { opensTurn } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { RequestNote, Summary } from '../contracts.ts'
import { readHandoffNotes } from './handoff-notes.ts'
import { CHARACTERS_PER_TOKEN } from '../../base/turns/tokens.ts'

type Verdict = { lifted: boolean; usableTokens: number }

/** A cut made for a smaller window is lifted if the whole history would fit twice. */
const LIFTED_FROM = 2

function verdictFor(rolledOverUnder: number | undefined, usable: number | undefined): Verdict | undefined {
  if (usable === undefined) return undefined
  return { lifted: rolledOverUnder !== undefined && usable >= rolledOverUnder * LIFTED_FROM, usableTokens: usable }
}

/**
 * Decides whether a session's cut still applies, when a model is used for the first time since the cut. Returns the session with that
 * decision.
 */
export async function withRolloverDecision({
  chatId,
  model,
  readOnly,
  session,
  usable,
}: {
  chatId: ChatId
  /** The model's canonical id. */
  model: string
  readOnly: boolean
  session: SessionRow | undefined
  usable: number | undefined
}): Promise<SessionRow | undefined> {
  const { rolledOverAfterMessageId: after, rolledOverUnderUsableTokens: usableTokens, rolloverWindows } = session ?? {}
  if (!session || !after || (rolloverWindows && Object.hasOwn(rolloverWindows, model))) return session
  const verdict = verdictFor(usableTokens, usable)
  if (!verdict || readOnly) return session
  const windows = { ...rolloverWindows, [model]: verdict }
  const saved = await ChatWrites.rollover(chatId, session.id, { after, usableTokens, windows })
  return saved.ok ? { ...session, rolloverWindows: windows } : session
}

/** The largest share of a small window that the person's words from before a cut may take. With more, the next cut would soon be due. */
const RETAINED_FRACTION = 0.2

/** Returns the messages that are still sent after a cut. The person's newest message always is. */
export function keptAfterCut(history: readonly SessionMessage[], boundary: MessageId, usableTokens: number = Infinity): SessionMessage[] {
  const kept = applyContextRollover({ messages: history, rolledOverAfterMessageId: boundary })
  const isRetained = (message: SessionMessage) => opensTurn(message) && message.id <= boundary
  let characters = 0
  let from = kept.findLastIndex(isRetained)
  for (let index = from; index >= 0; index--) {
    characters += messageTextLength(kept[index])
    if (characters > usableTokens * RETAINED_FRACTION * CHARACTERS_PER_TOKEN) break
    from = index
  }
  return kept.slice(Math.max(0, from))
}

type Cut = { boundary: MessageId; narrowed: SessionMessage[] }

/** Cuts the history after its newest message. The summary is written before the cut takes effect. */
export async function recordRollover({
  chatId,
  history,
  model,
  sessionId,
  summary,
  usable,
}: {
  chatId: ChatId
  /** The history as the request would send it. */
  history: readonly SessionMessage[]
  /** The model's canonical id. */
  model: string
  sessionId: SessionId
  summary: Summary
  usable?: number | undefined
}): Promise<Cut | undefined> {
  const newest = history.at(-1)
  if (!newest) return undefined
  const narrowed = keptAfterCut(history, newest.id, usable)
  const marker: DataPart<'contextRollover'> = {
    type: 'data-contextRollover',
    data: {
      droppedMessages: history.length - narrowed.length,
      retainedUserMessages: narrowed.length,
      summary: summary.summary,
      summaryUsage: summary.usage,
    },
    // Reuse the marker of a cut that was never completed.
    metadata: { createdAt: new Date(), id: abandonedMarkerOf(newest) ?? newPartIn(chatId), messageId: newest.id, sessionId },
  }
  if (!(await ChatWrites.savePart(marker, chatId)).ok) return undefined
  const saved = await ChatWrites.rollover(chatId, sessionId, {
    after: newest.id,
    ...(usable !== undefined && { usableTokens: usable, windows: { [model]: { lifted: false, usableTokens: usable } } }),
  })
  if (!saved.ok) return undefined
  return { boundary: newest.id, narrowed }
}

/**
 * Returns the marker of an abandoned cut. The history is cut after its newest message at most once, so a marker that is already there
 * belongs to no cut.
 */
const abandonedMarkerOf = ({ parts }: SessionMessage) => parts.findLast(({ type }) => type === 'data-contextRollover')?.metadata.id

/**
 * Returns what the agent is told about the conversation before the cut: its summary and its notes. Cuts by earlier builds may have no
 * summary, and then the previous cut's is better than none.
 */
export async function rolloverNote(
  { chatId, sessionId }: OfSession,
  leftOut: readonly SessionMessage[],
  usableTokens: number = Infinity,
): Promise<RequestNote> {
  const marked = leftOut.findLast((message) => rolloverSummaryIn(message) !== undefined)
  const most = usableTokens * TOLD_FRACTION * CHARACTERS_PER_TOKEN
  const summary = marked && shortened(rolloverSummaryIn(marked)?.summary ?? '', most)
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

/** The largest share of the room for the summary, and again for the notes. With more, the window would be full again at once. */
const TOLD_FRACTION = 0.15

/** Leaves out the middle, because the end says what comes next. */
const shortened = (text: string, most: number) =>
  text.length > most ? `${startOfText(text, Math.floor(most / 2))}\n\n[…]\n\n${endOfText(text, Math.floor(most / 2))}` : text

/** Returns the summary of everything up to a message after which the history was to be cut. */
export function rolloverSummaryIn({ parts }: SessionMessage): Summary | undefined {
  const marker = parts.findLast((part) => part.type === 'data-contextRollover')
  if (marker?.type !== 'data-contextRollover' || marker.data.summary === undefined) return undefined
  return { summary: marker.data.summary, usage: marker.data.summaryUsage ?? {} }
}
