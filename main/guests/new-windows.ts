import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'

/** Answers whether the window that a page wants is theirs, in which case they have opened a tab for its address. */
export type NewWindowTaker = (from: BrowserTargetId, address: string) => Promise<boolean>
const takers = new Set<NewWindowTaker>()

/** Asks `taker` about every window that a page wants, before it becomes a tab of the person's. */
export function takeNewWindows(taker: NewWindowTaker): () => void {
  takers.add(taker)
  return () => void takers.delete(taker)
}

export const isNewWindowTaken: NewWindowTaker = async (from, address) => {
  for (const taker of takers) if (await taker(from, address)) return true
  return false
}
