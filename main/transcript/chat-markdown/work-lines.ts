import { stripMarkdown } from '@tesselwick/shared/strip-markdown.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { FoldedChat, FoldedSession } from '@tesselwick/workspace/lib/records/fold/folded-chat.ts'
import type { SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart, partEndedAt } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { clip, html, quote, words } from './markdown-text.ts'
import { spokenDuration } from './moments.ts'
import { workFoldStep } from './step-blocks.ts'
import { workFoldFacts } from './work-fold.ts'

/** How much is kept of a thought, and of what the person asked for at a place in a file. */
export const CLIP_LENGTH = 600

/** Calls that are cards: they stand in the conversation, or nowhere. */
export const CARD_TOOLS: ReadonlySet<string> = new Set(['tool-choose', 'tool-connect_app', 'tool-offer_feedback'])

/** One call or thought of the agent or of one of its tasks. */
export type WorkLine = {
  at: Date
  endedAt: Date
  /** Names the task; empty for the chat's own work. */
  handle: string
  /** Decides between steps that began at the same moment. */
  order: readonly [session: string, part: string]
  /** Absent for a thought. */
  call?: ToolPart
  /** A call's Markdown, or a thought's own words. */
  text: string
}

/** All work of a chat, its tasks' included, by when it was done. */
export function workLines(chat: Pick<FoldedChat, 'sessions'>, ownId: SessionId, rootDir: string): WorkLine[] {
  const lines = chat.sessions.flatMap((session) => {
    const handle = session.id === ownId ? '' : session.handle || session.id
    const replies = session.messages.filter(({ role }) => role === 'assistant')
    return replies.flatMap(({ parts }) => parts.flatMap((part) => lineOf(part, session, handle, rootDir) ?? []))
  })
  return lines.toSorted(
    (one, other) => one.at.getTime() - other.at.getTime() || compare(one.order[0], other.order[0]) || compare(one.order[1], other.order[1]),
  )
}

const compare = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0)

function lineOf(part: SessionMessagePart, session: Pick<FoldedSession, 'id'>, handle: string, rootDir: string): WorkLine | undefined {
  const at = part.metadata.createdAt
  const place = { at, endedAt: partEndedAt(part) ?? at, handle, order: [session.id, part.metadata.id] as const }
  if (isToolPart(part)) return CARD_TOOLS.has(part.type) ? undefined : { ...place, call: part, text: workFoldStep(part, rootDir, handle) }
  const thought = part.type === 'reasoning' ? part.text.trim() : ''
  return thought ? { ...place, text: clip(thought, CLIP_LENGTH) } : undefined
}

/** A run of work as one fold, closed until somebody opens it. */
export function details(lines: readonly WorkLine[]): string {
  if (!lines.length) return ''
  const ended = lines.reduce((latest, { endedAt }) => Math.max(latest, endedAt.getTime()), 0)
  const facts = workFoldFacts(lines.flatMap(({ call }) => call ?? []))
  const summary = [`Worked for ${spokenDuration(ended - lines[0].at.getTime())}`, ...facts].join(' · ')
  // Each step ends in a line break of its own: the blank line keeps it apart from the next, and from the closing tag.
  const steps = lines.map((line) => `${blockOf(line)}\n`)
  return ['<details>', `<summary>${html(summary)}</summary>`, '', ...steps, '</details>'].join('\n')
}

function blockOf({ call, handle, text }: WorkLine): string {
  return call ? text : quote(stripMarkdown(text).trim() || text, handle && `**${words(handle)}**`)
}
