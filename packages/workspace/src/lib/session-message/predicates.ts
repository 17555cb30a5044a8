import type { DataPartName } from './data-parts/catalogue.ts'
import type { SessionMessage, SessionMessageRecord } from './message.ts'
import type { DataPart, PartMetadata, SessionMessagePart, ToolPart } from './part.ts'

export function isToolPart(part: { type: string }): part is ToolPart {
  return part.type.startsWith('tool-')
}

export function isDataPart(part: { type: string }): part is DataPart {
  return part.type.startsWith('data-')
}

/** Notes that everybody sees. The others are only shown to developers, or used to draw a turn. */
const SHOWN_TO_EVERYBODY: ReadonlySet<string> = new Set<DataPartName>([
  'appEvent',
  'asks',
  'branchedFrom',
  'chatChanges',
  'fileChanges',
  'folderChanges',
  'fromChat',
  'modelChange',
  'permissionAnswer',
  'setupChanges',
  'taskEvent',
])

export function dataPartVisibility(part: { type: string }): 'always' | 'developer' {
  return SHOWN_TO_EVERYBODY.has(part.type.slice('data-'.length)) ? 'always' : 'developer'
}

/** Whether a note is about a request to the model. Such notes don't count as changes to the chat. */
export function isDeveloperNotePart(part: { type: string }): boolean {
  return part.type === 'data-requestNote' || part.type === 'data-requestFailure'
}

/** Whether a message belongs to the conversation, rather than to the context at the session's beginning. */
export function isConversational(message: Pick<SessionMessageRecord, 'role'>): boolean {
  return message.role !== 'session-context'
}

/** Whether a part is shown in the conversation itself. Steps and notes for developers are shown elsewhere. */
export function inConversation(message: Pick<SessionMessageRecord, 'role'>, part: { type: string }): boolean {
  if (!isConversational(message) || isToolPart(part) || part.type === 'reasoning') return false
  return !isDataPart(part) || dataPartVisibility(part) === 'always'
}

/** Whether to flush the log after this message. True for messages from the person and for finished replies. */
export function isCommitMessage({ metadata, role }: SessionMessageRecord): boolean {
  return role === 'user' || metadata.finishedAt !== undefined
}

/**
 * Whether to flush the log after this part. True for text, results of calls, and notes on which later messages depend. Other parts are
 * flushed together with the next of these.
 */
export function isCommitPart(part: SessionMessagePart): boolean {
  if (isToolPart(part)) return part.state === 'output-available' || part.state === 'output-error'
  return part.type === 'text' || (isDataPart(part) && !isDeveloperNotePart(part))
}

/** Notes for the agent, and what a chat writes to a task. The person didn't type a message that contains one of these. */
const NOT_TYPED: ReadonlySet<string> = new Set<`data-${DataPartName}`>([
  'data-appEvent',
  'data-branchedFrom',
  'data-fromChat',
  'data-jobEvent',
  'data-pageTakeover',
  'data-permissionAnswer',
  'data-questionAnswer',
  'data-signedIn',
  'data-taskEvent',
])

/** Whether the person typed a message with the role `user`. Such a message may also include news about apps. */
export function isTypedByUser({ parts }: { parts: readonly { type: string; data?: unknown }[] }): boolean {
  return !parts.some((part) => NOT_TYPED.has(part.type) && !ridesAlong(part))
}

const ridesAlong = ({ data }: { data?: unknown }) => typeof data === 'object' && data !== null && 'carried' in data && data.carried === true

/** Whether a field in the input of a call is still being written. It is complete once another field follows it. */
export function isStillArriving({ input, state }: Pick<ToolPart, 'input' | 'state'>, field: string): boolean {
  if (state !== 'input-streaming') return false
  const fields = typeof input === 'object' && input !== null ? Object.keys(input) : []
  return !fields.includes(field) || fields.at(-1) === field
}

/** Whether the message arrived during a turn and therefore belongs to it. */
export function joinedMidTurn({ metadata, role }: Pick<SessionMessage, 'metadata' | 'role'>): boolean {
  return role === 'user' && metadata.joinedMidTurn === true
}

function getEndedAt(metadata: Pick<PartMetadata, 'endedAt'>): Date | undefined {
  return metadata.endedAt
}

export function partEndedAt(part: { metadata: Pick<PartMetadata, 'endedAt'> }): Date | undefined {
  return getEndedAt(part.metadata)
}
