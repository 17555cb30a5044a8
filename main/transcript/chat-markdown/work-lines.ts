import { stripMarkdown } from '@tesselwick/shared/strip-markdown.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { FoldedChat, FoldedSession } from '@tesselwick/workspace/lib/records/fold/folded-chat.ts'
import type { SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart, partEndedAt } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { toolStep } from '@tesselwick/workspace/lib/transcript/step-part.ts'
import { toolLook, type WorkKind } from '@tesselwick/workspace/lib/transcript/tools.ts'
import { nameOf } from '@tesselwick/workspace/lib/transcript/written-file.ts'
import type { Pause } from '../../base/pauses.ts'
import { clip, html, quote, words } from './markdown-text.ts'
import { spokenDuration } from './moments.ts'
import { workFoldStep } from './step-blocks.ts'
import { fileOf, toolOf } from './call-fields.ts'

/** The most text that is kept of a thought, or of what the person asked for at a place in a file. */
export const CLIP_LENGTH = 600

/** Calls that are shown as cards in the conversation, or not at all. */
const CARD_TOOLS: ReadonlySet<string> = new Set(['tool-choose', 'tool-connect_app', 'tool-offer_feedback'])

/** A call or a thought of the agent or one of its tasks. */
type WorkLine = {
  at: Date
  endedAt: Date
  /** The task's handle. Empty for the chat's own work. */
  handle: string
  /** Sorts steps that began at the same time. */
  order: readonly [session: string, part: string]
  /** Undefined for a thought. */
  call?: ToolPart
  /** A call's Markdown, or a thought's text. */
  text: string
}

/** Returns all work of a chat and its tasks, sorted by time. */
export async function workLines(chat: Pick<FoldedChat, 'sessions'>, ownId: SessionId, rootDir: string, pause: Pause): Promise<WorkLine[]> {
  const lines: WorkLine[] = []
  for (const session of chat.sessions) {
    const handle = session.id === ownId ? '' : session.handle || session.id
    for (const { parts, role } of session.messages) {
      if (role !== 'assistant') continue
      for (const part of parts) {
        const line = lineOf(part, session, handle, rootDir)
        if (line) lines.push(line)
        await pause()
      }
    }
  }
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

/** Shows a run of work as one fold, which is closed at first. */
export async function details(lines: readonly WorkLine[], pause: Pause): Promise<string> {
  if (!lines.length) return ''
  const ended = lines.reduce((latest, { endedAt }) => Math.max(latest, endedAt.getTime()), 0)
  const facts = workFoldFacts(lines.flatMap(({ call }) => call ?? []))
  const summary = [`Worked for ${spokenDuration(ended - lines[0].at.getTime())}`, ...facts].join(' · ')
  // Each step ends with an extra line break. The blank line separates it from the next step and from the closing tag.
  const steps: string[] = []
  for (const line of lines) {
    steps.push(`${blockOf(line)}\n`)
    await pause()
  }
  return ['<details>', `<summary>${html(summary)}</summary>`, '', ...steps, '</details>'].join('\n')
}

function blockOf({ call, handle, text }: WorkLine): string {
  return call ? text : quote(stripMarkdown(text).trim() || text, handle && `**${words(handle)}**`)
}

/** The most kinds of work that a fold's title names. */
const SUMMARY_FACTS = 3

/** Sums up some work, as in "ran 3 commands" or "edited plan.md", and how much more there was. */
function workFoldFacts(calls: readonly ToolPart[]): string[] {
  const kinds = Map.groupBy(calls, (call) => kindOf(toolOf(call)))
  const all = Array.from(kinds).flatMap(([kind, same]) => (kind ? [{ kind, same }] : []))
  const more = all.slice(SUMMARY_FACTS).reduce((count, { same }) => count + same.length, 0)
  const facts = all.slice(0, SUMMARY_FACTS).map(({ kind, same }) => fact(kind, same))
  return more ? [...facts, `and ${more} more ${more === 1 ? 'step' : 'steps'}`] : facts
}

const kindOf = (tool: string): WorkKind | undefined => toolLook(tool).work

function fact(kind: WorkKind, calls: readonly ToolPart[]): string {
  const count = calls.length
  const failed = kind === 'bash' ? calls.filter((call) => toolStep(call, []).exitedBadly).length : 0
  const times = count === 1 ? '' : ` ${count} times`
  switch (kind) {
    case 'bash':
      if (failed === count) return `${count === 1 ? 'a command' : `${count} commands`} failed`
      return count - failed === 1 ? 'ran a command' : `ran ${count - failed} commands`
    case 'generate_image':
      return count === 1 ? 'made an image' : `made ${count} images`
    case 'load_skill':
      return count === 1 ? 'loaded a skill' : `loaded ${count} skills`
    case 'web_fetch':
      return count === 1 ? 'opened a page' : `opened ${count} pages`
    case 'web_search':
      return `searched the web${times}`
    case 'read_file':
      return `read ${filesIn(calls)}`
    case 'edit_file': {
      const verb = calls.every((call) => toolOf(call) === 'write_file') ? 'wrote' : 'edited'
      return `${verb} ${filesIn(calls)}${distinctFiles(calls).length === 1 ? times : ''}`
    }
  }
}

const distinctFiles = (calls: readonly ToolPart[]) => [...new Set(calls.flatMap((call) => fileOf(call) ?? []))]

/** Names a single file and counts several. A file counts once, however often it was touched. */
function filesIn(calls: readonly ToolPart[]): string {
  const files = distinctFiles(calls)
  if (files.length === 1) return nameOf(files[0])
  return files.length ? `${files.length} files` : 'a file'
}
