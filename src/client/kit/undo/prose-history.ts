import { closeHistory, history, isHistoryTransaction, redoDepth, undoDepth } from '@milkdown/kit/prose/history'
import { Plugin, type Transaction } from '@milkdown/kit/prose/state'
import { ReplaceStep } from '@milkdown/kit/prose/transform'
import { undoKeyOf } from './undo-keys.ts'
import { KEPT_STEPS, NOTHING_TYPED, STEP_PAUSE_MS, typeOn, type Typed } from '../../../shared/undo-steps.ts'

/** The library's history, with the steps that all editors have. */
export function proseHistory(): Plugin {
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
