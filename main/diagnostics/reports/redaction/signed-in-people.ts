import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { hasToken } from '../../../platform/session/session-store.ts'
import { knownSignedInUser, readSignedInUser } from '../../../platform/session/signed-in-user.ts'
import { chatGPTAccountPeople } from '../../../providers/accounts/chatgpt/accounts.ts'
import { grokAccountPeople } from '../../../providers/accounts/grok/accounts.ts'
import { claudeAccountStatus, claudeAccountStatusKnown } from '../../../providers/claude/account/status.ts'
import type { Person } from './report-redactor.ts'

/** How long a report waits to learn whose accounts these are. */
const PEOPLE_WAIT_MS = 3000

/** Everybody whose account is signed in, as far as that is known without a request. */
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

/** The same after asking. With an account whose person nobody could tell, nothing may be sent unasked: it could name them. */
export async function signedInPeople(withinMs = PEOPLE_WAIT_MS): Promise<{ people: Person[]; unknownAccount: boolean }> {
  const signal = AbortSignal.timeout(withinMs)
  await Promise.all([hasToken() && settledWithin(readSignedInUser(signal), withinMs), settledWithin(claudeAccountStatusKnown(), withinMs)])
  return { people: knownSignedInPeople(), unknownAccount: hasToken() && !knownSignedInUser() }
}
