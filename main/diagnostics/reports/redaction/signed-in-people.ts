import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { hasToken } from '../../../platform/session/session-store.ts'
import { knownSignedInUser, readSignedInUser } from '../../../platform/session/signed-in-user.ts'
import { chatGPTAccountPeople } from '../../../providers/accounts/chatgpt/accounts.ts'
import { grokAccountPeople } from '../../../providers/accounts/grok/accounts.ts'
import { claudeAccountStatus, claudeAccountStatusKnown } from '../../../providers/claude/account/status.ts'
import type { Person } from './report-redactor.ts'

/** How long a report waits to find out who is signed in. */
const PEOPLE_WAIT_MS = 3000

/** The people whose accounts are signed in, as far as that is known without a request. */
export function knownSignedInPeople(): Person[] {
  const user = knownSignedInUser()
  const claude = claudeAccountStatus()
  return [
    ...(user ? [{ email: user.email, name: user.name }] : []),
    ...chatGPTAccountPeople(),
    ...grokAccountPeople(),
    ...(claude.kind === 'signed-in' && claude.email ? [{ email: claude.email }] : []),
  ]
}

/**
 * Like `knownSignedInPeople`, but asks. If an account's owner can't be determined, nothing may be sent automatically, since it could
 * contain their name.
 */
export async function signedInPeople(withinMs = PEOPLE_WAIT_MS): Promise<{ people: Person[]; unknownAccount: boolean }> {
  const signal = AbortSignal.timeout(withinMs)
  await Promise.all([hasToken() && settledWithin(readSignedInUser(signal), withinMs), settledWithin(claudeAccountStatusKnown(), withinMs)])
  return { people: knownSignedInPeople(), unknownAccount: hasToken() && !knownSignedInUser() }
}
