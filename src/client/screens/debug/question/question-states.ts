/**
 * Names the states of the question page, in the order in which the screen draws them.
 */
export const questionStates = [
  { id: 'one-question', label: 'One question' },
  { id: 'several-questions', label: 'Several questions' },
  { id: 'sending', label: 'Sending' },
  { id: 'picked', label: 'Picked a choice' },
  { id: 'picked-with-note', label: 'Picked a choice, with a note' },
  { id: 'own-words', label: 'Answered in their own words' },
  { id: 'skipped-with-note', label: 'Skipped, with a note' },
  { id: 'several-answered', label: 'Several answered' },
  { id: 'ended', label: 'Ended without an answer' },
] as const
/**
 * The union of the literal ids, which `as const` preserves. A new row above doesn't compile until
 * `CARDS` has its entry.
 */
export type QuestionStateId = (typeof questionStates)[number]['id']
