import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { stripMarkdown } from '@tesselwick/shared/strip-markdown.ts'
import type { StepPart } from './step-part.ts'
import { toolLook } from './tools.ts'
import { isTurnFolded } from './turns/fold.ts'
import type { ActivityRow, Turn, TurnRow, TurnStep } from './turns/turn.ts'

const LABEL_WORDS = 8
const LABEL_READ_CHARS = 400
/** Some servers write a whole sentence as the title. */
const TITLE_CHARS = 60

/** The line that describes a step. */
export function stepLine({ couldnt, explanation, status, tool }: StepPart): string {
  if (tool === 'reasoning') return 'Thought'
  if (couldnt ?? explanation) return couldnt ?? explanation ?? ''
  const { failedLabel, label, workingLabel } = toolLook(tool)
  if (status === 'failed') return failedLabel ?? label
  return status === 'done' ? label : workingLabel
}

/**
 * Lists the calls of connected apps' tools that the apps' servers mark as destructive: "Linear: Delete issue, 2 calls". Show this even
 * while the steps are hidden, because nobody was asked for permission.
 */
export function destructiveCalls(steps: readonly TurnStep[]): string[] {
  const rows = steps.flatMap(({ facts }) => facts?.apps ?? [])
  const byTool = Map.groupBy(
    rows.filter(({ destructive }) => destructive),
    ({ app, tool }) => JSON.stringify([app, tool]),
  )
  return Array.from(byTool.values(), (same) => {
    const { name = '', title = '' } = same[0].destructive ?? {}
    const calls = same.reduce((sum, row) => sum + row.calls, 0)
    return `${name}: ${startOfText(title, TITLE_CHARS)}, ${calls} ${calls === 1 ? 'call' : 'calls'}`
  })
}

/** The lines for an activity in an opened Worked row. */
export function foldedActivityLines({ steps, title }: Pick<ActivityRow, 'steps' | 'title'>): {
  calls: { label: string; step: StepPart }[]
  heading?: string
} {
  if (title && steps.length === 1) return { calls: [{ label: title, step: steps[0] }] }
  return { calls: steps.map((step) => ({ label: stepLine(step), step })), ...(title ? { heading: title } : {}) }
}

/** The row's label as a heading for a list of notes. */
export function rowLabelOf(row: TurnRow): string {
  switch (row.kind) {
    case 'activity':
      return row.title ?? row.steps.at(-1)?.explanation ?? 'Work'
    case 'ask':
      return 'Question'
    case 'error':
      return 'Error'
    case 'note':
      return noteName(row.part.type)
    case 'task':
      return 'Task'
    case 'text':
      return firstWords(row.part.text)
  }
}

/** Turns "data-folderChanges" into "Folder changes". */
export function noteName(type: string): string {
  const words = type.slice('data-'.length).replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`)
  return words.charAt(0).toUpperCase() + words.slice(1)
}

export function firstWords(text: string): string {
  const words = stripMarkdown(startOfText(text, LABEL_READ_CHARS)).trim().split(/\s+/)
  return words.slice(0, LABEL_WORDS).join(' ') + (words.length > LABEL_WORDS ? '…' : '')
}

export type RowPlace = { row: string; rowKind: TurnRow['kind']; rowLabel: string }

/** Finds the row for each stored part, by the part's id. Only covers rows that stand for parts. */
export function rowsByPart(rows: readonly TurnRow[]): Map<string, RowPlace> {
  return new Map(
    rows.flatMap((row) => {
      const place = { row: row.id, rowKind: row.kind, rowLabel: rowLabelOf(row) }
      return partsOf(row).map((part): [string, RowPlace] => [part, place])
    }),
  )
}

function partsOf(row: TurnRow): string[] {
  if (row.kind === 'activity') return row.steps.map(({ metadata }) => metadata.id)
  if (row.kind === 'task') return [row.step]
  return row.kind === 'error' ? [] : [row.id]
}

/** A turn's text, split into what is visible and what its Worked row hides. Doesn't wait for a summary. */
export function turnWords(turn: Turn): { shown: string[]; folded: string[] } {
  const isFolded = isTurnFolded(turn, Infinity)
  const shown = [turn.opener?.text?.text ?? '', turn.opener?.fromChat?.text ?? '', (isFolded && turn.summary) || '']
  const folded: string[] = []
  for (const row of turn.rows) {
    const isInFold = isFolded && turn.foldedRowIds.has(row.id)
    const list = isInFold ? folded : shown
    if (row.kind === 'text') list.push(stripMarkdown(row.part.text))
    else if (row.kind === 'activity') list.push(activityWords(row, isInFold))
  }
  return { shown, folded }
}

/** The text of an activity: its steps if it is inside an opened Worked row, otherwise its name. */
function activityWords(row: ActivityRow, isInFold: boolean): string {
  if (!isInFold) return rowLabelOf(row)
  const { calls, heading } = foldedActivityLines(row)
  return [heading, ...calls.map(({ label }) => label)].filter((line) => line).join('\n')
}
