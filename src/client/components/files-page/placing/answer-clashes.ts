import type { Clash } from '../../../../../main/files/finder-placing/plan.ts'

export type { Clash }
/** What happens to a thing whose name is taken where it is to go. */
export type ClashAnswer = 'keep-both' | 'replace' | 'skip'
/** By the paths of the things that are placed. */
export type ClashAnswers = Readonly<Record<string, ClashAnswer>>

export type ClashQuestion = { answers: ClashAnswers; at: number; clashes: readonly Clash[] }

/**
 * Where the questions stand after an answer. "Replace" for all the rest leaves out what can't be replaced, which is asked about in its
 * turn.
 */
export function answerClashes(
  { answers, at, clashes }: ClashQuestion,
  answer: ClashAnswer,
  toAll: boolean,
): Pick<ClashQuestion, 'answers' | 'at'> {
  const next = new Map(Object.entries(answers))
  for (const [index, { path, replaceable }] of clashes.entries()) {
    if (index === at || (toAll && index > at && (answer !== 'replace' || replaceable))) next.set(path, answer)
  }
  const open = clashes.findIndex(({ path }, index) => index > at && !next.has(path))
  return { answers: Object.fromEntries(next), at: open < 0 ? clashes.length : open }
}
