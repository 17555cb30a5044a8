import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'

// The `agent-browser` program treats a word as a tab's target only if it is entirely hexadecimal, and otherwise as a label. So the bridge
// shows it each tab under a hexadecimal form of the tab's id, and the command translates the ids in the agent's words and in the output.

const PREFIX = 'tab_'
const DIGITS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
const HEX_LENGTH = 32
const ULID_LENGTH = 26

/** Translates a tab's id for the program. Other words are returned unchanged. */
export function programTabId(tabId: string): string {
  if (!StoreId.TabSchema.safeParse(tabId).success) return tabId
  const digits = Array.from(tabId.slice(PREFIX.length).toUpperCase(), (digit) => BigInt(DIGITS.indexOf(digit)))
  const value = digits.reduce((sum, digit) => sum * 32n + digit, 0n)
  return value.toString(16).toUpperCase().padStart(HEX_LENGTH, '0')
}

/** Translates the program's id for a tab back. Other words are returned unchanged. */
export function tabIdOfProgram(targetId: string): string {
  if (!/^[\dA-F]{32}$/i.test(targetId)) return targetId
  const value = BigInt(`0x${targetId}`)
  const digits = Array.from({ length: ULID_LENGTH }, (_, at) => DIGITS[Number((value >> BigInt(5 * (ULID_LENGTH - 1 - at))) & 31n)])
  return PREFIX + digits.join('')
}
