import { monotonicFactory } from 'ulid'

/**
 * The time-sortable part of every id. One sequence for the whole process: ids minted in the same
 * millisecond, or after the clock was set back, still rise in the order in which they were made.
 */
export const nextUlid: () => string = monotonicFactory()
