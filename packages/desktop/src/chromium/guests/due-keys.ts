import type { HeldKey } from '../../page/guest-news.ts'

/**
 * Which of the person's kept keys are pressed again next. Letters change nothing about whose the following keys are, but any other key may
 * open something that takes them, so it is the last one.
 */
export function dueKeys(kept: readonly HeldKey[]): { now: HeldKey[]; later: HeldKey[] } {
  const keys = kept.toSorted((one, other) => one.at - other.at)
  const turn = keys.findIndex((each) => isPress(each) && textOf(each) === undefined)
  const count = turn < 0 ? keys.length : turn + 1
  return { now: keys.slice(0, count), later: keys.slice(count) }
}

/** Whether it is more than a modifier. */
export const isPress = ({ isDown, key }: HeldKey): boolean => isDown && !/^(?:Alt|AltGraph|Control|Meta|Shift)$/.test(key)

/** What a key types, except Enter, which may also press something. */
export const textOf = ({ isDown, key, modifiers }: HeldKey): string | undefined =>
  isDown && !(modifiers & ~LETTER_MODIFIERS) && Array.from(key).length === 1 ? key : undefined

const ALT = 1
const SHIFT = 8
/** On macOS, Option types letters too. */
const LETTER_MODIFIERS = process.platform === 'darwin' ? ALT | SHIFT : SHIFT
