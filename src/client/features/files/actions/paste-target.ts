/** How long the next paste goes to the folder that a menu has named. */
export const NAMED_FOR_MS = 3000

/**
 * Remembers where the next paste goes. The keyboard shortcut pastes into the current folder. A menu names its folder first, and then
 * triggers the same shortcut.
 */
export function createPasteTarget({ now = Date.now }: { now?: () => number } = {}) {
  let named: { at: number; prefix: string } | undefined
  return {
    name(prefix: string): void {
      named = { at: now(), prefix }
    },
    /** The listing path of the named folder. It applies to a single paste. */
    take(): string | null {
      const last = named
      named = undefined
      return last && now() - last.at < NAMED_FOR_MS ? last.prefix : null
    },
  }
}
