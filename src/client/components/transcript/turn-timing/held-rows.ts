import type { TextPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isStillGoing } from '@tesselwick/workspace/lib/transcript/turns/slices.ts'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import type { Stage } from '../reveal/stage.ts'

type TimedTurn = Pick<Turn, 'foldedRowIds' | 'live' | 'phase' | 'rows'>

/** What a turn looked like when it was last drawn, and the row that has just come to its end. */
type Settling = {
  /** Rows after this one wait while the stage holds the turn; -1 for none. */
  after: number
  count: number
  /** A last row that ended while nothing stood after it yet. */
  ended?: { at: number; index: number }
  liveId?: string
}

const liveIdOf = ({ live }: TimedTurn) => (live?.kind === 'activity' ? live.activityId : undefined)

export const settlingOf = (turn: TimedTurn): Settling => ({ after: -1, count: turn.rows.length, liveId: liveIdOf(turn) })

/**
 * The next record of a turn that has moved on, and how long the rows after the one that ended have to wait for it to close;
 * nothing when neither its rows nor its live row changed.
 */
export function settle(before: Settling, turn: TimedTurn, now: number, foldMs: number): (Settling & { holdMs: number }) | undefined {
  const { rows } = turn
  const liveId = liveIdOf(turn)
  if (before.liveId === liveId && before.count === rows.length) return undefined
  let { after, ended } = before
  if (before.liveId !== undefined && before.liveId !== liveId) {
    const index = rows.findIndex(({ id }) => id === before.liveId)
    ended = index >= 0 && index === before.count - 1 ? { at: now, index } : undefined
  }
  if (rows.length > before.count && rows[before.count - 1]?.kind === 'task') ended = { at: now, index: before.count - 1 }
  let holdMs = 0
  if (ended && ended.index < rows.length - 1) {
    holdMs = Math.max(0, ended.at + foldMs - now)
    if (holdMs > 0) after = ended.index
    ended = undefined
  }
  return { after, count: rows.length, ended, liveId, holdMs }
}

type CountedText = { index: number; part: TextPart }

/** The turn's words that rows after them wait for: all but those behind its Worked row. */
export const countedTexts = ({ foldedRowIds, rows }: TimedTurn, isFolded: boolean): CountedText[] =>
  rows.flatMap((row, index) => (row.kind === 'text' && !(isFolded && foldedRowIds.has(row.id)) ? [{ index, part: row.part }] : []))

/**
 * The first row that is not to be drawn yet: the one after words that still come out, or after a row that is closing. Words of which
 * none is out yet would only take room.
 */
export function heldFrom(texts: readonly CountedText[], settleIndex: number, stage: Pick<Stage, 'cutOf'>): number {
  for (const { index, part } of texts) {
    if (index >= settleIndex) break
    const cut = stage.cutOf(part.metadata.id)
    if (cut !== undefined && cut < part.text.length) return cut > 0 ? index + 1 : index
  }
  return settleIndex
}

/**
 * A turn as the reader sees it. A message that the person sends meanwhile ends it, though the words that are being written go on to
 * their end.
 */
export function asWritten(turn: Turn, isRunning: boolean): Turn {
  const isWriting = isRunning && turn.phase !== 'working' && lastRow(turn)?.kind === 'text' && turn.replies.some(isStillGoing)
  return isWriting ? { ...turn, phase: 'working', live: { kind: 'writing' } } : turn
}

const lastRow = ({ rows }: TimedTurn) => rows.findLast(({ kind }) => kind !== 'note')

/**
 * A text as it stands in its turn. Words that broke off are never finished in their record: once the turn is over, or something
 * stands after them, no more of them come, and nothing may wait for their end.
 */
export function settledText(part: TextPart, turn: TimedTurn): TextPart {
  if (part.state !== 'streaming') return part
  if (turn.phase === 'working' && lastRow(turn)?.id === part.metadata.id) return part
  const known = settled.get(part) ?? { ...part, state: 'done' as const }
  settled.set(part, known)
  return known
}
const settled = new WeakMap<TextPart, TextPart>()
