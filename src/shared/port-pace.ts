// A page tells the main process how many messages it has taken from its port. Without that, the system's own buffers take thousands
// of them for a page that stands still, and it would have to go through them all before it shows what is true.

/** After how many messages the page tells. */
export const TAKEN_STEP = 8

const MARK = 'taken:'
export const takenMessage = (count: number): string => `${MARK}${count}`

/** The count in such a message, and nothing for any other. */
export function takenIn(data: unknown): number | undefined {
  return typeof data === 'string' && data.startsWith(MARK) ? Number(data.slice(MARK.length)) : undefined
}
