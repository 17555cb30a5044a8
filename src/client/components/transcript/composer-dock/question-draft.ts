import type { QuestionAnswer } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'

type QuestionDraft = {
  /** Labels, in the order in which they were picked. */
  picked: readonly string[]
  /** An answer in the person's own words. */
  own: string
  skipped: boolean
  /** The person has finished this answer. Until then, its picks and words don't count. */
  isSettled: boolean
}
export const UNTOUCHED: QuestionDraft = { picked: [], own: '', skipped: false, isSettled: false }

export type CardState = {
  drafts: readonly QuestionDraft[]
  /** The index of the question on show. */
  step: number
}
export const openCard = (questions: number): CardState => ({ drafts: Array.from({ length: questions }, () => UNTOUCHED), step: 0 })

export const isAnswered = ({ drafts }: CardState): boolean => drafts.every(({ isSettled }) => isSettled)
/** Whether a draft holds enough to be settled. */
export const canSettle = ({ own, picked }: QuestionDraft): boolean => picked.length > 0 || own.trim() !== ''

export function withDraft(state: CardState, draft: QuestionDraft): CardState {
  return { ...state, drafts: state.drafts.with(state.step, draft) }
}

/** Settles the current question and moves on to the next open one, starting again from the first after the last. */
export function settle(state: CardState, draft: Omit<QuestionDraft, 'isSettled'>): CardState {
  const drafts = state.drafts.with(state.step, { ...draft, isSettled: true })
  const isLeft = ({ isSettled }: QuestionDraft) => !isSettled
  const next = drafts.findIndex((each, at) => at > state.step && isLeft(each))
  const left = next < 0 ? drafts.findIndex(isLeft) : next
  return { drafts, step: left < 0 ? state.step : left }
}

/** Picks a label of a multiple-choice question, or takes it back. The question stays open. */
export const withChoiceToggled = ({ own, picked }: QuestionDraft, label: string): QuestionDraft => ({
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
