import { closeHistory } from '@milkdown/kit/prose/history'
import type { Transaction } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'

/** Makes a transaction an undo step of its own, apart from what is typed before and after it. */
export function dispatchOwnStep(view: EditorView, transaction: Transaction): void {
  view.dispatch(closeHistory(transaction))
  endStep(view)
}

/** Starts a new undo step. */
export const endStep = (view: EditorView): void => view.dispatch(closeHistory(view.state.tr))
