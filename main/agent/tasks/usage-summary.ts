import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { GenerateImageOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/generate-image.ts'
import { WebSearchOutputSchema, type RequestUsageSchema } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { z } from 'zod'

export type UsageSummary = {
  /** How long the agents worked, in milliseconds. Overlapping work counts once, and time between turns doesn't count. */
  activeMs: number
  inputTokenDetails: { cacheReadTokens: number; cacheWriteTokens: number; noCacheTokens: number }
  inputTokens: number
  messageCount: number
  /** How long the models took to write, including for pictures and searches. */
  msToFinish: number
  outputTokenDetails: { reasoningTokens: number; textTokens: number }
  outputTokens: number
  totalTokens: number
}

type Tokens = z.infer<typeof RequestUsageSchema>

/** Returns the usage of a call that itself asks a model, for a picture or a search. */
function askedBy(part: SessionMessage['parts'][number]): { ms: number; usage?: Tokens }[] {
  if (!isToolPart(part) || part.state !== 'output-available') return []
  let usage: Tokens | undefined
  if (part.type === 'tool-generate_image') {
    const { data } = GenerateImageOutputSchema.safeParse(part.output)
    if (data?.state !== 'success') return []
    ;({ usage } = data)
  } else if (part.type === 'tool-web_search') {
    const { data } = WebSearchOutputSchema.safeParse(part.output)
    if (data?.state !== 'success') return []
    if (data.results.kind === 'summary') ({ usage } = data.results)
  } else return []
  const { endedAt, startedAt } = part.metadata
  return [{ ms: endedAt && startedAt ? endedAt.getTime() - startedAt.getTime() : 0, ...(usage && { usage }) }]
}

export function getUsageSummaryFromMessages(messages: readonly SessionMessage[]): UsageSummary {
  const replies = messages.filter(({ role }) => role === 'assistant')
  const asked = replies.flatMap(({ parts }) => parts.flatMap(askedBy))
  const sum = (numbers: readonly (number | undefined)[]) =>
    numbers.reduce<number>((total, each) => total + (Number.isFinite(each) ? each! : 0), 0)
  const used = replies.map(({ metadata }) => metadata.usage)
  const details = {
    input: used.map((usage) => usage?.inputTokenDetails),
    output: used.map((usage) => usage?.outputTokenDetails),
  }
  const all = (field: 'inputTokens' | 'outputTokens' | 'totalTokens') =>
    sum([...used.map((usage) => usage?.[field]), ...asked.map(({ usage }) => usage?.[field])])
  return {
    activeMs: getActiveMs(replies),
    inputTokenDetails: {
      cacheReadTokens: sum(details.input.map((each) => each?.cacheReadTokens)),
      cacheWriteTokens: sum(details.input.map((each) => each?.cacheWriteTokens)),
      noCacheTokens: sum(details.input.map((each) => each?.noCacheTokens)),
    },
    inputTokens: all('inputTokens'),
    messageCount: messages.length,
    msToFinish: sum([...replies.map(({ metadata }) => metadata.msToFinish), ...asked.map(({ ms }) => ms)]),
    outputTokenDetails: {
      reasoningTokens: sum(details.output.map((each) => each?.reasoningTokens)),
      textTokens: sum(details.output.map((each) => each?.textTokens)),
    },
    outputTokens: all('outputTokens'),
    totalTokens: all('totalTokens'),
  }
}

/** Returns the time during which at least one reply was being made, including the calls of its step. */
function getActiveMs(replies: readonly SessionMessage[]): number {
  const spans = replies
    .map(({ metadata: { createdAt, endedAt, finishedAt }, parts }) => ({
      start: createdAt.getTime(),
      end: Math.max(...[endedAt, finishedAt, ...parts.map(({ metadata }) => metadata.endedAt)].map((moment) => moment?.getTime() ?? 0)),
    }))
    .filter(({ end, start }) => end > start)
    .toSorted((one, other) => one.start - other.start)
  let total = 0
  let until = -Infinity
  for (const { end, start } of spans) {
    total += Math.max(0, end - Math.max(start, until))
    until = Math.max(until, end)
  }
  return total
}

const READ_AT_ONCE = 5

export async function getUsageSummary(chatId: ChatId, sessionId?: SessionId, signal?: AbortSignal): Promise<UsageSummary> {
  const sessions = sessionId ? undefined : await ChatReads.sessions({ chatId, includeChildSessions: true })
  const ids = sessionId ? [sessionId] : sessions?.ok ? sessions.value.map(({ id }) => id) : []
  const read = await fewAtOnce(ids, READ_AT_ONCE, async (id) => {
    signal?.throwIfAborted()
    const transcript = await ChatReads.transcript({ chatId, inherited: false, sessionId: id })
    return transcript.ok ? transcript.value : []
  })
  return getUsageSummaryFromMessages(read.flat())
}
