import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'

// The `agent-browser` program takes a word for a tab's target only where all of it is hexadecimal, and for a label otherwise. So the
// bridge shows it each tab by the number that the tab's id stands for, and the command turns the words and the output around.

const PREFIX = 'tab_'
const DIGITS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
const HEX_LENGTH = 32
const ULID_LENGTH = 26

/** A tab's id as the program knows it; any other word as it is. */
export function programTabId(tabId: string): string {
  if (!StoreId.TabSchema.safeParse(tabId).success) return tabId
  const digits = Array.from(tabId.slice(PREFIX.length).toUpperCase(), (digit) => BigInt(DIGITS.indexOf(digit)))
  const value = digits.reduce((sum, digit) => sum * 32n + digit, 0n)
  return value.toString(16).toUpperCase().padStart(HEX_LENGTH, '0')
}

/** The tab behind an id that the program was shown; any other word as it is. */
export function tabIdOfProgram(targetId: string): string {
  if (!/^[\dA-F]{32}$/i.test(targetId)) return targetId
  const value = BigInt(`0x${targetId}`)
  const digits = Array.from({ length: ULID_LENGTH }, (_, at) => DIGITS[Number((value >> BigInt(5 * (ULID_LENGTH - 1 - at))) & 31n)])
  return PREFIX + digits.join('')
}
