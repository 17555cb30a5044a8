import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type MessageId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { applyContextRollover } from '@tesselwick/workspace/lib/records/views/context-rollover.ts'
import type { SessionRow } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { RequestNote, Summary } from '../contracts.ts'
import { readHandoffNotes } from './handoff-notes.ts'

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

export type Cut = { boundary: MessageId; narrowed: SessionMessage[] }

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
  const narrowed = applyContextRollover({ messages: history, rolledOverAfterMessageId: newest.id })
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

/** What the agent knows of the conversation from before the cut: the summary it wrote as it was made, and its notes. */
export async function rolloverNote(chatId: ChatId, boundary: SessionMessage | undefined): Promise<RequestNote> {
  const marker = boundary?.parts.findLast((part) => part.type === 'data-contextRollover')
  const summary = marker?.type === 'data-contextRollover' ? marker.data.summary : undefined
  const notes = await readHandoffNotes(chatId)
  const text = [
    "This conversation grew longer than you can be sent. What came before is left out, except for the user's newest messages and the step you were in. Carry on where you were, and don't mention this to the user.",
    ...(summary ? ['Your summary of what came before:', summary] : []),
    ...(notes ? ['Your handoff notes:', notes] : []),
    ...(summary || notes
      ? []
      : ['You left no notes. Find out from your work folder and the files that you made how far you came before you go on.']),
  ]
  return { kind: 'rollover', text: text.join('\n\n') }
}
