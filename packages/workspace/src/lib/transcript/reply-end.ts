import type { TranscriptMessage } from './transcript-message.ts'
import type { Turn } from './turns/turn.ts'

/** What the footer under the last reply needs to know about a run of turns that continue each other. */
export type ReplyEnd = { hasFooter: boolean; ratingCard?: NonNullable<Turn['ratingCard']>; replies: TranscriptMessage[] }

const NO_REPLY: ReplyEnd = { hasFooter: false, replies: [] }
const known = new WeakMap<Turn, { chain: readonly Turn[]; end: ReplyEnd }>()

/** Returns the end of a run of consecutive turns, given oldest first. The same object as long as the turns are unchanged. */
export function replyEndOf(chain: readonly Turn[]): ReplyEnd {
  const last = chain.at(-1)
  if (!last) return NO_REPLY
  const kept = known.get(last)
  if (kept && kept.chain.length === chain.length && chain.every((turn, at) => turn === kept.chain[at])) return kept.end
  const replies = chain.flatMap((turn) => turn.replies)
  const ratingCard = chain.find((turn) => turn.ratingCard)?.ratingCard
  const hasFooter = replies.length > 0 && last.rows.findLast(({ kind }) => kind !== 'note')?.kind === 'text'
  const end = { hasFooter, replies, ...(ratingCard ? { ratingCard } : {}) }
  known.set(last, { chain: [...chain], end })
  return end
}
