/*
 * Builds sessions in memory and converts them for readers. Helpers make parts without ids or
 * times, and the functions that `createSession` returns add these as they write each message. They
 * share one clock and one list of messages, so the order of the calls is the order of the session.
 */
import { StoreId, type SessionId } from '../ids/store-id.ts'
import type { DataPartName, DataParts } from '../session-message/data-parts/catalogue.ts'
import type { MessageMetadata, SessionMessage } from '../session-message/message.ts'
import type { DataPart, PartMetadata, ReasoningPart, SessionMessagePart, TextPart, ToolPart } from '../session-message/part.ts'
import { transcriptMessage, type TranscriptMessage } from './transcript-message.ts'

// For tests and benchmarks: a session whose messages are written one second apart.

type Unplaced<Part> = Part extends SessionMessagePart ? Omit<Part, 'metadata'> & { metadata?: Partial<PartMetadata> } : never
/**
 * `Unplaced` applies to each kind of part separately, which keeps fields that only some kinds
 * have, such as `input`.
 */
type Given = Unplaced<SessionMessagePart>

export const text = (words: string, state: TextPart['state'] = 'done'): Unplaced<TextPart> => ({ type: 'text', text: words, state })
export const thought = (words: string, state: ReasoningPart['state'] = 'done'): Unplaced<ReasoningPart> => ({
  type: 'reasoning',
  text: words,
  state,
})
/**
 * The cast is needed because TypeScript can't match the built type name to its data. The
 * parameters still check that they fit.
 */
export const note = <Name extends DataPartName>(name: Name, data: DataParts[Name]) => ({ type: `data-${name}`, data }) as Unplaced<DataPart>
/** A finished call, unless `more` says otherwise. */
export const call = (tool: string, input: object = {}, more: Partial<ToolPart> = {}): Unplaced<ToolPart> => ({
  type: `tool-${tool}`,
  toolCallId: 'call',
  state: 'output-available',
  input,
  output: {},
  ...more,
})

export function createSession(sessionId: SessionId = StoreId.newSessionId(), start = Date.UTC(2026, 4, 4)) {
  let now = start
  const messages: SessionMessage[] = []
  const write = (role: SessionMessage['role'], parts: Given[], metadata: Partial<MessageMetadata> = {}): SessionMessage => {
    const id = StoreId.newMessageId()
    // The clock moves on before each use: a message with one part is created at second 1 and its
    // part at second 2. An agent's message then finishes at second 3.
    const createdAt = new Date((now += 1000))
    const placed = parts.map((part) => {
      const at = new Date((now += 1000))
      // Texts and calls end the moment they begin, even unfinished ones. Thoughts and notes get no
      // end.
      const ends = part.type === 'text' || part.type.startsWith('tool-') ? { endedAt: at } : {}
      // The part's own metadata comes last, so a test can replace any of these values.
      const own = { id: StoreId.newPartId(), createdAt: at, messageId: id, sessionId, ...ends, ...part.metadata }
      return { ...part, metadata: own } as SessionMessagePart
    })
    const finished = role === 'assistant' ? { finishedAt: new Date((now += 1000)) } : {}
    const message: SessionMessage = { id, role, metadata: { createdAt, sessionId, ...finished, ...metadata }, parts: placed }
    messages.push(message)
    return message
  }
  return {
    sessionId,
    messages,
    user: (parts: Given[] | string, metadata?: Partial<MessageMetadata>) =>
      write('user', typeof parts === 'string' ? [text(parts)] : parts, metadata),
    agent: (parts: Given[] | string, metadata?: Partial<MessageMetadata>) =>
      write('assistant', typeof parts === 'string' ? [text(parts)] : parts, metadata),
    context: (parts: Given[]) => write('session-context', parts),
    // Converts the list anew on each call, so it includes messages written since the last one.
    transcript: (): TranscriptMessage[] => transcriptOf(messages),
  }
}

/**
 * Messages outside the conversation give an empty list, which `flatMap` drops.
 */
export const transcriptOf = (messages: readonly SessionMessage[]) => messages.flatMap((message) => transcriptMessage(message) ?? [])
