import { isPlainObject } from './is-record.ts'

// Some characters, such as emoji, consist of two units, and half of one isn't valid text. Strict readers refuse everything that contains
// one: a provider refuses the whole chat. Halves come from texts that were cut and from streams split between the two units.

/** Replaces a half character. */
const UNREADABLE = '\ufffd'

/**
 * Drops the first half of a character from the end of a text that is still arriving, until the other half is there. Looks only at the
 * newest piece, because reading a long text that has just grown costs as much as copying it.
 */
export function withoutOpenHalf(text: string, newest: string): string {
  const last = newest.charCodeAt(newest.length - 1)
  return last >= 0xd800 && last <= 0xdbff ? text.slice(0, -1) : text
}

/** Replaces each half character in all texts of a value. Values without any are returned as they are, not copied. */
export function withWholeText<Value>(value: Value): Value {
  return mended(value) as Value
}

function mended(value: unknown): unknown {
  if (typeof value === 'string') return value.isWellFormed() ? value : value.toWellFormed()
  if (Array.isArray(value)) {
    let copy: unknown[] | undefined
    for (const [index, item] of value.entries()) {
      const whole = mended(item)
      if (whole !== item) (copy ??= value.slice())[index] = whole
    }
    return copy ?? value
  }
  // Dates, bytes, URLs and other instances of classes have no text to repair.
  if (!isPlainObject(value)) return value
  let isChanged = false
  const entries = Object.entries(value).map(([key, item]) => {
    const entry = [key.toWellFormed(), mended(item)] as const
    if (entry[0] !== key || entry[1] !== item) isChanged = true
    return entry
  })
  return isChanged ? Object.fromEntries(entries) : value
}

/**
 * Matches half characters as JSON writes them. Also matches escaped backslashes, so that one before "ud83d" isn't taken for such an escape.
 */
const HALF_IN_JSON = /\\\\|\\ud[89a-f][\da-f]{2}/g

/** Like `withWholeText`, for text that `JSON.stringify` has written. */
export function wholeJSON(json: string): string {
  return json.includes('\\ud') ? json.replace(HALF_IN_JSON, (found) => (found === '\\\\' ? found : UNREADABLE)) : json
}
