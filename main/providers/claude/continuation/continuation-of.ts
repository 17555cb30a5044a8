import { hash } from 'node:crypto'
import type { PromptMessage, ToolResultPart } from '../session/prompt.ts'
import type { Continuation, Restart } from './plan.ts'
import { fingerprintOf, isSaid, type RequestView } from './request-view.ts'

/** The state of a conversation after its last reply, either of a running process or from a recording. */
type HeldConversation = {
  /** Fingerprints of the messages before the reply. */
  readonly seen: readonly string[]
  /** The reply's tool calls that have no results yet. */
  readonly awaitingToolCallIds: readonly string[]
  /** The reply's own fingerprint (`replyPrintOf`). Without one, any reply matches. */
  readonly replyPrint?: string
}
export type LiveConversation = HeldConversation & {
  /** Fingerprints of what the process has been told since its turn began. */
  readonly notesGiven: ReadonlySet<string>
}
type Following = { type: 'following'; messages: readonly PromptMessage[] }
type Tail = { type: 'tail'; messages: readonly PromptMessage[] }

const restart = (reason: string): Restart => ({ type: 'restart', reason })
const rolesOf = (messages: readonly PromptMessage[]) => messages.map(({ role }) => role).join(', ') || 'nothing'

/** What a request adds to a running process's conversation, or why the process can't continue with it. */
export function continuationOf(session: LiveConversation, prompt: RequestView): Continuation | Restart {
  const following = pastReply(session, prompt, 'the process')
  if (following.type === 'restart') return following
  const { messages } = following
  const awaited = session.awaitingToolCallIds
  if (!awaited.length) {
    const turn = [...messages, ...prompt.transient]
    if (turn.length && messages.every(isSaid)) return { type: 'turn', messages: turn }
    return restart(`no tool results awaited, the reply is followed by ${rolesOf(messages)}`)
  }

  const [first, ...rest] = messages
  if (first?.role !== 'tool' || !rest.every(isSaid)) {
    return restart(`awaiting ${awaited.length} tool results, the reply is followed by ${rolesOf(messages)}`)
  }
  const parts = first.content.filter((part): part is ToolResultPart => part.type === 'tool-result')
  const results = parts.filter(({ toolCallId }) => awaited.includes(toolCallId))
  const answered = new Set(results.map(({ toolCallId }) => toolCallId))
  const missing = awaited.filter((id) => !answered.has(id)).length
  if (missing) return restart(`results answer ${parts.length} calls and leave ${missing} of ${awaited.length} unanswered`)
  const notes = prompt.transient.filter((note) => !session.notesGiven.has(fingerprintOf(note)))
  return { type: 'tool-results', results, followedBy: [...rest, ...notes] }
}

/** The messages in a request after the last reply of a recorded conversation. A process that resumes the conversation is told these. */
export function tailAfter(record: HeldConversation, prompt: RequestView): Tail | Restart {
  const following = pastReply(record, prompt, 'its record')
  if (following.type === 'restart') return following
  const messages = [...following.messages, ...prompt.transient]
  const first = messages.at(0)
  if (!first) return restart('nothing follows the reply its record ends on')
  if (first.role === 'assistant') return restart('the reply its record ends on is followed by another assistant message')
  const isAwaited = (part: { type: string; toolCallId?: string }) =>
    part.type !== 'tool-result' || (part.toolCallId !== undefined && record.awaitingToolCallIds.includes(part.toolCallId))
  if (first.role === 'tool' && !first.content.every(isAwaited)) {
    return restart('the reply its record ends on is followed by results of calls it did not make')
  }
  if (messages.at(-1)?.role === 'assistant') return restart('the request ends on an assistant message')
  return { type: 'tail', messages }
}

/** The messages in a task's request that its parent's conversation didn't have when the task branched off. */
export function branchOf(seen: readonly string[], prompt: RequestView): Tail | Restart {
  const following = pastSeen(seen, prompt, 'the parent')
  if (following.type === 'restart') return following
  const messages = [...following.messages, ...prompt.transient]
  if (!messages.length) return restart('nothing follows what the parent saw')
  if (messages.at(-1)?.role === 'assistant') return restart('the request ends on an assistant message')
  return { type: 'tail', messages }
}

/** The messages in a request after those that `who` has seen, provided that it still begins with them. */
function pastSeen(seen: readonly string[], { kept, keptPrints }: RequestView, who: string): Following | Restart {
  if (!seen.length) return restart(`${who} saw no messages`)
  if (kept.length < seen.length) return restart(`the request has ${kept.length} messages, ${who} saw ${seen.length}`)
  const changed = seen.findIndex((print, index) => print !== keptPrints[index])
  if (changed >= 0) {
    return restart(`message ${changed} of ${seen.length} (${kept[changed]?.role ?? 'missing'}) changed since ${who} saw it`)
  }
  return { type: 'following', messages: kept.slice(seen.length) }
}

/**
 * Like `pastSeen`, but after the reply to those messages. If another reply is in its place, for example from another provider, the
 * conversation can't be continued.
 */
function pastReply({ awaitingToolCallIds, replyPrint, seen }: HeldConversation, prompt: RequestView, who: string): Following | Restart {
  const following = pastSeen(seen, prompt, who)
  if (following.type === 'restart') return following
  const [reply, ...messages] = following.messages
  if (reply?.role !== 'assistant') return restart(`what ${who} saw is followed by ${reply?.role ?? 'nothing'}, not by the reply to it`)
  const calls = new Set(reply.content.flatMap((part) => (part.type === 'tool-call' ? [part.toolCallId] : [])))
  const texts = reply.content.flatMap((part) => (part.type === 'text' ? [part.text] : []))
  const isOther = (replyPrint !== undefined && replyPrint !== replyPrintOf(texts)) || !awaitingToolCallIds.every((id) => calls.has(id))
  return isOther ? restart(`the reply to what ${who} saw is another one`) : { type: 'following', messages }
}

/** A fingerprint of a reply's texts. Ignores whitespace, which may be trimmed when a reply is stored. */
export function replyPrintOf(texts: readonly string[]): string {
  return hash('sha256', texts.join('').replaceAll(/\s+/g, ''), 'base64url')
}
