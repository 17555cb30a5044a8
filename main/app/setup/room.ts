import type { Room } from '../../room.ts'
import { noteConnectCheck } from '../../providers/accounts/account-checks.ts'
import { setup } from './procedures.ts'
import { noteSignInCheck } from './setup-facts.ts'
import { followSetup } from './setup.ts'

/** The logic of first-run setup: which step is next, and what that depends on. */
export const setupRoom = {
  procedures: { setup },
  gives: [noteConnectCheck.from(noteSignInCheck)],
  follows: followSetup,
} satisfies Room
