import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { rowLabelOf, stepLine } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import type { Turn, TurnRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'

const MAX_LENGTH = 20_000
/** Longer words are probably pictures or keys, which nobody reads. */
const LONGEST_WORD = 500

/** The readable text in a call's input or output, for when its card can't be rendered. */
export function readableTextIn(value: unknown): string {
  const words: string[] = []
  const waiting = [value]
  for (let length = 0; waiting.length && length < MAX_LENGTH;) {
    const next = waiting.pop()
    if (typeof next === 'object' && next !== null) waiting.push(...Object.values(next).slice(0, 1000).toReversed())
    else if (typeof next === 'string' && next.trim() && !(next.length > LONGEST_WORD && !/\s/.test(next.slice(0, LONGEST_WORD)))) {
      words.push(startOfText(next, MAX_LENGTH - length))
      length += next.length
    }
  }
  return words.join('\n')
}

/** The text of a turn's row, without any formatting. */
export function turnRowText(row: TurnRow): string {
  if (row.kind === 'text') return row.part.text
  if (row.kind === 'activity') return row.steps.map(stepLine).join('\n')
  if (row.kind === 'ask') return readableTextIn([row.part.input, row.part.output])
  return rowLabelOf(row)
}

export const turnText = ({ opener, rows }: Turn): string =>
  [opener?.text?.text ?? '', ...rows.map(turnRowText)].filter(Boolean).join('\n\n')
