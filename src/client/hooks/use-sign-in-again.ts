import { createContext, useContext } from 'react'

/** The person's own accounts with a provider. */
export type AccountType = 'chatgpt-account' | 'claude-account' | 'grok-account'

/** How an account of one type is signed in to, through the browser. */
export type SignInFlow<Result = unknown> = {
  /** Ends with what came of it, or with nothing once it was cancelled. */
  start: (input: { accountId?: string }) => Promise<Result | undefined>
  cancel: () => void
  /** It waits on the browser. */
  isWaiting: boolean
  /** Tells how it went, with another try where one can help. */
  show: (result: Result, options: { onRetry: () => void }) => void
}
/** The window's flows, one for each type of account. */
export const SignInFlowsContext = createContext<Partial<Record<AccountType, SignInFlow>>>({})

/** Signs in anew to an account that was signed out. */
export function useSignInAgain() {
  const flows = useContext(SignInFlowsContext)
  const signIn = async (type: AccountType, accountId?: string): Promise<void> => {
    const flow = flows[type]
    // Only ChatGPT can be asked for a certain account; elsewhere it is the one that the person approves in the browser.
    const result = await flow?.start(type === 'chatgpt-account' && accountId ? { accountId } : {})
    if (result !== undefined) flow?.show(result, { onRetry: () => void signIn(type, accountId) })
  }
  return {
    signIn,
    cancel: (type: AccountType) => flows[type]?.cancel(),
    waiting: (type: AccountType) => flows[type]?.isWaiting ?? false,
  }
}
