import { createPause } from '../base/pauses.ts'

/**
 * Awaited between the pieces of long upgrades, so that the window can tell their progress. One for all of them: chats that are
 * converted side by side keep the main thread together no longer than one would.
 */
export const pause = createPause()
