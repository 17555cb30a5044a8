/*
 * Shows the logged-in person's picture, name and email beside the log-out button. It reads the
 * live user itself instead of taking it as a prop, so it disappears on its own once that user is
 * gone.
 */
import { useLiveUser } from '../../../hooks/use-live-user.ts'
import { UserAvatar } from '../../user-avatar.tsx'
import { settingAnchor } from '../setting-anchor.ts'
import { SettingsRows } from '../settings-section.tsx'
import { LogOutButton } from './log-out-button.tsx'

/** Who is logged in to the app's own account, and the way out; nothing while nobody is. */
export function UserInfoCard() {
  const { data: user } = useLiveUser()
  // A user object without an id counts as nobody, the same test by which `AccountSection` picks
  // this card.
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
