import { StateEffect, StateField, Transaction, type Extension, type Text } from '@codemirror/state'
import { Decoration, EditorView, WidgetType } from '@codemirror/view'
import { findQuote } from '../viewers/comments/find-quote.ts'
import { stepAskMarks, type AskMark, type CommentMarkHost, type CommentNumbers } from '../viewers/comments/step-comment-marks.ts'

/** A mark with the words that it was placed on. */
type HeldMark = AskMark & { quote: string }

const addMark = StateEffect.define<HeldMark>()
const numberMarks = StateEffect.define<CommentNumbers>()

const marksField = StateField.define<readonly HeldMark[]>({
  create: () => [],
  update(marks, transaction) {
    const { changes, docChanged, effects, newDoc } = transaction
    let next = docChanged && marks.length ? stepAskMarks(marks, { map: changes }) : marks
    // When another writer removes text in one place, the same text may have appeared in another.
    if (docChanged && transaction.annotation(Transaction.remote))
      next = next.map((mark, index) => (mark.from === mark.to && !isEmpty(marks[index]) ? { ...mark, ...findIn(newDoc, mark) } : mark))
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

const isEmpty = (mark: HeldMark | undefined) => !mark || mark.from === mark.to
const findIn = (doc: Text, { from, quote }: Pick<HeldMark, 'from' | 'quote'>) => findQuote(doc.toString(), quote, from)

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

const LINES = /\blines? (\d+)(?:–(\d+))?/

/** Marks the words that the person asked about. The marks follow their words through edits. */
export function createCommentMarks(): { extension: Extension; hostOf: (view: EditorView) => CommentMarkHost } {
  const listeners = new Set<() => void>()
  const told = EditorView.updateListener.of(({ startState, state }) => {
    if (startState.field(marksField) !== state.field(marksField)) for (const hear of listeners) hear()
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
        addAskMark(id, from, to, quote) {
          const { doc } = view.state
          const isThere = from < to && to <= doc.length && doc.sliceString(from, to, '\n') === quote
          // Others may have changed the text above while the editor was closed.
          const place = isThere ? { from, to } : findIn(doc, { from, quote })
          if (place) view.dispatch({ effects: addMark.of({ id, n: 0, quote, ...place }) })
        },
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
          const [, first, last = first] = LINES.exec(target) ?? []
          const lineAt = (number: string | undefined) => doc.line(Math.min(doc.lines, Math.max(1, Number(number ?? 1))))
          // A long excerpt was cut, and ends in "…".
          const words = findIn(doc, { from: lineAt(first).from, quote: excerpt.replace(/…$/, '') })
          if (words) select(words.from, words.to)
          else if (first !== undefined) select(lineAt(first).from, lineAt(last).to)
        },
        setAskNumbers: (numbers) => view.dispatch({ effects: numberMarks.of(numbers) }),
      }
    },
  }
}
