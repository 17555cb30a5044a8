import { closeHistory } from '@milkdown/kit/prose/history'
import type { Transaction } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'

/** Dispatches what an undo takes back by itself, without what is typed right before and behind it. */
export function dispatchOwnStep(view: EditorView, transaction: Transaction): void {
  view.dispatch(closeHistory(transaction))
  endStep(view)
}

/** What is typed from here on is another step. */
export const endStep = (view: EditorView): void => view.dispatch(closeHistory(view.state.tr))
