/*
 * Shows one of three views: an alert if the user couldn't be loaded, a card for the logged-in
 * user, or a row that offers logging in where the platform has accounts. The choice combines the
 * live user with whether a login token exists, because a failed load alone doesn't tell if someone
 * is logged in. Logging out is offered from both the alert and the card through the same button,
 * which asks first. Nothing is updated by hand afterwards; the views follow the live queries.
 */
import { useQuery } from '@tanstack/react-query'
import { openLogin } from '../../../common/modals/login-modal.ts'
import { usePlatform } from '../../../common/providers/use-platform.ts'
import { useLiveUser } from '../../../common/base/use-live-user.ts'
import { Button, type ButtonProps } from '../../../kit/ui/button.tsx'
import { SettingRow, SettingsRows, SettingsSection } from '../../../common/settings/settings-section.tsx'
import { ContactErrorAlert } from './contact-error-alert.tsx'
import { UserAvatar } from '../../../common/base/user-avatar.tsx'
import { settingAnchor } from '../../../common/settings/setting-anchor.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { ConfirmDialog } from '../../../kit/ui/confirm-dialog.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'

/** The person's account with the app's own platform. */
export function AccountSection() {
  // If a load fails but an earlier user is still at hand, the card stays and the alert isn't
  // shown.
  const { data: user, isError, refetch } = useLiveUser()
  const { hasAccounts } = usePlatform()
  // Undefined until it is known. The alert tests for `!== false`, so an unknown state still counts
  // as possibly logged in. Once it is false, a failed load no longer matters and the last view is
  // shown.
  const isLoggedIn = useQuery(liveOptions(rpcClient.auth.live.hasToken)()).data
  return (
    <SettingsSection title="Account">
      {isError && !user && isLoggedIn !== false ? (
        <>
          <ContactErrorAlert onRetry={() => void refetch()} title="Couldn’t load your account">
            Tesselwick’s servers can’t be reached right now. Check your connection and try again.
          </ContactErrorAlert>
          {/* Works without a connection, for example before the computer is given away. */}
          <LogOutButton className="justify-self-start" size="sm" variant="outline" />
        </>
      ) : user?.id ? (
        <UserInfoCard />
      ) : (
        <SettingsRows>
          <SettingRow
            anchor="account"
            help={
              hasAccounts
                ? 'A free account adds dictation, web search and more models.'
                : 'This version of Tesselwick has no accounts of its own. Your models come from your own plans and keys, under Providers.'
            }
            title={hasAccounts ? 'You’re not logged in' : 'You don’t need an account'}
          >
            {hasAccounts && (
              <Button onClick={() => openLogin({ tesselwickOnly: true })} size="sm" type="button" variant="brand">
                Log in
              </Button>
            )}
          </SettingRow>
        </SettingsRows>
      )}
    </SettingsSection>
  )
}

/** Who is logged in to the app's own account, and the way out; nothing while nobody is. */
function UserInfoCard() {
  // Reads the live user itself instead of taking a prop, so the card follows changes to the name
  // or email.
  const { data: user } = useLiveUser()
  // Also narrows the type, so that the code below can use `user` without checks.
  if (!user?.id) return null
  return (
    <SettingsRows>
      <div className="flex min-h-14 flex-wrap items-center gap-3 rounded-xl px-3.5 py-2.5" {...settingAnchor('account')}>
        <UserAvatar className="size-9" user={user} />
        <div className="min-w-0 flex-[1_1_10rem]">
          <p className="truncate font-medium">{user.name}</p>
          <p className="truncate text-xs text-muted-foreground">{user.email}</p>
        </div>
        <LogOutButton size="sm" variant="outline" />
      </div>
    </SettingsRows>
  )
}

/** Asks for confirmation, because chats that use the app's own models will need another one. */
function LogOutButton(look: Pick<ButtonProps, 'className' | 'size' | 'variant'>) {
  // Returns nothing to wait for, so the outcome is told here: a failure appears as a toast, while
  // success has no message of its own.
  const logOut = () =>
    void rpcClient.auth.signOut.call().catch((cause: unknown) => toast.error('Couldn’t log out', { description: reasonOf(cause), cause }))
  // Unlike `SignOutDialog`, this passes a trigger and no `open` state, so no state is kept here.
  // The caller's look applies to the trigger, not to the dialog's own buttons.
  return (
    <ConfirmDialog
      action="Log out"
      description="Chats on Tesselwick’s models will need another model until you log in again."
      onConfirm={logOut}
      title="Log out of Tesselwick?"
      trigger={
        <Button {...look} type="button">
          Log out
        </Button>
      }
    />
  )
}
