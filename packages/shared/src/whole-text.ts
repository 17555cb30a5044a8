// Half a character (one of the two units that make an emoji) is no text. Whoever reads strictly refuses everything that it
// comes in, such as a provider a whole chat. It comes from texts that were cut, and from streams cut between the two.

/** What stands for a character that nobody can read. */
const UNREADABLE = '\ufffd'

/**
 * A text that still arrives, without the first half of a character whose other half is yet to come. Only its newest piece is
 * looked at: a look at a long text that has just grown costs as much as a copy.
 */
export function withoutOpenHalf(text: string, newest: string): string {
  const last = newest.charCodeAt(newest.length - 1)
  return last >= 0xd800 && last <= 0xdbff ? text.slice(0, -1) : text
}

/** The same value with each half of a character replaced in all its texts. What was whole is answered as it is, not copied. */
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
  if (!isPlainObject(value)) return value
  let isChanged = false
  const entries = Object.entries(value).map(([key, item]) => {
    const entry = [key.toWellFormed(), mended(item)] as const
    if (entry[0] !== key || entry[1] !== item) isChanged = true
    return entry
  })
  return isChanged ? Object.fromEntries(entries) : value
}

/** Dates, bytes, addresses and whatever else has a class of its own hold no text to mend. */
function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** An escaped backslash, which may stand before the very letters of an escape, or half a character as JSON spells it. */
const HALF_IN_JSON = /\\\\|\\ud[89a-f][\da-f]{2}/g

/** The same for a value that `JSON.stringify` has written. */
export function wholeJSON(json: string): string {
  return json.includes('\\ud') ? json.replace(HALF_IN_JSON, (found) => (found === '\\\\' ? found : UNREADABLE)) : json
}
