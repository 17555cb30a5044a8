/*
 * Shows a row for each Grok account, plus a row that connects an account or follows a sign-in in
 * progress. Accounts come from a live query, and a single sign-in flow serves them all. That flow
 * isn't tied to an account, so its progress shows in the connect row even when it was started from
 * an account's own button. An account without a subscription can be checked again in place, and
 * signing out passes through a shared dialog.
 */
import { useQuery } from '@tanstack/react-query'
import type { GrokAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { useState, type ReactNode } from 'react'
import { useGrokConnect } from '../../../../common/providers/connect-hooks.ts'
import { useCanSignInTo } from '../../../../common/providers/use-platform.ts'
import { GROK_PLANS } from '../../../../common/providers/connect-words.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { BrowserHandoffButton } from '../../../../common/links/browser-handoff-button.tsx'
import { showConnectToast } from '../../../../common/providers/connect-button/show-connect-toast.tsx'
import { grokWaitingLine } from '../../../../common/providers/connect-button/waiting-line.tsx'
import type { ButtonProps } from '../../../../kit/ui/button.tsx'
import { DropdownMenuItem } from '../../../../kit/ui/dropdown-menu.tsx'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { WorkingButton } from '../../../../kit/ui/working-button.tsx'
import { MoreMenu } from '../../../../kit/ui/more-menu.tsx'
import type { ProviderSwitch } from '../use-provider-switch.ts'
import { AccountRow } from './account-row.tsx'
import { SignOutDialog } from './sign-out-dialog.tsx'
import { SignOutItem } from './sign-out-item.tsx'

/**
 * Lets the list render before the first status arrives.
 */
const NONE: GrokAccountStatus[] = []

/** The person's Grok accounts, or a button to connect the first one. */
export function GrokAccounts({ isOff, setEnabled }: ProviderSwitch) {
  // While this is undefined the connect button is disabled, as it isn't known yet whether accounts
  // exist.
  const accounts = useQuery(liveOptions(rpcClient.grokAccount.live.status)()).data?.accounts
  const flow = useGrokConnect()
  const canSignIn = useCanSignInTo()('grok')
  // The id of the account being checked, so that just its button shows work in progress.
  const [checking, setChecking] = useState<string>()
  // Stays set when the dialog closes, which is why a separate flag controls whether it is open.
  const [leaving, setLeaving] = useState<GrokAccountStatus>()
  const [isLeaving, setIsLeaving] = useState(false)
  // Takes no account id, unlike a check of the subscription. 'Sign in again', 'Add another
  // account' and the connect row all start the same flow.
  const connect = async () => {
    const result = await flow.start()
    if (result) showConnectToast(result, 'grok', () => void connect())
  }
  // The answer of the call isn't used: a subscription found by the check reaches the row through
  // the live accounts.
  const checkAgain = async (accountId: string) => {
    setChecking(accountId)
    await rpcClient.grokAccount.checkSubscriptions
      .call({ accountId })
      .catch((cause: unknown) => toast.error('Couldn’t check your Grok plan', { description: reasonOf(cause), cause }))
    // Reached after a failure too, since the catch above turns it into a toast. Otherwise the
    // button would keep showing work in progress.
    setChecking(undefined)
  }
  // A running flow keeps the connect row visible even if accounts exist, because the cancel button
  // and the code to enter are shown there. The anchor then belongs to the first account's row, so
  // that a link doesn't match two rows.
  return (
    <>
      {((canSignIn && !accounts?.length) || flow.waiting) && (
        <AccountRow
          actions={
            <BrowserHandoffButton
              disabled={!accounts}
              onCancel={flow.cancel}
              onStart={() => void connect()}
              size="sm"
              variant="outline"
              waiting={flow.waiting}
            >
              Continue with Grok
            </BrowserHandoffButton>
          }
          anchor={accounts?.length ? undefined : 'grok-account'}
          line={
            !flow.waiting
              ? 'Pay for a Grok plan? Use it here.'
              : flow.phase === 'checking'
                ? 'Checking your Grok plan'
                : grokWaitingLine(flow.userCode)
          }
          name="Grok"
          type="grok-account"
        />
      )}
      {(accounts ?? NONE).map((account, place) => {
        // The parsed id is used both to look up the switch and to change it, so the two refer to
        // the same connection.
        const id = AIProviderConfigIdSchema.parse(account.id)
        const off = isOff(id)
        return (
          <AccountRow
            actions={
              <AccountActions
                account={account}
                canSignIn={canSignIn}
                checking={checking === account.id}
                off={off}
                onCheckAgain={() => void checkAgain(account.id)}
                onSetEnabled={(enabled) => setEnabled(id, enabled)}
                onSignIn={() => void connect()}
                onSignOut={() => {
                  // Chosen before the dialog opens, so its sign-out call knows which account is
                  // meant.
                  setLeaving(account)
                  setIsLeaving(true)
                }}
                size="sm"
              >
                {canSignIn && (
                  <DropdownMenuItem disabled={flow.waiting} onClick={() => void connect()}>
                    Add another account
                  </DropdownMenuItem>
                )}
              </AccountActions>
            }
            // Links only name the kind of account, so they lead to the first one.
            anchor={place === 0 ? 'grok-account' : undefined}
            connection={account.id}
            key={account.id}
            line={<AccountLine account={account} off={off} />}
            name="Grok"
            type="grok-account"
          />
        )
      })}
      <SignOutDialog
        name="Grok"
        onOpenChange={setIsLeaving}
        open={isLeaving}
        signOut={async () => {
          // xAI offers no way to end a session, so signing out only happens here.
          if (leaving) await rpcClient.grokAccount.signOut.call({ accountId: AIProviderConfigIdSchema.parse(leaving.id) })
        }}
      />
    </>
  )
}

/**
 * Joins label, plan and status, leaving out what is missing. A second paragraph explains a missing
 * subscription, so that the person knows which plans count before checking again.
 */
function AccountLine({ account: { label, plan, state }, off }: { account: GrokAccountStatus; off: boolean }) {
  // Being signed out outranks being turned off, as turning the account on wouldn't make it usable.
  // An account without a subscription can still read 'Turned off'.
  const status = state === 'signed-out' ? 'Signed out' : off && 'Turned off'
  return (
    <>
      <p className="truncate">{[label, plan, status].filter(Boolean).join(' · ')}</p>
      {state === 'no-subscription' && <p>This account doesn’t have a paid Grok plan. {GROK_PLANS}</p>}
    </>
  )
}

type AccountActionsProps = {
  account: GrokAccountStatus
  /**
   * Hides 'Sign in again' where sign-in to Grok isn't available.
   */
  canSignIn: boolean
  /** The account's subscription is being checked. */
  checking: boolean
  /** Further items of its menu. */
  children?: ReactNode
  /**
   * Whether the person turned the account's connection off, which is independent of its sign-in
   * state.
   */
  off: boolean
  onCheckAgain: () => void
  onSetEnabled: (enabled: boolean) => void
  onSignIn: () => void
  onSignOut: () => void
  /**
   * Just the sizes that the menu button can match with an icon size.
   */
  size?: Extract<ButtonProps['size'], 'default' | 'sm'>
}

/**
 * Offers the one step that brings the account closer to use: sign in, check the subscription, or
 * turn it on. An account that is signed in and on needs none and has just its menu. The menu
 * always holds sign-out, so an account can be removed in any state.
 */
function AccountActions({
  account: { label, state },
  canSignIn,
  checking,
  children,
  off,
  onCheckAgain,
  onSetEnabled,
  onSignIn,
  onSignOut,
  size,
}: AccountActionsProps) {
  // Keeps the alternatives below alike in size and look. Just the subscription check passes
  // isWorking, as the other actions show their progress elsewhere or need none.
  const button = (words: string, onClick: () => void, isWorking = false) => (
    <WorkingButton isWorking={isWorking} onClick={onClick} size={size} variant="outline">
      {words}
    </WorkingButton>
  )
  // The state is looked at before the switch, so an account without a subscription gets 'Check
  // again' even while it is off, and 'Turn on' appears once it is signed in.
  return (
    <>
      {state === 'signed-out'
        ? canSignIn && button('Sign in again', onSignIn)
        : state === 'no-subscription'
          ? button('Check again', onCheckAgain, checking)
          : off && button('Turn on', () => onSetEnabled(true))}
      <MoreMenu label={label} size={size === 'sm' ? 'icon-sm' : 'icon'}>
        {state === 'signed-in' && !off && <DropdownMenuItem onClick={() => onSetEnabled(false)}>Turn off</DropdownMenuItem>}
        {children}
        <SignOutItem onSignOut={onSignOut} />
      </MoreMenu>
    </>
  )
}
