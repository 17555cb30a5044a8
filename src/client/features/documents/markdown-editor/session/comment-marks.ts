import type { Node } from '@milkdown/kit/prose/model'
import { Plugin, PluginKey, TextSelection, type EditorState } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet, type EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { findQuote } from '../../viewers/comments/find-quote.ts'
import { stepAskMarks, type AskMark, type CommentMarkHost, type CommentMarksChange } from '../../viewers/comments/step-comment-marks.ts'
import { documentText, textBetweenPositions } from './doc-text.ts'

/** A mark with the words that it was placed on. */
type HeldMark = AskMark & { quote: string }

const key = new PluginKey<readonly HeldMark[]>('ask-marks')
const marksOf = (state: EditorState) => key.getState(state) ?? []

/** Marks the words that the person asked about. The marks follow their words through edits. */
export const askMarks = $prose(
  () =>
    new Plugin<readonly HeldMark[]>({
      key,
      state: {
        init: () => [],
        apply(transaction, marks) {
          let next = marks
          if (transaction.docChanged && marks.length) {
            const { mapping } = transaction
            next = stepAskMarks(marks, { map: { mapPos: (position, side) => mapping.map(position, side) } })
            // When another writer removes text in one place, the same text may have appeared in another.
            if (transaction.getMeta('addToHistory') === false)
              next = next.map((mark, i) =>
                mark.from === mark.to && marks[i].from < marks[i].to ? { ...mark, ...findIn(transaction.doc, mark) } : mark,
              )
          }
          const change = transaction.getMeta(key) as CommentMarksChange<HeldMark> | undefined
          return change ? stepAskMarks(next, change) : next
        },
      },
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

const findIn = (doc: Node, { from, quote }: Pick<HeldMark, 'from' | 'quote'>) => {
  const { positionOf, text } = documentText(doc)
  const near = textBetweenPositions(doc, 0, Math.min(from, doc.content.size)).length
  const found = findQuote(text, quote, near)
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
export function commentMarkHostOf(view: EditorView): CommentMarkHost {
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
    addAskMark(id, from, to, quote) {
      const { doc, tr } = view.state
      const isThere = from < to && to <= doc.content.size && textBetweenPositions(doc, from, to) === quote
      // Others may have changed the text above while the editor was closed.
      const place = isThere ? { from, to } : findIn(doc, { from, quote })
      if (place) view.dispatch(tr.setMeta(key, { add: { id, n: 0, quote, ...place } } satisfies CommentMarksChange<HeldMark>))
    },
    askMarks: () => marksOf(view.state),
    revealAskMark(id) {
      const mark = marksOf(view.state).find((each) => each.id === id)
      if (mark) select(mark.from, mark.to)
    },
    revealAskPlace({ excerpt = '' }) {
      // A long excerpt was cut, and ends in "…".
      const words = findIn(view.state.doc, { from: 0, quote: excerpt.replace(/…$/, '') })
      if (words) select(words.from, words.to)
    },
    setAskNumbers: (numbers) => view.dispatch(view.state.tr.setMeta(key, { numbers } satisfies CommentMarksChange<HeldMark>)),
  }
}
