// A page reports how many messages it has received from its port. Without that, the system's buffers would collect thousands of them while
// the page is blocked, and the page would have to process them all before it is up to date.

/** How many messages the page receives between two reports. */
export const TAKEN_STEP = 8

const MARK = 'taken:'
export const takenMessage = (count: number): string => `${MARK}${count}`

/** Returns the number in such a report, or undefined for any other message. */
export function takenIn(data: unknown): number | undefined {
  return typeof data === 'string' && data.startsWith(MARK) ? Number(data.slice(MARK.length)) : undefined
}
