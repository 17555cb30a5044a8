import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { replyEndOf, type ReplyEnd } from '@tesselwick/workspace/lib/transcript/reply-end.ts'
import { noteDataOf } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { daysBetween } from '../../../../kit/tools/relative-time.ts'
import type { ChatSeparator, ComputerMoveProps } from '../notes/separator.tsx'
import type { ModelSwitchProps, SwitchSide } from '../model-chips/model-chip.tsx'
import { runUsage, type ModelUsage } from '../model-chips/models-answering.ts'

/** `id` is the turn's. */
export type PlacedTurn = { id: string; turn: Turn; carriesOn: boolean; replyEnd?: ReplyEnd; separator?: ChatSeparator }

/** After a pause this long, the time is shown again. */
const PAUSE_MS = 60 * 60_000

/**
 * Adds to each turn what depends on the turns around it. A turn without a message of its own continues the reply above, and shares its
 * footer. The first turn continues from those in `above`.
 */
export function placeTurns(turns: readonly Turn[], { above, hasOlder }: { above: readonly PlacedTurn[]; hasOlder: boolean }): PlacedTurn[] {
  let chain: Turn[] = []
  let opener = above.findLast(({ turn }) => turn.opener)?.turn.opener
  return turns.map((turn, index) => {
    const before = index ? turns[index - 1] : above.at(-1)?.turn
    const next = turns.at(index + 1)
    const isFirst = before === undefined
    chain = startsAnew(turn) ? [turn] : [...chain, turn]
    const endsChain = next === undefined || startsAnew(next)
    const separator = turn.opener && (isFirst ? (hasOlder ? undefined : openingOf(turns)) : separatorAfter(before, turn, opener))
    opener = turn.opener ?? opener
    return {
      id: turn.id,
      turn,
      carriesOn: !startsAnew(turn) && !isFirst,
      ...(endsChain && { replyEnd: replyEndOf(chain) }),
      ...(separator && { separator }),
    }
  })
}

/**
 * Whether a turn starts a new reply. The line that ends a copied conversation also does, so that the reply above it keeps its own footer.
 */
const startsAnew = ({ branchedFrom, opener }: Turn) => opener !== undefined || branchedFrom !== undefined

/** The separator above the chat's first message also names the model that answers it. */
function openingOf(turns: readonly Turn[]): ChatSeparator {
  const next = turns.findIndex(({ opener }, index) => index > 0 && opener !== undefined)
  const replies = turns.slice(0, next < 0 ? undefined : next).flatMap((turn) => turn.replies)
  const usage = runUsage(replies, 'first')
  return { at: turns[0].startedAt, timed: true, ...(usage && { usage }) }
}

function separatorAfter(before: Turn | undefined, turn: Turn, openerBefore: Turn['opener']): ChatSeparator | undefined {
  const last = before?.endedAt ?? before?.startedAt
  if (!last) return undefined
  const at = turn.startedAt
  const timed = daysBetween(last, at) !== 0 || at.getTime() - last.getTime() > PAUSE_MS
  const change = switchBetween(before, turn)
  const computer = moveBetween(openerBefore, turn.opener)
  return timed || change || computer ? { at, timed, ...(computer && { computer }), ...(change && { change }) } : undefined
}

/**
 * The same computer can get a new id, for example after its data was copied. If the name is the same, nothing has changed for the person.
 */
function moveBetween(before: Turn['opener'], now: Turn['opener']): ComputerMoveProps | undefined {
  const [from, to] = [before?.message.writtenOn, now?.message.writtenOn]
  return from && to && from.device !== to.device && from.name !== to.name ? { from, to } : undefined
}

/** The message that was sent to another model records the switch. If the replies around it say more about the two models, that is newer. */
function switchBetween(before: Turn | undefined, { opener, replies }: Turn): ModelSwitchProps | undefined {
  const change = opener && noteDataOf(opener.message, 'modelChange')
  if (!change) return undefined
  const side = (recorded: typeof change.from, usage: ModelUsage | undefined): SwitchSide =>
    usage && [usage.modelId, usage.requested?.canonicalId].includes(recorded.modelId) ? { usage } : { recorded }
  return { from: side(change.from, runUsage(before?.replies ?? [], 'last')), to: side(change.to, runUsage(replies, 'first')) }
}

/** The number of messages that a task received from its chat. */
export const inheritedCount = (messages: readonly TranscriptMessage[], sessionId: string): number =>
  messages.filter(({ metadata }) => metadata.sessionId !== sessionId).length
