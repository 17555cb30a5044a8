import { atom, useAtomValue } from 'jotai'
import { useMemo } from 'react'
import type { SignInAccountType } from '../lib/provider-connect/connect-providers.ts'

const load = () => import('./provider-connect/sign-in-again.ts')

/** The accounts whose sign-in waits on the browser, of those begun here. */
export const accountsWaitingAtom = atom<readonly SignInAccountType[]>([])

const signIn = async (type: SignInAccountType, accountId?: string): Promise<void> => (await load()).signInAgain(type, accountId)
const cancel = async (type: SignInAccountType): Promise<void> => (await load()).cancelSignInAgain(type)

/** Signs in anew to an account that was signed out. A toast says how it went, with another try where one can help. */
export function useSignInAgain() {
  const accounts = useAtomValue(accountsWaitingAtom)
  return useMemo(() => ({ signIn, cancel, waiting: (type: SignInAccountType) => accounts.includes(type) }), [accounts])
}
