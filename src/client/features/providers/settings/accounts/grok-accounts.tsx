import { useQuery } from '@tanstack/react-query'
import type { GrokAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useState } from 'react'
import { useGrokConnect } from '../../../../common/providers/connect-hooks.ts'
import { useCanSignInTo } from '../../../../common/providers/use-platform.ts'
import { GROK_PLANS } from '../../../../common/providers/connect-words.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { grokWaitingLine } from '../../../../common/providers/connect-button/waiting-line.tsx'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { WorkingButton } from '../../../../kit/ui/working-button.tsx'
import type { ProviderSwitch } from '../use-provider-switch.ts'
import { PlanAccounts } from './plan-accounts.tsx'

export function GrokAccounts(providerSwitch: ProviderSwitch) {
  const accounts = useQuery(liveOptions(rpcClient.grokAccount.live.status)()).data?.accounts
  const flow = useGrokConnect()
  const canSignIn = useCanSignInTo()('grok')
  const [checking, setChecking] = useState<string>()
  const checkAgain = async (accountId: string) => {
    setChecking(accountId)
    await rpcClient.grokAccount.checkSubscriptions
      .call({ accountId })
      .catch((cause: unknown) => toast.error('Couldn’t check your Grok plan', { description: reasonOf(cause), cause }))
    setChecking(undefined)
  }
  const button = (words: string, onClick: () => void, isWorking = false) => (
    <WorkingButton isWorking={isWorking} onClick={onClick} size="sm" variant="outline">
      {words}
    </WorkingButton>
  )
  return (
    <PlanAccounts
      {...providerSwitch}
      accounts={accounts}
      canSignIn={canSignIn}
      flow={flow}
      lineOf={lineOf}
      mendOf={({ id, state }, { connect }) =>
        state === 'no-subscription'
          ? button('Check again', () => void checkAgain(id), checking === id)
          : canSignIn && button('Sign in again', () => connect())
      }
      provider="grok"
      signOut={async (accountId) => {
        // xAI offers no way to end a session, so signing out only happens here.
        await rpcClient.grokAccount.signOut.call({ accountId })
      }}
      start={() => flow.start()}
      waitingLine={grokWaitingLine(flow.userCode)}
    />
  )
}

function lineOf({ label, plan, state }: GrokAccountStatus, off: boolean) {
  const status = state === 'signed-out' ? 'Signed out' : off && 'Turned off'
  return (
    <>
      <p className="truncate">{[label, plan, status].filter(Boolean).join(' · ')}</p>
      {state === 'no-subscription' && <p>This account doesn’t have a paid Grok plan. {GROK_PLANS}</p>}
    </>
  )
}
