import { mergeLines } from '../../../src/shared/text-merge/merge-lines.ts'
import { decodeToChange } from '../../base/files/encoded-text.ts'
import { putLinesBack } from './put-lines-back.ts'

/** `found` and `left`: what a turn found in a file, and what it left there. `now`: what others have made of that. */
type Contents = { found: Uint8Array; left: Uint8Array; now: Uint8Array }

/**
 * Takes a turn's part out of a text in which others have written since. `isWhole` is false if some or all of it stays, since others have written
 * in the same lines. Returns undefined if it's no text.
 */
export function withoutPart({ found, left, now }: Contents): { bytes: Uint8Array; isWhole: boolean } | undefined {
  try {
    const { encode, text } = decodeToChange(now)
    const texts = { base: decodeToChange(left).text, ours: text, theirs: decodeToChange(found).text }
    const merged = mergeLines(texts)
    return { bytes: encode(merged ?? putLinesBack(texts)), isWhole: merged !== undefined }
  } catch {
    // It is in an encoding that can only be read.
    return undefined
  }
}
