import type { QuestionAnswer } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'

/** The person's working answer to one question. */
type QuestionDraft = {
  /** Labels, in the order in which they were picked. */
  picked: readonly string[]
  /** The words of an answer of their own. */
  own: string
  skipped: boolean
  /** They are done with it: picks and words that are still being made are no answer yet. */
  isSettled: boolean
}
export const UNTOUCHED: QuestionDraft = { picked: [], own: '', skipped: false, isSettled: false }

export type CardState = {
  /** One for each question. */
  drafts: readonly QuestionDraft[]
  /** The question on show. */
  step: number
}
export const openCard = (questions: number): CardState => ({ drafts: Array.from({ length: questions }, () => UNTOUCHED), step: 0 })

export const isAnswered = ({ drafts }: CardState): boolean => drafts.every(({ isSettled }) => isSettled)
/** Whether there is enough in a draft to be done with it. */
export const canSettle = ({ own, picked }: QuestionDraft): boolean => picked.length > 0 || own.trim() !== ''

export function withDraft(state: CardState, draft: QuestionDraft): CardState {
  return { ...state, drafts: state.drafts.with(state.step, draft) }
}

/** Settles the question on show, and goes to the next one that is left, or else back to the first. */
export function settle(state: CardState, draft: Omit<QuestionDraft, 'isSettled'>): CardState {
  const drafts = state.drafts.with(state.step, { ...draft, isSettled: true })
  const isLeft = ({ isSettled }: QuestionDraft) => !isSettled
  const next = drafts.findIndex((each, at) => at > state.step && isLeft(each))
  const left = next < 0 ? drafts.findIndex(isLeft) : next
  return { drafts, step: left < 0 ? state.step : left }
}

/** A label of a question with many answers is picked, or taken back. The person goes on choosing. */
export const toggled = ({ own, picked }: QuestionDraft, label: string): QuestionDraft => ({
  own,
  picked: picked.includes(label) ? picked.filter((each) => each !== label) : [...picked, label],
  skipped: false,
  isSettled: false,
})

export const repliesOf = ({ drafts }: CardState): QuestionAnswer['replies'] =>
  drafts.map(({ own, picked, skipped }) => {
    const words = own.trim()
    return skipped ? { skipped } : { picked: [...picked, ...(words ? [words] : [])] }
  })
