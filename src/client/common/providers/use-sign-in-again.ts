import { atom, useAtomValue } from 'jotai'
import { useMemo } from 'react'
import type { SignInAccountType } from './connect-providers.ts'

const load = () => import('./sign-in-again.ts')

/** The accounts that the person is signing in to again, while that waits for the browser. */
export const accountsWaitingAtom = atom<readonly SignInAccountType[]>([])

const signIn = async (type: SignInAccountType, accountId?: string): Promise<void> => (await load()).signInAgain(type, accountId)
const cancel = async (type: SignInAccountType): Promise<void> => (await load()).cancelSignInAgain(type)

/** Signs in to an account again after it was signed out. A toast reports the result, and offers another try if that can help. */
export function useSignInAgain() {
  const accounts = useAtomValue(accountsWaitingAtom)
  return useMemo(() => ({ signIn, cancel, waiting: (type: SignInAccountType) => accounts.includes(type) }), [accounts])
}
