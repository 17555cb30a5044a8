import type { Room } from '../../room.ts'
import { setup } from './procedures.ts'
import { followSetup } from './setup.ts'

/** First-run setup, as far as it is not on screen: which step is next, and what that depends on. */
export const setupRoom = { procedures: { setup }, follows: followSetup } satisfies Room
