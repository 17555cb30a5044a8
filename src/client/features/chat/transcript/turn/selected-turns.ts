import { describeMessageError } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { isTurnFolded } from '@tesselwick/workspace/lib/transcript/turns/fold.ts'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { plainWords } from '../user-message/message-words.ts'
import { rowOfTurnAround } from './turn-rows.ts'

/**
 * What a selection covers: the drawn text at its two ends, and all turns between them. Without `after` or `before`, it extends beyond that
 * end of the transcript.
 */
export type SelectedTurns = { after?: string; before?: string; head: string; tail: string }

/** Returns undefined if the selection includes nothing of the transcript. */
export function selectedTurns(content: Element): SelectedTurns | undefined {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
  if (!selection || !range || range.collapsed || !range.intersectsNode(content)) return undefined
  const { endContainer, endOffset, startContainer, startOffset } = range
  const [first, last] = [startContainer, endContainer].map((node) => (content.contains(node) ? rowOfTurnAround(node) : undefined))
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  // Only a selection can return its text as it is drawn.
  const drawnWords = (from: Node, fromOffset: number, to: Node, toOffset: number) => {
    selection.setBaseAndExtent(from, fromOffset, to, toOffset)
    return selection.toString().trim()
  }
  const head = first ? drawnWords(startContainer, startOffset, ...endOf(first)) : ''
  const tail = last && last !== first ? drawnWords(last, 0, endContainer, endOffset) : ''
  if (anchorNode && focusNode) selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset)
  return { after: first?.dataset.messageId, before: last?.dataset.messageId, head, tail }
}

function endOf(row: Element): [Node, number] {
  const body = row.hasAttribute('data-turn-body') ? row : (row.nextElementSibling ?? row)
  return [body, body.childNodes.length]
}

/** The whole text of a selection. `isFoldOpen` says whether a turn's folded work is visible. */
export function selectedText(
  { after = '', before, head, tail }: SelectedTurns,
  turns: readonly Turn[],
  isFoldOpen: (id: string) => boolean,
) {
  const between = turns.filter(({ id }) => id > after && (before === undefined || id < before))
  return [head, ...between.flatMap((turn) => wordsOfTurn(turn, isFoldOpen(turn.id))), tail].filter(Boolean).join('\n\n')
}

/** Like copying a single message: replies stay Markdown. */
function wordsOfTurn(turn: Turn, isFoldOpen: boolean): string[] {
  const isFolded = !isFoldOpen && isTurnFolded(turn, Infinity)
  const said = turn.rows.map((row) => {
    if (isFolded && turn.foldedRowIds.has(row.id)) return ''
    if (row.kind === 'text') return row.part.text.trim()
    const error = row.kind === 'error' && row.draws === 'card' && turn.replies.find(({ id }) => id === row.id)?.metadata.error
    return error ? Object.values(describeMessageError(error)).join('\n') : ''
  })
  return [turn.opener?.fromChat?.text ?? '', plainWords(turn.opener?.text?.text ?? ''), ...said]
}
