import { holdsRemovedKey, REMOVED_KEY } from '../../base/keys/removed-key.ts'
import { maskedLinesIn } from '../../shell/output/filter-shell-output.ts'

// In place of what the app leaves out of a request, the model reads a mark. Later it can take the mark for the text itself, and write it
// into the person's files and messages.

/** A mark of cleared text, alone on its line or in quotes. Nobody writes these by chance. */
const CLEARED_PATTERN =
  /(?:^[ \t]*|["'`]|\\n)(\[(?:\d+ characters cleared from context|This [\w-]+ result \(\d+ characters\) was cleared from context to save space\.[^\n]*|… \d+ characters left out here to save space\.[^\n]*)\])(?:[ \t\r]*$|["'`]|\\n)/gm

/** Returns the marks that a call's input holds in place of a text or a key, each once. */
function leftOutMarksIn(input: unknown): { cleared: string[]; keys: string[] } {
  const texts = Array.from(textsIn(input))
  const matches = (pattern: RegExp) => texts.flatMap((text) => Array.from(text.matchAll(pattern), ([, mark]) => mark))
  const keys = [...(texts.some(holdsRemovedKey) ? [REMOVED_KEY] : []), ...texts.flatMap(maskedLinesIn)]
  return { cleared: Array.from(new Set(matches(CLEARED_PATTERN))), keys: Array.from(new Set(keys)) }
}

function* textsIn(value: unknown): Generator<string> {
  if (typeof value === 'string') yield value
  else if (typeof value === 'object' && value !== null) for (const each of Object.values(value)) yield* textsIn(each)
}

/**
 * Returns why a call must not run because its input holds such marks. `readTarget` reads the file that the call changes: what already stands
 * there may stay, and can be corrected.
 */
export async function refusalForMarks(input: unknown, readTarget: () => Promise<string | undefined>): Promise<string | undefined> {
  const found = leftOutMarksIn(input)
  if (!found.cleared.length && !found.keys.length) return undefined
  const target = (await readTarget()) ?? ''
  const [cleared, keys] = [found.cleared, found.keys].map((marks) => marks.filter((mark) => !target.includes(mark)))
  const reasons = [
    cleared.length &&
      `Its input holds ${quoted(cleared)}. That is not the text itself, but stands where text was cleared from your context. Read the file or the saved result again, or write the text anew.`,
    keys.length &&
      `Its input holds ${quoted(keys)}. There, a key was hidden from you, and this would put the mark in its place. Leave such lines and fields as they are: change or send only others, or copy the file. If no key belongs there, write another placeholder.`,
  ].filter(Boolean)
  return reasons.length ? `The call did not run. ${reasons.join(' ')}` : undefined
}

const quoted = (marks: readonly string[]) => marks.map((mark) => `\`${mark}\``).join(', ')
