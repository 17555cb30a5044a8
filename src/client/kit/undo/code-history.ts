import { history, historyField, historyKeymap, redoDepth, undoDepth } from '@codemirror/commands'
import { StateField, Transaction, type EditorState, type Extension } from '@codemirror/state'
import { keymap } from '@codemirror/view'
import { KEPT_STEPS, NOTHING_TYPED, STEP_PAUSE_MS, typeOn, type Typed } from '../../../shared/undo-steps.ts'

/** The library's history and its keys, with the steps that all editors have. It goes on from that of an editor with the same text. */
export const codeHistory = (left?: LeftCodeHistory): Extension => [
  typedField,
  left ? historyField.init(() => left.history) : [],
  history({
    joinToEvent: (transaction, isAdjacent) => isAdjacent && !typeIn(transaction).isNewStep,
    minDepth: KEPT_STEPS,
    newGroupDelay: STEP_PAUSE_MS,
  }),
  // Whoever has undone everything here doesn't want to undo something elsewhere next.
  keymap.of([...historyKeymap, { key: 'Mod-z', run: ({ state }) => redoDepth(state) > 0 }]),
]

/** The history of an editor that has been closed. */
export type LeftCodeHistory = { history: unknown }

/** Undefined if nothing can be undone or repeated. */
export const leaveCodeHistory = (state: EditorState): LeftCodeHistory | undefined =>
  undoDepth(state) + redoDepth(state) ? { history: state.field(historyField) } : undefined

const typedField = StateField.define<Typed>({
  create: () => NOTHING_TYPED,
  update(typed, transaction) {
    if (transaction.isUserEvent('undo') || transaction.isUserEvent('redo')) return NOTHING_TYPED
    return transaction.docChanged && transaction.annotation(Transaction.addToHistory) !== false ? typeIn(transaction).typed : typed
  },
})

function typeIn(transaction: Transaction): ReturnType<typeof typeOn> {
  let text = ''
  transaction.changes.iterChanges((_from, _to, _at, _end, inserted) => (text ||= inserted.sliceString(0, undefined, '\n')))
  return typeOn(transaction.startState.field(typedField), text, transaction.annotation(Transaction.time) ?? 0)
}
