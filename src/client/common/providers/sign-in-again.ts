import { getDefaultStore } from 'jotai'
import { showConnectToast } from './connect-button/show-connect-toast.tsx'
import { createConnectFlow } from './connect-flow.ts'
import { connectProviderOf, type SignInAccountType } from './connect-providers.ts'
import { accountsWaitingAtom } from './use-sign-in-again.ts'
import { chatGPTAttempt, claudeAttempt, grokAttempt } from './attempts.ts'

// Sign-ins for places that disappear while the person signs in, such as a chat's notes. Their flows live as long as the window.

const chatgpt = createConnectFlow(chatGPTAttempt())
const claude = createConnectFlow(claudeAttempt)
const grok = createConnectFlow(grokAttempt)
const FLOWS = { 'chatgpt-account': chatgpt, 'claude-account': claude, 'grok-account': grok }

const tellWaiting = () =>
  getDefaultStore().set(
    accountsWaitingAtom,
    Object.entries(FLOWS).flatMap(([type, flow]) => (flow.phase() ? [type as SignInAccountType] : [])),
  )
for (const flow of Object.values(FLOWS)) flow.subscribe(tellWaiting)

export async function signInAgain(type: SignInAccountType, accountId?: string): Promise<void> {
  // Only ChatGPT lets the app ask for a certain account. Elsewhere, it is the one that the person approves in the browser.
  const result = await (type === 'chatgpt-account' ? chatgpt.start({ accountId }) : FLOWS[type].start())
  if (result) showConnectToast(result, connectProviderOf(type), () => void signInAgain(type, accountId))
}

export const cancelSignInAgain = (type: SignInAccountType): void => FLOWS[type].cancel()
