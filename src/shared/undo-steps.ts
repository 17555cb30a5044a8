// What one undo takes back, the same in every editor and field.

/** A pause of this length ends a step. */
export const STEP_PAUSE_MS = 500
/** How many steps an editor keeps. They are short, so this is more text than anybody types in a day. */
export const KEPT_STEPS = 5000
/** After this many letters, the next word begins a new step. */
const STEP_LETTERS = 20
/** Ends a step within a word, because not all languages put spaces between words. */
const LONGEST_STEP = 40
const SENTENCE_END = /[.!?…]["'”’»)\]]*\s+$|[。！？]["'”’」』）]*$/
/** As much of the text as the end of a sentence can take up. */
const END_LETTERS = 8

/** What has been typed in the current step. */
export type Typed = { letters: number; end: string; at: number }
export const NOTHING_TYPED: Typed = { letters: 0, end: '', at: 0 }

/** Adds new text to what was typed, and tells whether it begins a new step. Line breaks are "\n", and a deletion is "". */
export function typeOn(before: Typed, text: string, at: number): { isNewStep: boolean; typed: Typed } {
  const isAfterPause = before.at > 0 && at - before.at >= STEP_PAUSE_MS
  const isNewStep = isAfterPause || (before.letters > 0 && text !== '' && isStepOver(before, text))
  const { end, letters } = isNewStep ? NOTHING_TYPED : before
  return { isNewStep, typed: { letters: letters + text.length, end: (end + text.slice(-END_LETTERS)).slice(-END_LETTERS), at } }
}

function isStepOver({ end, letters }: Typed, next: string): boolean {
  // A line's break goes with the words after it, so that undo leads back to the end of the line before.
  if (next.startsWith('\n')) return !end.endsWith('\n')
  if (next.length >= STEP_LETTERS || letters >= LONGEST_STEP) return true
  // Spaces stay with the words before them.
  return !/^\s/.test(next) && (SENTENCE_END.test(end) || (letters >= STEP_LETTERS && /\s$/.test(end)))
}
