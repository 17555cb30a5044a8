import { createPause } from '../base/pauses.ts'

/**
 * Awaited between the steps of long upgrades, so that the window can show their progress. It is shared, so that chats that are converted at
 * the same time together block the main thread no longer than one would.
 */
export const pause = createPause()
