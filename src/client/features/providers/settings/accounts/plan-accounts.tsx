/*
 * Draws the rows for ChatGPT or Grok accounts and runs signing in, turning on or off and signing
 * out from them. The caller supplies the accounts, the sign-in flow and the functions `lineOf` and
 * `mendOf`, which fill in what differs between providers. One flow serves the whole list, so
 * `wanted` records which row started it and `isWaitingFor` gives the waiting state to that row
 * alone. Signing out takes two steps: the menu item stores an id in `leaving`, which opens the
 * shared `SignOutDialog`, and confirming there calls `signOut` with that id.
 */
import type { ChatGPTAccountStatus, ConnectResult, GrokAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { AIProviderConfigIdSchema, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { useState, type ReactNode } from 'react'
import { accountTypeOf, CONNECT_NAMES } from '../../../../common/providers/connect-providers.ts'
import type { ConnectFlow } from '../../../../common/providers/use-connect-flow.ts'
import { BrowserHandoffButton } from '../../../../common/links/browser-handoff-button.tsx'
import { showConnectToast } from '../../../../common/providers/connect-button/show-connect-toast.tsx'
import { DropdownMenuItem } from '../../../../kit/ui/dropdown-menu.tsx'
import { MoreMenu } from '../../../../kit/ui/more-menu.tsx'
import { WorkingButton } from '../../../../kit/ui/working-button.tsx'
import type { ProviderSwitch } from '../use-provider-switch.ts'
import { AccountRow } from './account-row.tsx'
import { SignOutDialog } from './sign-out-dialog.tsx'
import { SignOutItem } from './sign-out-item.tsx'

/**
 * Handed to `mendOf`, so that a provider's own button can start this list's sign-in and show its
 * waiting state without knowing `wanted`.
 */
type SignIn = {
  /** Without an account, the person chooses one in the browser. */
  connect: (accountId?: string) => void
  /** Whether the app waits for the person to sign in to this account in the browser. */
  waiting: boolean
}

type PlanAccountsProps<Account> = ProviderSwitch & {
  /** Undefined until they are known. */
  accounts: readonly Account[] | undefined
  /**
   * If false, the row for a first account isn't offered and the menus leave out "Add another
   * account". Known accounts keep their rows.
   */
  canSignIn: boolean
  flow: Pick<ConnectFlow, 'cancel' | 'phase' | 'waiting'>
  lineOf: (account: Account, off: boolean) => ReactNode
  /** The button that makes an account usable again. */
  mendOf: (account: Account, signIn: SignIn) => ReactNode
  provider: 'chatgpt' | 'grok'
  signOut: (accountId: AIProviderConfigId) => Promise<{ revoked?: boolean } | void>
  /**
   * If it resolves to undefined, `connect` shows no toast.
   */
  start: (accountId?: string) => Promise<ConnectResult | undefined>
  /** Says how to go on in the browser. */
  waitingLine: ReactNode
}

/** The person's accounts with a provider whose plans the app can use, or a button to connect the first one. */
export function PlanAccounts<Account extends ChatGPTAccountStatus | GrokAccountStatus>({
  accounts,
  canSignIn,
  flow,
  isOff,
  lineOf,
  mendOf,
  provider,
  setEnabled,
  signOut,
  start,
  waitingLine,
}: PlanAccountsProps<Account>) {
  const name = CONNECT_NAMES[provider]
  const type = accountTypeOf(provider)
  /** The account to sign in to in the browser. Undefined if the person chooses one there. */
  const [wanted, setWanted] = useState<string>()
  // The account whose sign-out is being confirmed. Undefined keeps the dialog closed.
  const [leaving, setLeaving] = useState<AIProviderConfigId>()
  const connect = async (accountId?: string) => {
    // Set before `start` is awaited, so that the right row shows the waiting state while the flow
    // runs. A call without an id clears an earlier account.
    setWanted(accountId)
    const result = await start(accountId)
    // The toast gets a callback that repeats the sign-in for the same account.
    if (result) showConnectToast(result, provider, () => void connect(accountId))
  }
  // Without an argument, this asks about a sign-in for which no account was named. While account
  // "a" is being signed in to again, `isWaitingFor('a')` is true and `isWaitingFor()` is false, so
  // no extra row for a new account appears above the list.
  const isWaitingFor = (accountId?: string) => flow.waiting && wanted === accountId
  const signInLine = flow.phase === 'checking' ? `Checking your ${name} plan` : waitingLine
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
              Continue with {name}
            </BrowserHandoffButton>
          }
          anchor={accounts?.length ? undefined : type}
          line={isWaitingFor() ? signInLine : `Pay for a ${name} plan? Use it here.`}
          name={name}
          type={type}
        />
      )}
      {accounts?.map((account, place) => {
        // Throws if the id doesn't fit the schema. The parsed id has the type that `isOff`,
        // `setEnabled` and `signOut` take.
        const id = AIProviderConfigIdSchema.parse(account.id)
        const off = isOff(id)
        const isSignedIn = account.state === 'signed-in'
        const waiting = isWaitingFor(account.id)
        return (
          <AccountRow
            actions={
              <>
                {isSignedIn
                  ? off && (
                      <WorkingButton isWorking={false} onClick={() => setEnabled(id, true)} size="sm" variant="outline">
                        Turn on
                      </WorkingButton>
                    )
                  : mendOf(account, { connect: (accountId) => void connect(accountId), waiting })}
                <MoreMenu label={account.label} size="icon-sm">
                  {isSignedIn && !off && <DropdownMenuItem onClick={() => setEnabled(id, false)}>Turn off</DropdownMenuItem>}
                  {canSignIn && (
                    <DropdownMenuItem disabled={flow.waiting} onClick={() => void connect()}>
                      Add another account
                    </DropdownMenuItem>
                  )}
                  <SignOutItem onSignOut={() => setLeaving(id)} />
                </MoreMenu>
              </>
            }
            // Links only name the kind of account, so they lead to the first one.
            anchor={place === 0 ? type : undefined}
            connection={account.id}
            key={account.id}
            line={waiting ? signInLine : lineOf(account, off)}
            name={name}
            type={type}
          />
        )
      })}
      <SignOutDialog
        name={name}
        onOpenChange={(open) => !open && setLeaving(undefined)}
        open={leaving !== undefined}
        signOut={async () => {
          // Without an account this resolves to undefined, for which `SignOutDialog` shows no
          // toast.
          if (leaving) return signOut(leaving)
        }}
      />
    </>
  )
}
