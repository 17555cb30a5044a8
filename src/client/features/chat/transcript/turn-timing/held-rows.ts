import type { TextPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import type { Stage } from '../reveal/stage.ts'

type TimedTurn = Pick<Turn, 'foldedRowIds' | 'live' | 'phase' | 'rows'>

/** The state of a turn when it was last drawn, and the row that has just ended. */
type Settling = {
  /** Rows after this index wait while the stage holds the turn. -1 if none do. */
  after: number
  count: number
  /** The last row, if it ended before another row followed. */
  ended?: { at: number; index: number }
  liveId?: string
}

const liveIdOf = ({ live }: TimedTurn) => (live?.kind === 'activity' ? live.activityId : undefined)

export const settlingOf = (turn: TimedTurn): Settling => ({ after: -1, count: turn.rows.length, liveId: liveIdOf(turn) })

/**
 * Returns the next state of a turn that has moved on, and how long later rows must wait for the ended one to close. Returns undefined if
 * neither the rows nor the live row changed.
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

/** The texts that later rows wait for: all except those folded into the Worked row. */
export const countedTexts = ({ foldedRowIds, rows }: TimedTurn, isFolded: boolean): CountedText[] =>
  rows.flatMap((row, index) => (row.kind === 'text' && !(isFolded && foldedRowIds.has(row.id)) ? [{ index, part: row.part }] : []))

/**
 * The index of the first row that may not be drawn yet: the one after a text that is still being revealed, or after a row that is closing.
 * A text that hasn't begun to show is held back too, because it would only take up space.
 */
export function heldFrom(texts: readonly CountedText[], settleIndex: number, stage: Pick<Stage, 'cutOf'>): number {
  for (const { index, part } of texts) {
    if (index >= settleIndex) break
    const cut = stage.cutOf(part.metadata.id)
    if (cut !== undefined && cut < part.text.length) return cut > 0 ? index + 1 : index
  }
  return settleIndex
}

const lastRow = ({ rows }: TimedTurn) => rows.findLast(({ kind }) => kind !== 'note')

/**
 * A text with its real state. An interrupted text is never marked as finished in its record. Once the turn is over, or something follows
 * the text, it counts as finished, so that nothing waits for its end.
 */
export function settledText(part: TextPart, turn: TimedTurn): TextPart {
  if (part.state !== 'streaming') return part
  if (turn.phase === 'working' && lastRow(turn)?.id === part.metadata.id) return part
  const known = settled.get(part) ?? { ...part, state: 'done' as const }
  settled.set(part, known)
  return known
}
const settled = new WeakMap<TextPart, TextPart>()
