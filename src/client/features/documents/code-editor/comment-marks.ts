import { StateEffect, StateField, Transaction, type Extension, type Text } from '@codemirror/state'
import { Decoration, EditorView, WidgetType } from '@codemirror/view'
import { linesNamed } from '../../../common/comments/comment-lines.ts'
import { findWords, quoteWords } from '../../../common/comments/find-words.ts'
import { findQuote } from '../viewers/comments/find-quote.ts'
import {
  stepAskMarks,
  type AskMark,
  type CommentMarkHost,
  type CommentNumbers,
  type MarkedText,
} from '../viewers/comments/step-comment-marks.ts'
import { selectedLines } from './comment-tooltip.ts'

const addMark = StateEffect.define<AskMark>()
const numberMarks = StateEffect.define<CommentNumbers>()

const textOf = (doc: Text): MarkedText => ({
  quote: (from, to) => quoteWords(doc.toString(), from, to),
  find: (words) => findWords(doc.toString(), words),
})

const marksField = StateField.define<readonly AskMark[]>({
  create: () => [],
  update(marks, transaction) {
    const { changes, docChanged, effects, newDoc, startState } = transaction
    const by = transaction.annotation(Transaction.remote) ? 'others' : transaction.isUserEvent('undo') ? 'undo' : 'person'
    const mapPos = (position: number, assoc: 1 | -1) => changes.mapPos(position, assoc)
    let next = marks
    if (docChanged && marks.length)
      next = stepAskMarks(marks, { edit: { after: textOf(newDoc), before: textOf(startState.doc), by, mapPos } })
    for (const effect of effects) {
      if (effect.is(addMark)) next = stepAskMarks(next, { add: effect.value })
      if (effect.is(numberMarks)) next = stepAskMarks(next, { numbers: effect.value })
    }
    return next
  },
  provide: (field) =>
    EditorView.decorations.from(field, (marks) =>
      Decoration.set(
        marks.flatMap(({ from, n, to }) => [
          Decoration.widget({ side: -1, widget: new NumberWidget(n, from === to) }).range(from),
          ...(from < to ? [Decoration.mark({ class: 'cm-ask-mark' }).range(from, to)] : []),
        ]),
        true,
      ),
    ),
})

/** Shows the ask's number above the corner of its words, without shifting any text. */
class NumberWidget extends WidgetType {
  readonly #isGone: boolean
  readonly #n: number
  constructor(n: number, isGone: boolean) {
    super()
    this.#n = n
    this.#isGone = isGone
  }
  override eq(other: NumberWidget) {
    return other.#n === this.#n && other.#isGone === this.#isGone
  }
  toDOM() {
    const place = document.createElement('span')
    place.className = 'cm-ask-number'
    if (!this.#n) return place
    const number = place.appendChild(document.createElement('span'))
    number.textContent = String(this.#n)
    number.title = this.#isGone ? `Comment ${this.#n}: the marked text is gone` : `Comment ${this.#n}`
    number.toggleAttribute('data-gone', this.#isGone)
    return place
  }
}

const theme = EditorView.theme({
  '.cm-ask-mark': { backgroundColor: 'var(--brand-soft)', borderRadius: '2px' },
  '.cm-ask-number': { display: 'inline-block', position: 'relative', width: '0' },
  '.cm-ask-number > span': {
    position: 'absolute',
    insetBlockEnd: '6px',
    insetInlineEnd: '-3px',
    minWidth: '16px',
    padding: '0 4px',
    borderRadius: '8px',
    backgroundColor: 'var(--brand)',
    color: 'var(--brand-foreground)',
    font: '500 11px/16px var(--font-sans)',
    textAlign: 'center',
    whiteSpace: 'nowrap',
    zIndex: '1',
  },
  '.cm-ask-number > span[data-gone]': { backgroundColor: 'var(--muted-foreground)', color: 'var(--background)' },
})

/** Marks the words that the person asked about. The marks follow their words through edits. */
export function createCommentMarks(): { extension: Extension; hostOf: (view: EditorView) => Omit<CommentMarkHost, 'flush'> } {
  const listeners = new Set<() => void>()
  const told = EditorView.updateListener.of(({ docChanged, startState, state }) => {
    const marks = state.field(marksField)
    if (startState.field(marksField) !== marks || (docChanged && marks.length)) for (const hear of listeners) hear()
  })
  return {
    extension: [marksField, told, theme],
    hostOf(view) {
      const marks = () => view.state.field(marksField)
      const select = (from: number, to: number) => {
        const { length } = view.state.doc
        const [anchor, head] = [Math.min(from, length), Math.min(to, length)]
        view.dispatch({ effects: EditorView.scrollIntoView(anchor, { y: 'center' }), selection: { anchor, head } })
      }
      return {
        addAskMark: (id, from, to) => view.dispatch({ effects: addMark.of({ id, n: 0, from, to }) }),
        markedText: () => textOf(view.state.doc),
        linesInFile: (from, to) => ({ file: view.state.doc.toString(), lines: selectedLines(view.state, { from, to }) }),
        askMarks: marks,
        hearAskMarks(hear) {
          listeners.add(hear)
          return () => void listeners.delete(hear)
        },
        revealAskMark(id) {
          const mark = marks().find((each) => each.id === id)
          if (mark) select(mark.from, mark.to)
        },
        revealAskPlace({ excerpt = '', target }) {
          const { doc } = view.state
          const named = linesNamed(target)
          const lineAt = (number: number) => doc.line(Math.min(doc.lines, Math.max(1, number)))
          // A long excerpt was cut, and ends in "…".
          const words = findQuote(doc.toString(), excerpt.replace(/…$/, ''), lineAt(named?.first ?? 1).from)
          if (words) select(words.from, words.to)
          else if (named) select(lineAt(named.first).from, lineAt(named.last).to)
        },
        setAskNumbers: (numbers) => view.dispatch({ effects: numberMarks.of(numbers) }),
      }
    },
  }
}
