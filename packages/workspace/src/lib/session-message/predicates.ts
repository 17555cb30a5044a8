import type { DataPartName } from './data-parts/catalogue.ts'
import type { SessionMessage, SessionMessageRecord } from './message.ts'
import type { DataPart, PartMetadata, SessionMessagePart, ToolPart } from './part.ts'

export function isToolPart(part: { type: string }): part is ToolPart {
  return part.type.startsWith('tool-')
}

export function isDataPart(part: { type: string }): part is DataPart {
  return part.type.startsWith('data-')
}

/** The notes that everybody sees. The others are drawn for developers alone, or read by what draws a turn. */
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

/** A record of a request to the model. It is no news of the chat, so it never moves the time of its last change. */
export function isDeveloperNotePart(part: { type: string }): boolean {
  return part.type === 'data-requestNote' || part.type === 'data-requestFailure'
}

/** Whether the message is one of the conversation's own, and not of what the session begins with. */
export function isConversational(message: Pick<SessionMessageRecord, 'role'>): boolean {
  return message.role !== 'session-context'
}

/** Whether the conversation itself draws the part; the steps of the work and developers' notes are read apart. */
export function inConversation(message: Pick<SessionMessageRecord, 'role'>, part: { type: string }): boolean {
  if (!isConversational(message) || isToolPart(part) || part.type === 'reasoning') return false
  return !isDataPart(part) || dataPartVisibility(part) === 'always'
}

/** Whether the log is flushed to the disk after this message: the person's words, and a reply that settled. */
export function isCommitMessage({ metadata, role }: SessionMessageRecord): boolean {
  return role === 'user' || metadata.finishedAt !== undefined
}

/**
 * Whether the log is flushed to the disk after this part: words, what a call came to, and the notes
 * that later messages build on. A flush covers every line before it, so marks and thoughts wait for it.
 */
export function isCommitPart(part: SessionMessagePart): boolean {
  if (isToolPart(part)) return part.state === 'output-available' || part.state === 'output-error'
  return part.type === 'text' || (isDataPart(part) && !isDeveloperNotePart(part))
}

/** Notes for the agent, and the chat's own words to a task: a message that carries one was not typed by the person. */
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

/** Whether a message of the role `user` holds the person's own words. News of apps can ride on those. */
export function isTypedByUser({ parts }: { parts: readonly { type: string; data?: unknown }[] }): boolean {
  return !parts.some((part) => NOT_TYPED.has(part.type) && !ridesAlong(part))
}

const ridesAlong = ({ data }: { data?: unknown }) => typeof data === 'object' && data !== null && 'carried' in data && data.carried === true

/** Whether a field of a call whose input still streams is still growing: until another field has begun after it. */
export function isStillArriving({ input, state }: Pick<ToolPart, 'input' | 'state'>, field: string): boolean {
  if (state !== 'input-streaming') return false
  const fields = typeof input === 'object' && input !== null ? Object.keys(input) : []
  return !fields.includes(field) || fields.at(-1) === field
}

/** Whether the message reached a session in the middle of a turn, and so belongs to the work under way. */
export function joinedMidTurn({ metadata, role }: Pick<SessionMessage, 'metadata' | 'role'>): boolean {
  return role === 'user' && metadata.joinedMidTurn === true
}

function getEndedAt(metadata: Pick<PartMetadata, 'endedAt'>): Date | undefined {
  return metadata.endedAt
}

/** When the part settled, if it has. */
export function partEndedAt(part: { metadata: Pick<PartMetadata, 'endedAt'> }): Date | undefined {
  return getEndedAt(part.metadata)
}
