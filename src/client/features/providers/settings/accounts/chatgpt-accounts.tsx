import { useQuery } from '@tanstack/react-query'
import type { ChatGPTAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useChatGPTConnect } from '../../../../common/providers/connect-hooks.ts'
import { useCanSignInTo } from '../../../../common/providers/use-platform.ts'
import { planName } from '../../../../common/providers/connect-words.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { BrowserHandoffButton } from '../../../../common/links/browser-handoff-button.tsx'
import { CHATGPT_WAITING_LINE } from '../../../../common/providers/connect-button/waiting-line.tsx'
import type { ProviderSwitch } from '../use-provider-switch.ts'
import { PlanAccounts } from './plan-accounts.tsx'

export function ChatGPTAccounts(providerSwitch: ProviderSwitch) {
  const accounts = useQuery(liveOptions(rpcClient.chatgptAccount.live.status)()).data?.accounts
  const flow = useChatGPTConnect()
  const canSignIn = useCanSignInTo()('chatgpt')
  return (
    <PlanAccounts
      {...providerSwitch}
      accounts={accounts}
      canSignIn={canSignIn}
      flow={flow}
      lineOf={lineOf}
      mendOf={({ id, state }, { connect, waiting }) =>
        canSignIn && (
          <BrowserHandoffButton onCancel={flow.cancel} onStart={() => connect(id)} size="sm" variant="outline" waiting={waiting}>
            {state === 'plan-disabled' ? 'Allow plan use' : 'Sign in again'}
          </BrowserHandoffButton>
        )
      }
      provider="chatgpt"
      signOut={(accountId) => rpcClient.chatgptAccount.signOut.call({ accountId })}
      start={(accountId) => flow.start({ accountId })}
      waitingLine={CHATGPT_WAITING_LINE}
    />
  )
}

function lineOf({ label, plan, state }: ChatGPTAccountStatus, off: boolean): string {
  const status = {
    'signed-out': 'Signed out',
    'plan-disabled': 'Your plan isn’t allowed here yet',
    'signed-in': off && 'Turned off',
  }[state]
  return [label, plan && planName(plan), status].filter(Boolean).join(' · ')
}
