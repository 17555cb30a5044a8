/*
 * Finds what lies behind an element of the transcript by its id. Ids made of a kind and a turn's
 * id are tried first, then each turn's opener notes, rows and steps are searched in order, and the
 * first match wins.
 */
import type { Turn, TurnRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import type { PartLookup } from '../../../features/chat/transcript/records-context.ts'

export type RowDescription = { name: string; data: unknown }

/** Describes a row of a transcript and the data that it was drawn from. Undefined if no row has this id. */
export function describeRow(id: string, turns: readonly Turn[], rawParts: PartLookup): RowDescription | undefined {
  // For "worked:t1" this gives the kind "worked" and the turn "t1". An id without a colon leaves
  // the turn undefined, so it falls through to the search below.
  const [kind, turnId] = id.split(':')
  const named = turns.find((turn) => turn.id === turnId)
  if (named && kind === 'message') return { name: 'Message', data: named.opener }
  if (named && kind === 'worked') return { name: 'Worked row', data: workedRow(named) }
  for (const turn of turns) {
    const note = turn.opener?.notes.find(({ metadata }) => metadata.id === id)
    if (note) return { name: note.type, data: note }
    for (const row of turn.rows) {
      const described = describeTurnRow(id, row, turn.foldedRowIds.has(row.id), rawParts)
      if (described) return described
    }
  }
  return undefined
}

const workedRow = ({ apps, foldedRowIds, phase, rows, sites, summary, workedMs }: Turn) => ({
  apps,
  folded: rows.flatMap((row) => (foldedRowIds.has(row.id) ? `${row.kind} ${row.id}` : [])),
  phase,
  sites,
  summary,
  workedMs,
})

function describeTurnRow(id: string, row: TurnRow, isFolded: boolean, rawParts: PartLookup): RowDescription | undefined {
  // An id that isn't the row's own may belong to one of its steps. Without such a step the result
  // is undefined, and the caller goes on to the next row.
  if (row.kind === 'activity' && id !== row.id) {
    const step = row.steps.find(({ metadata }) => metadata.id === id)
    return step && { name: `Step · ${step.explanation ?? step.tool}`, data: { part: rawParts.get(id), step } }
  }
  if (row.id !== id) return undefined
  switch (row.kind) {
    case 'activity':
      return {
        name: `Activity · ${row.title ?? 'unnamed'}`,
        data: { isFolded, parts: row.steps.map(({ metadata }) => rawParts.get(metadata.id)), row },
      }
    case 'note':
      return { name: row.part.type, data: row.part }
    case 'text':
      return { name: 'Words', data: { isFolded, part: row.part } }
    default:
      return { name: row.kind, data: { isFolded, row } }
  }
}
