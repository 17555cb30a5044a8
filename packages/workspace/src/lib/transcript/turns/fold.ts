import type { ActivityRow, Turn, TurnPhase, TurnRow } from './turn.ts'

const NOTHING_FOLDED: ReadonlySet<string> = new Set()

/**
 * The rows that the Worked row replaces, and the position of its line. It hides either all of a finished turn's work or nothing. It hides
 * the work only if nothing in it needs attention and the reply follows below.
 */
export function foldedRows(
  all: readonly TurnRow[],
  { cutAcross, phase }: { cutAcross: boolean; phase: TurnPhase },
): Pick<Turn, 'foldedRowIds' | 'foldLineAt'> {
  const none = { foldedRowIds: NOTHING_FOLDED }
  if (cutAcross || phase !== 'done') return none
  const reply = all.findLastIndex(({ kind }) => kind === 'text')
  const rows = all.slice(reply + 1).every(({ kind }) => kind === 'note') ? all.slice(0, reply + 1) : all
  const first = rows.findIndex(isWork)
  if (first < 0 || rows.at(-1)?.kind !== 'text') return none
  const last = rows.findLastIndex(isWork)
  const folds = rows.every((row, at) => (at < first || at > last ? readsAsWords(row) : isSettled(row)))
  if (!folds) return none
  return { foldedRowIds: new Set(rows.slice(first, last + 1).map(({ id }) => id)), foldLineAt: rows[first].id }
}

/** The person's answer to a permission card, which counts as part of the work. */
const isAnswerNote = (row: TurnRow) => row.kind === 'note' && row.part.type === 'data-permissionAnswer'
const isWork = (row: TurnRow) => row.kind === 'activity' || row.kind === 'ask' || isAnswerNote(row)
const readsAsWords = (row: TurnRow) => row.kind === 'text' || (row.kind === 'error' && row.draws === 'nothing')

function isSettled(row: TurnRow): boolean {
  if (row.kind === 'ask') return !row.isOpen
  if (row.kind !== 'activity') return readsAsWords(row) || isAnswerNote(row)
  return (row.isDeadEnd || !isRunning(row)) && !row.steps.some(({ blocked }) => blocked)
}

/** Whether any call or thought of an activity is unfinished. */
function isRunning({ steps }: Pick<ActivityRow, 'steps'>): boolean {
  return steps.some(({ status }) => status !== 'done' && status !== 'failed')
}

/** Marks activities with calls that never ended although the turn did. Their request was interrupted, and the next attempt did the work. */
export function markDeadEnd(rows: readonly TurnRow[]): void {
  for (const row of rows) if (row.kind === 'activity' && isRunning(row)) row.isDeadEnd = true
}

/**
 * Whether the Worked row is closed. It stays open until there is a summary, or until the turn ended before `waitedUntil`, in milliseconds.
 * Pass 0 to keep waiting, and `Infinity` not to wait at all.
 */
export function isTurnFolded(turn: Pick<Turn, 'endedAt' | 'foldedRowIds' | 'summary'>, waitedUntil: number): boolean {
  if (!turn.foldedRowIds.size) return false
  return turn.summary !== undefined || (turn.endedAt?.getTime() ?? 0) < waitedUntil
}
