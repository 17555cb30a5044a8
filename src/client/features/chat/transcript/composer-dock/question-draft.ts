import { givenWords, type FilledIn } from '@tesselwick/workspace/lib/agent-tools/asks/filled-in.ts'
import type { ChooseQuestion } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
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
  /** Present once the person adds a note. */
  note?: string
}

type Card = { id: string; questions: readonly ChooseQuestion[] }

/** Opens a card with what the person has filled in for its questions, on this card or on an earlier one that asked the same. */
export function openCard(card: Card, filledIn: readonly FilledIn[] = []): CardState {
  const untouched: CardState = { drafts: card.questions.map(() => UNTOUCHED), step: 0 }
  const state = withFilledIn(untouched, card, filledIn)
  return { ...state, step: Math.max(0, state.drafts.findIndex(isLeft)) }
}

/** Returns the card with what was filled in elsewhere. */
export function withFilledIn(state: CardState, { id, questions }: Card, filledIn: readonly FilledIn[]): CardState {
  const found = questions.map(({ question }) => filledIn.find((each) => each.question === question))
  const drafts = state.drafts.map((draft, at) => {
    const filled = found[at]
    if (!filled) return draft
    const { own, skipped } = filled
    const picked = filled.picked.filter((label) => questions[at].choices.some((choice) => choice.label === label))
    // An answer to an earlier card only counts once the person confirms it on this one.
    return filled.ask === id ? { own, picked, skipped, isSettled: filled.isSettled } : { ...UNTOUCHED, own, picked }
  })
  const { note, ...rest } = state
  const nextNote = found[0] ? found[0].note : note
  return { ...rest, drafts, ...(nextNote !== undefined && { note: nextNote }) }
}

/** What has to be kept of a change to a card. */
export const filledInBy = (change: string, before: CardState, after: CardState, { id, questions }: Card): FilledIn[] =>
  after.drafts.flatMap((draft, at) => {
    if (draft === before.drafts[at] && (at > 0 || after.note === before.note)) return []
    const note = at === 0 && after.note !== undefined ? { note: after.note } : {}
    return [{ ...draft, ...note, ask: id, change, picked: [...draft.picked], question: questions[at].question }]
  })

export const isAnswered = ({ drafts }: CardState): boolean => drafts.every(({ isSettled }) => isSettled)
/** Whether a draft holds enough to be settled. */
export const canSettle = ({ own, picked }: QuestionDraft): boolean => picked.length > 0 || own.trim() !== ''

export function withDraft(state: CardState, draft: QuestionDraft): CardState {
  return { ...state, drafts: state.drafts.with(state.step, draft) }
}

/** Settles the current question and moves on to the next open one, starting again from the first after the last. */
export function settle(state: CardState, draft: Omit<QuestionDraft, 'isSettled'>): CardState {
  const drafts = state.drafts.with(state.step, { ...draft, isSettled: true })
  const next = drafts.findIndex((each, at) => at > state.step && isLeft(each))
  const left = next < 0 ? drafts.findIndex(isLeft) : next
  return { ...state, drafts, step: left < 0 ? state.step : left }
}

const isLeft = ({ isSettled }: QuestionDraft) => !isSettled

/** Picks a label of a multiple-choice question, or takes it back. The question stays open. */
export const withChoiceToggled = ({ own, picked }: QuestionDraft, label: string): QuestionDraft => ({
  own,
  picked: picked.includes(label) ? picked.filter((each) => each !== label) : [...picked, label],
  skipped: false,
  isSettled: false,
})

export const repliesOf = ({ drafts }: CardState): QuestionAnswer['replies'] =>
  drafts.map((draft) => {
    const picked = givenWords(draft)
    return picked ? { picked } : { skipped: true }
  })
