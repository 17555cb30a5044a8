/*
 * Shows the single Claude account as one row, with its status, sign-in, on/off switch, sign-out
 * and plan usage. The connect flow supplies both the account's status and the progress of a
 * sign-in, and the row picks its buttons and text from the two together. Usage is queried
 * separately, once the account is signed in. The code field for signing in on another device
 * appears below the line when the flow takes a code.
 */
import { useQuery } from '@tanstack/react-query'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { useId, useState } from 'react'
import type { UsageWindow } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useClaudeConnect } from '../../../../common/providers/connect-hooks.ts'
import { useCanSignInTo } from '../../../../common/providers/use-platform.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { BrowserHandoffButton } from '../../../../common/links/browser-handoff-button.tsx'
import { takesClaudeCode } from '../../../../common/providers/connect-button/connect-button.tsx'
import { ClaudeSignInCode } from '../../../../common/providers/connect-button/claude-sign-in-code.tsx'
import { showConnectToast } from '../../../../common/providers/connect-button/show-connect-toast.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { DropdownMenuItem } from '../../../../kit/ui/dropdown-menu.tsx'
import { MoreMenu } from '../../../../kit/ui/more-menu.tsx'
import type { ProviderSwitch } from '../use-provider-switch.ts'
import { AccountRow } from './account-row.tsx'
import { describe } from './claude-status-line.ts'
import { SignOutDialog } from './sign-out-dialog.tsx'
import { SignOutItem } from './sign-out-item.tsx'
import { displayLocale } from '../../../../kit/tools/display-locale.ts'
import { momentOf } from '../../../../common/providers/when-phrase.ts'
import { Progress } from '../../../../kit/ui/progress.tsx'

/** There is only one Claude account, so the id of its connection is fixed. */
const CONNECTION = AIProviderConfigIdSchema.parse('claude-account')
/**
 * Usage fetched within the last minute is reused when the settings are opened again.
 */
const USAGE_STALE_MS = 60_000

/** The Claude account, which Claude Code signs in to, with the usage of its plan. */
export function ClaudeAccount({ isOff, setEnabled }: ProviderSwitch) {
  const flow = useClaudeConnect()
  const { status } = flow
  // False as well while the status is still unknown, so the row then offers 'Continue with
  // Claude'.
  const isSignedIn = status?.kind === 'signed-in'
  // Disabling the query doesn't clear what it has cached, which is why the rendering below checks
  // isSignedIn again before it shows usage.
  const usage = useQuery(rpcClient.claudeAccount.usage.queryOptions({ enabled: isSignedIn, staleTime: USAGE_STALE_MS })).data
  const [isLeaving, setIsLeaving] = useState(false)
  // The toast gets this same function, so a failed attempt can be repeated from there. Without a
  // result nothing is shown.
  const connect = async () => {
    const result = await flow.start()
    if (result) showConnectToast(result, 'claude', () => void connect())
  }
  const off = isOff(CONNECTION)
  // useCanSignInTo is a hook too, so it and the hooks above have to run on every render. An early
  // return is possible from here on, but no hook may follow it.
  if (!useCanSignInTo()('claude')) return null
  // The status can turn to signed in while the flow still checks the plan. The waiting button
  // therefore stays until the flow ends, and the menu appears after that, so the two never show
  // together.
  return (
    <AccountRow
      actions={
        <>
          {(!isSignedIn || flow.waiting) && (
            <BrowserHandoffButton onCancel={flow.cancel} onStart={() => void connect()} size="sm" variant="outline" waiting={flow.waiting}>
              Continue with Claude
            </BrowserHandoffButton>
          )}
          {isSignedIn && !flow.waiting && (
            <>
              {off && (
                <Button onClick={() => setEnabled(CONNECTION, true)} size="sm" type="button" variant="outline">
                  Turn on
                </Button>
              )}
              <MoreMenu label="Claude" size="icon-sm">
                {!off && <DropdownMenuItem onClick={() => setEnabled(CONNECTION, false)}>Turn off</DropdownMenuItem>}
                <SignOutItem onSignOut={() => setIsLeaving(true)} />
              </MoreMenu>
            </>
          )}
        </>
      }
      anchor="claude-account"
      connection={CONNECTION}
      line={flow.phase === 'checking' ? 'Checking your Claude plan' : status && describe(status)}
      name="Claude"
      type="claude-account"
    >
      {takesClaudeCode(flow) && <ClaudeSignInCode link={status?.signInLink} />}
      {isSignedIn && !off && usage && usage.length > 0 && (
        <div className="grid gap-2.5 pl-8">
          {usage.map((window) => (
            <UsageWindowRow key={window.label} window={window} />
          ))}
        </div>
      )}
      <SignOutDialog
        name="Claude"
        onOpenChange={setIsLeaving}
        open={isLeaving}
        signOut={async () => {
          // The call answers with the status that results. If that is still signed in, the
          // sign-out had no effect, and throwing makes the promise given to the dialog fail
          // instead of passing for success.
          const { kind } = await rpcClient.claudeAccount.signOut.call()
          if (kind === 'signed-in') throw new Error('Claude Code is still signed in')
        }}
      />
    </AccountRow>
  )
}

/**
 * Created once, as building a formatter costs far more than using it.
 */
const day = new Intl.DateTimeFormat(displayLocale, { day: 'numeric', month: 'short' })
/**
 * Uses the 12-hour clock whatever the locale prefers.
 */
const clock = new Intl.DateTimeFormat(displayLocale, { hour: 'numeric', hour12: true, minute: '2-digit' })

/** How much of a plan is used in one of the periods by which it is measured. */
function UsageWindowRow({ window: { label, resetsAt, used } }: { window: UsageWindow }) {
  // Gives the progress bar the visible label as its accessible name. A generated id keeps the rows
  // of several windows apart.
  const labelId = useId()
  // Without a usable reset time the last line is left out. The text rounds the share while the bar
  // takes it as it is: 99.6 reads '100% used' next to a bar at 99.6.
  const resets = momentOf(resetsAt)
  return (
    <div className="grid gap-1 text-xs">
      <div className="flex justify-between gap-2">
        <span id={labelId}>{label} usage</span>
        <span className="text-muted-foreground tabular-nums">{Math.round(used)}% used</span>
      </div>
      <Progress aria-labelledby={labelId} className="h-1.5" value={used} />
      {resets && (
        <p className="text-muted-foreground">
          Resets {day.format(resets)} at {clock.format(resets)}
        </p>
      )}
    </div>
  )
}
