import type { Clash } from '../../../../../../main/files/finder-placing/plan.ts'

export type { Clash }
/** What to do with a file whose name is already taken at its destination. */
export type ClashAnswer = 'keep-both' | 'replace' | 'skip'
/** By the paths of the files being placed. */
export type ClashAnswers = Readonly<Record<string, ClashAnswer>>

export type ClashQuestion = { answers: ClashAnswers; at: number; clashes: readonly Clash[] }

/**
 * The remaining questions after an answer. "Replace" for all the rest doesn't apply to files that can't be replaced, so those are still
 * asked about.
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
