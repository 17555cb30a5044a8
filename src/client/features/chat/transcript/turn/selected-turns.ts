import { plainMessage } from '@tesselwick/shared/strip-markdown.ts'
import { describeMessageError } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { isTurnFolded } from '@tesselwick/workspace/lib/transcript/turns/fold.ts'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import type { formsOfMarkdown as FormsOfMarkdown } from '../../../../common/markdown/copy/forms-of-markdown.ts'
import { formsOfWords } from '../../../../common/markdown/copy/forms-of-tree.ts'
import { formsOfRange } from '../../../../common/markdown/copy/selected-forms.ts'
import type { ClipboardForms } from '../../../../kit/tools/clipboard-forms.ts'
import { plainWords } from '../user-message/message-words.ts'
import { rowOfTurnAround } from './turn-rows.ts'

/**
 * What a selection covers: the drawn text at its two ends, and all turns between them. Without `after` or `before`, it extends beyond that
 * end of the transcript.
 */
export type SelectedTurns = { after?: string; before?: string; head: ClipboardForms; tail: ClipboardForms }

/** Returns undefined if the selection includes nothing of the transcript. */
export function selectedTurns(content: Element): SelectedTurns | undefined {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
  if (!selection || !range || range.collapsed || !range.intersectsNode(content)) return undefined
  const { endContainer, endOffset, startContainer, startOffset } = range
  const [first, last] = [startContainer, endContainer].map((node) => (content.contains(node) ? rowOfTurnAround(node) : undefined))
  const drawn = (from: Node, fromOffset: number, to: Node, toOffset: number) => {
    const part = document.createRange()
    part.setStart(from, fromOffset)
    part.setEnd(to, toOffset)
    return formsOfRange(part)
  }
  const head = first ? drawn(startContainer, startOffset, ...endOf(first)) : NOTHING
  const tail = last && last !== first ? drawn(last, 0, endContainer, endOffset) : NOTHING
  return { after: first?.dataset.messageId, before: last?.dataset.messageId, head, tail }
}

const NOTHING: ClipboardForms = { text: '' }

function endOf(row: Element): [Node, number] {
  const body = row.hasAttribute('data-turn-body') ? row : (row.nextElementSibling ?? row)
  return [body, body.childNodes.length]
}

/** A part of what is selected: as drawn, as its writer typed it, or the Markdown of a reply. */
export type SelectedPart = (ClipboardForms & { isAsked?: true }) | { markdown: string }

/** All parts of a selection. `isFoldOpen` says whether a turn's folded work is visible. */
export function selectedParts(
  { after = '', before, head, tail }: SelectedTurns,
  turns: readonly Turn[],
  isFoldOpen: (id: string) => boolean,
): SelectedPart[] {
  const between = turns.filter(({ id }) => id > after && (before === undefined || id < before))
  const parts = [head, ...between.flatMap((turn) => partsOfTurn(turn, isFoldOpen(turn.id))), tail]
  return parts.filter((part) => ('markdown' in part ? part.markdown : part.text))
}

function partsOfTurn(turn: Turn, isFoldOpen: boolean): SelectedPart[] {
  const isFolded = !isFoldOpen && isTurnFolded(turn, Infinity)
  const said = turn.rows.map((row): SelectedPart => {
    if (isFolded && turn.foldedRowIds.has(row.id)) return NOTHING
    if (row.kind === 'text') return { markdown: row.part.text.trim() }
    const error = row.kind === 'error' && row.draws === 'card' && turn.replies.find(({ id }) => id === row.id)?.metadata.error
    return error ? formsOfWords(Object.values(describeMessageError(error)).join('\n')) : NOTHING
  })
  return [
    { markdown: turn.opener?.fromChat?.text ?? '' },
    { ...formsOfWords(plainWords(turn.opener?.text?.text ?? '')), isAsked: true },
    ...said,
  ]
}

/** The parts as plain text, at once. */
export const textOfParts = (parts: readonly SelectedPart[]): string =>
  parts.map((part) => ('markdown' in part ? plainMessage(part.markdown) : part.text)).join('\n\n')

type Drawn = Pick<NonNullable<Parameters<typeof FormsOfMarkdown>[1]>, 'formulaMarkup' | 'pictureAt'>

/** The parts in both forms. A long chat takes a while, in which the window goes on. */
export async function formsOfParts(parts: readonly SelectedPart[], drawn: Drawn = {}): Promise<Required<ClipboardForms>> {
  const { formsOfMarkdown } = await import('../../../../common/markdown/copy/forms-of-markdown.ts')
  const forms: ClipboardForms[] = []
  for (const part of parts) {
    if (!('markdown' in part)) forms.push(part)
    else {
      forms.push(await formsOfMarkdown(part.markdown, { ...drawn, isReply: true }))
      await scheduler.yield()
    }
  }
  return { html: forms.map(({ html = '' }) => html).join('\n'), text: forms.map(({ text }) => text).join('\n\n') }
}
