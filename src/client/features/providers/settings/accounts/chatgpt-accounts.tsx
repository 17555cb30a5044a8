/*
 * Shows a row for each ChatGPT account, with its state and the actions that fit it, and a separate
 * row to connect an account. Accounts come from a live query, so sign-ins and sign-outs show up
 * here without a refetch. One browser sign-in flow serves the whole list, and the id remembered
 * when it starts decides which row shows the waiting state. Turning an account on or off goes
 * through the provider switch passed in, while signing out first asks in a dialog shared by the
 * rows.
 */
import { useQuery } from '@tanstack/react-query'
import type { ChatGPTAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { useState, type ReactNode } from 'react'
import { useChatGPTConnect } from '../../../../common/providers/connect-hooks.ts'
import { useCanSignInTo } from '../../../../common/providers/use-platform.ts'
import { planName } from '../../../../common/providers/connect-words.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { BrowserHandoffButton } from '../../../../common/links/browser-handoff-button.tsx'
import { showConnectToast } from '../../../../common/providers/connect-button/show-connect-toast.tsx'
import { CHATGPT_WAITING_LINE } from '../../../../common/providers/connect-button/waiting-line.tsx'
import { Button, type ButtonProps } from '../../../../kit/ui/button.tsx'
import { DropdownMenuItem } from '../../../../kit/ui/dropdown-menu.tsx'
import { MoreMenu } from '../../../../kit/ui/more-menu.tsx'
import type { ProviderSwitch } from '../use-provider-switch.ts'
import { AccountRow } from './account-row.tsx'
import { SignOutDialog } from './sign-out-dialog.tsx'
import { SignOutItem } from './sign-out-item.tsx'

/**
 * Stands in for the list until the first status arrives.
 */
const NONE: ChatGPTAccountStatus[] = []

/** The person's ChatGPT accounts, or a button to connect the first one. */
export function ChatGPTAccounts({ isOff, setEnabled }: ProviderSwitch) {
  // Undefined until the first status arrives, which differs from an empty list: the connect row
  // shows in both cases, but its button is disabled while the accounts are unknown.
  const accounts = useQuery(liveOptions(rpcClient.chatgptAccount.live.status)()).data?.accounts
  const flow = useChatGPTConnect()
  const canSignIn = useCanSignInTo()('chatgpt')
  /** The account to sign in to in the browser. Undefined if the person chooses one there. */
  const [wanted, setWanted] = useState<string>()
  // Kept apart from whether the dialog is open, so the chosen account remains known after the
  // dialog closes.
  const [leaving, setLeaving] = useState<ChatGPTAccountStatus>()
  const [isLeaving, setIsLeaving] = useState(false)
  // Remembers the account before the flow starts, so the waiting state appears in the right row
  // from the beginning. Without a result no toast is shown. The callback given to the toast
  // repeats the attempt for the same account.
  const connect = async (accountId?: string) => {
    setWanted(accountId)
    const result = await flow.start({ accountId })
    if (result) showConnectToast(result, 'chatgpt', () => void connect(accountId))
  }
  // True for the one row that the running flow belongs to. If a2 is wanted, it holds for a2 but
  // not for a1, nor for the connect row, which passes no id and so matches a flow without a chosen
  // account.
  const isWaitingFor = (accountId?: string) => flow.waiting && wanted === accountId
  // Disabled during any sign-in, since the rows share one flow and a second start would change
  // which row is waiting.
  const another = canSignIn && (
    <DropdownMenuItem disabled={flow.waiting} onClick={() => void connect()}>
      Add another account
    </DropdownMenuItem>
  )
  // The connect row shows when there is no account yet, and also while a sign-in without a chosen
  // account runs. So after 'Add another account' it appears above the existing accounts, to show
  // progress and offer a way to cancel. It gives up its anchor once accounts exist, because the
  // first account's row then has it.
  return (
    <>
      {((canSignIn && !accounts?.length) || isWaitingFor()) && (
        <AccountRow
          actions={
            <BrowserHandoffButton
              disabled={!accounts}
              onCancel={flow.cancel}
              onStart={() => void connect()}
              size="sm"
              variant="outline"
              waiting={isWaitingFor()}
            >
              Continue with ChatGPT
            </BrowserHandoffButton>
          }
          anchor={accounts?.length ? undefined : 'chatgpt-account'}
          line={isWaitingFor() ? waitingLine(flow.phase) : 'Pay for a ChatGPT plan? Use it here.'}
          name="ChatGPT"
          type="chatgpt-account"
        />
      )}
      {(accounts ?? NONE).map((account, place) => {
        // The switch works with the parsed id, so the same value has to be used to read and to
        // change the state.
        const id = AIProviderConfigIdSchema.parse(account.id)
        const off = isOff(id)
        return (
          <AccountRow
            actions={
              <ChatGPTAccountActions
                account={account}
                canSignIn={canSignIn}
                off={off}
                onCancelSignIn={flow.cancel}
                onSetEnabled={(enabled) => setEnabled(id, enabled)}
                onSignIn={() => void connect(account.id)}
                onSignOut={() => {
                  // Both updates land in the same render, so the dialog opens with its account
                  // already set.
                  setLeaving(account)
                  setIsLeaving(true)
                }}
                size="sm"
                waiting={isWaitingFor(account.id)}
              >
                {another}
              </ChatGPTAccountActions>
            }
            // Links only name the kind of account, so they lead to the first one.
            anchor={place === 0 ? 'chatgpt-account' : undefined}
            connection={account.id}
            key={account.id}
            line={isWaitingFor(account.id) ? waitingLine(flow.phase) : lineOf(account, off)}
            name="ChatGPT"
            type="chatgpt-account"
          />
        )
      })}
      <SignOutDialog
        name="ChatGPT"
        onOpenChange={setIsLeaving}
        open={isLeaving}
        signOut={async () => {
          // Nothing has been chosen before the first 'Sign out' click, so the guard also narrows
          // the type.
          if (leaving) return rpcClient.chatgptAccount.signOut.call({ accountId: AIProviderConfigIdSchema.parse(leaving.id) })
        }}
      />
    </>
  )
}

/**
 * The browser part is over once the plan is being checked, so the line no longer asks the person
 * to finish there.
 */
const waitingLine = (phase: ReturnType<typeof useChatGPTConnect>['phase']) =>
  phase === 'checking' ? 'Checking your ChatGPT plan' : CHATGPT_WAITING_LINE

function lineOf({ label, plan, state }: ChatGPTAccountStatus, off: boolean): string {
  // 'Turned off' is mentioned just for a signed-in account, as the other states already explain
  // why it can't be used. False is dropped by the filter below, so a signed-in account that is on
  // has no status text.
  const status = {
    'signed-out': 'Signed out',
    'plan-disabled': 'Your plan isn’t allowed here yet',
    'signed-in': off && 'Turned off',
  }[state]
  return [label, plan && planName(plan), status].filter(Boolean).join(' · ')
}

type ChatGPTAccountActionsProps = {
  account: ChatGPTAccountStatus
  /**
   * Whether sign-in to ChatGPT is available here. Without it the sign-in button is left out, but
   * the menu stays.
   */
  canSignIn: boolean
  /** Further items of its menu. */
  children?: ReactNode
  /** The link to the page that manages the plan's usage. */
  manageUsage?: ReactNode
  /**
   * Matters just for a signed-in account. Otherwise the sign-in button takes precedence.
   */
  off: boolean
  onCancelSignIn: () => void
  onSetEnabled: (enabled: boolean) => void
  onSignIn: () => void
  onSignOut: () => void
  /**
   * Limited to the sizes that have a matching icon size for the menu button.
   */
  size?: Extract<ButtonProps['size'], 'default' | 'sm'>
  /** Whether the app waits for the person to sign in to this account in the browser. */
  waiting: boolean
}

/**
 * Shows at most one main action beside the menu, by urgency: signing in, then turning the account
 * on, then the usage link if one is given. The menu is there in every state, so an account can be
 * signed out of even when its sign-in has expired or its plan isn't allowed.
 */
function ChatGPTAccountActions({
  account: { label, state },
  canSignIn,
  children,
  manageUsage,
  off,
  onCancelSignIn,
  onSetEnabled,
  onSignIn,
  onSignOut,
  size,
  waiting,
}: ChatGPTAccountActionsProps) {
  // 'plan-disabled' counts as not signed in, because allowing the plan goes through the same
  // browser flow as signing in again. Just the button's words differ.
  const isSignedIn = state === 'signed-in'
  return (
    <>
      {!isSignedIn ? (
        canSignIn && (
          <BrowserHandoffButton onCancel={onCancelSignIn} onStart={onSignIn} size={size} variant="outline" waiting={waiting}>
            {state === 'plan-disabled' ? 'Allow plan use' : 'Sign in again'}
          </BrowserHandoffButton>
        )
      ) : off ? (
        <Button onClick={() => onSetEnabled(true)} size={size} type="button" variant="outline">
          Turn on
        </Button>
      ) : (
        manageUsage
      )}
      <MoreMenu label={label} size={size === 'sm' ? 'icon-sm' : 'icon'}>
        {isSignedIn && !off && <DropdownMenuItem onClick={() => onSetEnabled(false)}>Turn off</DropdownMenuItem>}
        {children}
        <SignOutItem onSignOut={onSignOut} />
      </MoreMenu>
    </>
  )
}
