import { WebSearchInputSchema, WebSearchOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'

type Shown = { position: number; query: string }

/**
 * The messages with each excerpt marked that an earlier search of the same request shows word for word: it is sent as
 * a pointer there. What is cleared shows nothing, and `notWhole` names messages of which nobody can tell what is shown.
 */
export function markRepeatSearchSources(
  messages: readonly SessionMessage[],
  clearedThrough: MessageId | undefined,
  notWhole: ReadonlySet<MessageId | undefined> = new Set(),
): readonly SessionMessage[] {
  const shown = new Map<string, Shown>()
  return messages.map((message) => {
    if (message.role === 'session-context' || notWhole.has(message.id)) return message
    if (clearedThrough !== undefined && message.id <= clearedThrough) return message
    const parts = message.parts.map((part) => withMarks(part, shown))
    return parts.some((part, index) => part !== message.parts[index]) ? { ...message, parts } : message
  })
}

function withMarks(part: SessionMessagePart, shown: Map<string, Shown>): SessionMessagePart {
  if (!isToolPart(part) || part.type !== 'tool-web_search' || part.state !== 'output-available') return part
  const output = WebSearchOutputSchema.safeParse(part.output).data
  if (output?.state !== 'success' || output.results.kind !== 'excerpts') return part
  const query = WebSearchInputSchema.safeParse(part.input).data?.query ?? ''
  let isMarked = false
  const sources = output.results.sources.map((source, index) => {
    const key = `${source.url}\n${source.text}`
    const sameAs = shown.get(key)
    if (!sameAs) {
      shown.set(key, { position: index + 1, query })
      return source
    }
    isMarked = true
    return { ...source, sameAs }
  })
  return isMarked ? { ...part, output: { ...output, results: { ...output.results, sources } } } : part
}
