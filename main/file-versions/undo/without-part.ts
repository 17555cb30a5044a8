import { mergeLines } from '../../../src/shared/text-merge/merge-lines.ts'
import { decodeToChange } from '../../base/files/encoded-text.ts'

/** `found` and `left`: what a turn found in a file, and what it left there. `now`: what others have made of that. */
type Contents = { found: Uint8Array; left: Uint8Array; now: Uint8Array }

/** Takes a turn's part out of a text in which others have written since. Returns undefined if the two can't be told apart, or it's no text. */
export function withoutPart({ found, left, now }: Contents): Uint8Array | undefined {
  try {
    const { encode, text } = decodeToChange(now)
    const merged = mergeLines({ base: decodeToChange(left).text, ours: text, theirs: decodeToChange(found).text })
    return merged === undefined ? undefined : encode(merged)
  } catch {
    // It is in an encoding that can only be read.
    return undefined
  }
}
