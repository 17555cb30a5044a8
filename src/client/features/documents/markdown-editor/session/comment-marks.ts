import { isHistoryTransaction } from '@milkdown/kit/prose/history'
import type { Node } from '@milkdown/kit/prose/model'
import { Plugin, PluginKey, TextSelection, type EditorState } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet, type EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { findWords, quoteWords } from '../../../../common/comments/find-words.ts'
import { findQuote } from '../../viewers/comments/find-quote.ts'
import {
  stepAskMarks,
  type AskMark,
  type CommentMarkHost,
  type CommentMarksChange,
  type MarkedText,
} from '../../viewers/comments/step-comment-marks.ts'
import { documentText, textBetweenPositions } from './doc-text.ts'

const key = new PluginKey<readonly AskMark[]>('ask-marks')
const marksOf = (state: EditorState) => key.getState(state) ?? []
const listeners = new WeakMap<EditorView, Set<() => void>>()

/** Marks the words that the person asked about. The marks follow their words through edits. */
export const askMarks = $prose(
  () =>
    new Plugin<readonly AskMark[]>({
      key,
      state: {
        init: () => [],
        apply(transaction, marks) {
          const { before, doc, docChanged, mapping } = transaction
          const by = isHistoryTransaction(transaction) ? 'undo' : transaction.getMeta('addToHistory') === false ? 'others' : 'person'
          const mapPos = (position: number, side: 1 | -1) => mapping.map(position, side)
          const isEdited = docChanged && marks.length > 0
          const next = isEdited ? stepAskMarks(marks, { edit: { after: textOf(doc), before: textOf(before), by, mapPos } }) : marks
          const change = transaction.getMeta(key) as CommentMarksChange | undefined
          return change ? stepAskMarks(next, change) : next
        },
      },
      view: () => ({
        update(view, before) {
          const marks = marksOf(view.state)
          if (marksOf(before) !== marks || (before.doc !== view.state.doc && marks.length)) listeners.get(view)?.forEach((hear) => hear())
        },
      }),
      props: {
        decorations(state) {
          const marks = marksOf(state)
          if (!marks.length) return null
          const { size } = state.doc.content
          return DecorationSet.create(
            state.doc,
            marks.flatMap((mark) => {
              const [from, to] = [Math.min(mark.from, size), Math.min(mark.to, size)]
              const badge = Decoration.widget(to, () => badgeOf(mark.n, from === to), {
                key: `ask-${mark.n}${from === to ? '-gone' : ''}`,
                side: -1,
                ignoreSelection: true,
              })
              // Until the ask is staged and numbered, its words look selected.
              const look = mark.n ? { class: 'md-ask-mark' } : { class: 'md-ask-mark', style: 'background: var(--selection)' }
              return [...(from < to ? [Decoration.inline(from, to, look)] : []), ...(mark.n ? [badge] : [])]
            }),
          )
        },
      },
    }),
)

const textOf = (doc: Node): MarkedText => ({
  quote(from, to) {
    const offsetOf = (position: number) => textBetweenPositions(doc, 0, Math.min(position, doc.content.size)).length
    return quoteWords(documentText(doc).text, offsetOf(from), offsetOf(to))
  },
  find: (words) => placeIn(doc, (text) => findWords(text, words)),
})

function placeIn(doc: Node, find: (text: string) => { from: number; to: number } | undefined) {
  const { positionOf, text } = documentText(doc)
  const found = find(text)
  return found && { from: positionOf(found.from), to: positionOf(found.to - 1) + 1 }
}

/** Shows the ask's number above the end of its words, without shifting any text. */
function badgeOf(n: number, isGone: boolean): HTMLElement {
  const place = document.createElement('span')
  place.className = 'md-ask-number'
  place.contentEditable = 'false'
  const badge = place.appendChild(document.createElement('span'))
  badge.textContent = String(n)
  badge.title = isGone ? `Comment ${n}: the marked text is gone` : `Comment ${n}`
  badge.toggleAttribute('data-gone', isGone)
  return place
}

/** The functions that control an editor's marks. */
export function commentMarkHostOf(view: EditorView): Omit<CommentMarkHost, 'flush' | 'linesInFile'> {
  const select = (from: number, to: number) => {
    const { doc, tr } = view.state
    const { size } = doc.content
    const selection = TextSelection.between(doc.resolve(Math.min(from, size)), doc.resolve(Math.min(to, size)))
    view.dispatch(tr.setSelection(selection))
    const start = view.domAtPos(selection.from).node
    const element = start instanceof Element ? start : start.parentElement
    element?.scrollIntoView({ behavior: 'instant', block: 'center' })
  }
  return {
    addAskMark: (id, from, to) => view.dispatch(view.state.tr.setMeta(key, { add: { id, n: 0, from, to } } satisfies CommentMarksChange)),
    markedText: () => textOf(view.state.doc),
    hearAskMarks(hear) {
      const hearing = listeners.get(view) ?? new Set()
      listeners.set(view, hearing.add(hear))
      return () => void hearing.delete(hear)
    },
    askMarks: () => marksOf(view.state),
    revealAskMark(id) {
      const mark = marksOf(view.state).find((each) => each.id === id)
      if (mark) select(mark.from, mark.to)
    },
    revealAskPlace({ excerpt = '' }) {
      // A long excerpt was cut, and ends in "…".
      const words = placeIn(view.state.doc, (text) => findQuote(text, excerpt.replace(/…$/, ''), 0))
      if (words) select(words.from, words.to)
    },
    setAskNumbers: (numbers) => view.dispatch(view.state.tr.setMeta(key, { numbers } satisfies CommentMarksChange)),
  }
}
