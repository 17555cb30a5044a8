/** How long the folder that a menu's Paste named is meant. */
export const NAMED_FOR_MS = 3000

/**
 * Where the next paste goes. The keys paste into the folder on screen; a menu names its folder first, and then has the page hear the
 * same keys.
 */
export function createPasteTarget({ now = Date.now }: { now?: () => number } = {}) {
  let named: { at: number; prefix: string } | undefined
  return {
    name(prefix: string): void {
      named = { at: now(), prefix }
    },
    /** The listing path of the folder that was named, for one paste alone. */
    take(): string | null {
      const last = named
      named = undefined
      return last && now() - last.at < NAMED_FOR_MS ? last.prefix : null
    },
  }
}
