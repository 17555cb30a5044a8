import { stripMarkdown } from '@tesselwick/shared/strip-markdown.ts'
import type { ActivityRow, TextRow, Turn, TurnPhase, TurnRow } from './turn.ts'

const NOTHING_FOLDED: ReadonlySet<string> = new Set()

type FoldContext = {
  cutAcross: boolean
  phase: TurnPhase
  /** The ids of the replies that a later one corrects. */
  corrected: ReadonlySet<string>
  /** A task repeats a corrected reply as a whole. A chat only follows up on it, because the person already has it. */
  isTask: boolean
}

/**
 * The rows that the Worked row replaces, and the position of its line. It hides either all of a finished turn's work or nothing. It hides
 * the work only if nothing in it needs attention and the reply follows below. What the agent answered in the middle of the work stays
 * visible.
 */
export function foldedRows(
  all: readonly TurnRow[],
  { corrected, cutAcross, isTask, phase }: FoldContext,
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
  const work = rows.slice(first, last + 1)
  const isCorrected = (row: TurnRow) => row.kind === 'text' && corrected.has(row.part.metadata.messageId)
  const answer = answerIn(
    work.filter((row) => !isCorrected(row)),
    rows.slice(last + 1),
  )
  const folded = work.filter((row) => row !== answer && (isTask || !isCorrected(row)))
  return { foldedRowIds: new Set(folded.map(({ id }) => id)), foldLineAt: rows[first].id }
}

/** The last text in the work that reads as an answer, unless the reply that closes the turn is at least as long. */
function answerIn(work: readonly TurnRow[], closing: readonly TurnRow[]): TextRow | undefined {
  const answer = work.findLast((row): row is TextRow => row.kind === 'text' && readsAsAnswer(row.part.text))
  const closingLength = closing.reduce((length, row) => length + (row.kind === 'text' ? row.part.text.length : 0), 0)
  return answer && closingLength < answer.part.text.length ? answer : undefined
}

/** Matches a heading, a list, a code fence, and the line below a table's head. */
const MARKED_UP = /^[ >]*(?:#{1,6} |(?:[-*+]|\d+[.)]) +\S|```|~~~|\|? *:?-+:? *\|[-:| ]*$)/m
const SENTENCES_OF_A_REMARK = 2
const sentences = new Intl.Segmenter('en', { granularity: 'sentence' })

/** Whether a text is more than a remark between two steps. */
function readsAsAnswer(markdown: string): boolean {
  if (MARKED_UP.test(markdown)) return true
  const said = Array.from(sentences.segment(stripMarkdown(markdown))).filter(({ segment }) => /[\p{L}\p{N}]/u.test(segment))
  return said.length > SENTENCES_OF_A_REMARK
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
