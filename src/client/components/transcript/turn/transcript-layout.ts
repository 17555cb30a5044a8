import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { replyEndOf, type ReplyEnd } from '@tesselwick/workspace/lib/transcript/reply-end.ts'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { daysBetween, type ChatSeparator } from '../notes/separator.tsx'
import { runUsage, usageName } from '../reply-footer/models-answering.ts'

/** `id` is the turn's. */
export type PlacedTurn = { id: string; turn: Turn; carriesOn: boolean; replyEnd?: ReplyEnd; separator?: ChatSeparator }

/** A pause after which the time is told again. */
const PAUSE_MS = 60 * 60_000

/**
 * Turns with what depends on those around them: news carries on from a reply, and one footer serves all of them. The first has an
 * opener if another one is held `above` it.
 */
export function placeTurns(turns: readonly Turn[], { above, hasOlder }: { above?: Turn; hasOlder: boolean }): PlacedTurn[] {
  let chain: Turn[] = []
  return turns.map((turn, index) => {
    const before = index ? turns[index - 1] : above
    const next = turns.at(index + 1)
    const isFirst = before === undefined
    chain = turn.opener ? [turn] : [...chain, turn]
    const endsChain = next === undefined || next.opener !== undefined
    const separator = turn.opener && (isFirst ? (hasOlder ? undefined : openingOf(turns)) : separatorAfter(before, turn))
    return {
      id: turn.id,
      turn,
      carriesOn: !turn.opener && !isFirst,
      ...(endsChain && { replyEnd: replyEndOf(chain) }),
      ...(separator && { separator }),
    }
  })
}

/** Over the chat's first message also the model that answers it is named. */
function openingOf(turns: readonly Turn[]): ChatSeparator {
  const next = turns.findIndex(({ opener }, index) => index > 0 && opener !== undefined)
  const replies = turns.slice(0, next < 0 ? undefined : next).flatMap((turn) => turn.replies)
  const usage = runUsage(replies, 'first')
  return { at: turns[0].startedAt, timed: true, ...(usage && { model: usageName(usage) }) }
}

function separatorAfter(before: Turn | undefined, { startedAt }: Turn): ChatSeparator | undefined {
  const last = before?.endedAt ?? before?.startedAt
  if (!last) return undefined
  const isNews = daysBetween(last, startedAt) !== 0 || startedAt.getTime() - last.getTime() > PAUSE_MS
  return isNews ? { at: startedAt, timed: true } : undefined
}

/** The messages that a task has from its chat. */
export const inheritedCount = (messages: readonly TranscriptMessage[], sessionId: string): number =>
  messages.filter(({ metadata }) => metadata.sessionId !== sessionId).length
