import { closeHistory, history, isHistoryTransaction, redoDepth, undoDepth } from '@milkdown/kit/prose/history'
import type { Schema } from '@milkdown/kit/prose/model'
import { Plugin, type EditorState, type Transaction } from '@milkdown/kit/prose/state'
import { ReplaceStep, Step } from '@milkdown/kit/prose/transform'
import { undoKeyOf } from './undo-keys.ts'
import { KEPT_STEPS, NOTHING_TYPED, STEP_PAUSE_MS, typeOn, type Typed } from '../../../shared/undo-steps.ts'

/** The library's history, with the steps that all editors have. It goes on from that of an editor with the same text. */
export function proseHistory(left?: { history: LeftProseHistory; schema: Schema }): Plugin {
  const { spec } = history({ depth: KEPT_STEPS, newGroupDelay: STEP_PAUSE_MS })
  const { state, props } = spec
  if (!state) throw new Error('The history has no state')
  /** What was typed in the last step of each state of the history. */
  const typedIn = new WeakMap<object, Typed & { composition: unknown }>()
  return new Plugin({
    ...spec,
    props: {
      ...props,
      // Whoever has undone everything here doesn't want to undo something elsewhere next.
      handleKeyDown: (view, event) => undoKeyOf(event) === 'undo' && undoDepth(view.state) === 0 && redoDepth(view.state) > 0,
    },
    state: {
      ...state,
      init: (config, begun) => (left ? takenUp(left.history, left.schema) : (state.init(config, begun) as unknown)),
      apply(transaction, before, old, now) {
        if (!isPersons(transaction)) {
          const next = state.apply(transaction, before, old, now)
          const typed = !isHistoryTransaction(transaction) && typedIn.get(before)
          if (typed && next !== before) typedIn.set(next, typed)
          return next
        }
        const { composition, ...last } = typedIn.get(before) ?? { ...NOTHING_TYPED, composition: undefined }
        const composes = transaction.getMeta('composition') as unknown
        const { isNewStep, typed } = typeOn(last, textIn(transaction), transaction.time)
        // A word that an input method composes is never split.
        if (isNewStep && (composes === undefined || composes !== composition)) closeHistory(transaction)
        const next = state.apply(transaction, before, old, now)
        typedIn.set(next, { ...typed, composition: composes })
        return next
      },
    },
  })
}

type Branch = { items: { forEach: (visit: (item: { step?: unknown }) => void) => void } }
type HistoryState = { done: Branch; undone: Branch }

/** The history of an editor that has been closed. */
export type LeftProseHistory = { left: HistoryState }

/**
 * Takes the history out of a closed editor. Undefined if nothing can be undone or repeated. Its steps become plain values, because they lead
 * to the editor's schema, and that to everything else of the editor.
 */
export function leaveProseHistory(state: EditorState): LeftProseHistory | undefined {
  if (!undoDepth(state) && !redoDepth(state)) return undefined
  const left = history().spec.key?.getState(state) as HistoryState
  changeSteps(left, (step) => (step as Step).toJSON() as unknown)
  return { left }
}

function takenUp({ left }: LeftProseHistory, schema: Schema): HistoryState {
  changeSteps(left, (step) => Step.fromJSON(schema, step))
  return left
}

function changeSteps({ done, undone }: HistoryState, change: (step: unknown) => unknown): void {
  for (const { items } of [done, undone])
    items.forEach((item) => {
      if (item.step) item.step = change(item.step)
    })
}

const isPersons = (transaction: Transaction) =>
  transaction.docChanged &&
  transaction.getMeta('addToHistory') !== false &&
  !transaction.getMeta('appendedTransaction') &&
  !isHistoryTransaction(transaction)

/** The text that a transaction adds, taken from its step, because looking it up in a long document takes longer. */
function textIn({ steps }: Transaction): string {
  const last = steps.at(-1)
  return last instanceof ReplaceStep ? last.slice.content.textBetween(0, last.slice.content.size, '\n', '\ufffc') : ''
}
