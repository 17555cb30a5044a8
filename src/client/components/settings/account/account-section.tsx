/*
 * Chooses what the account page shows: a load error, the card of whoever is logged in, or a row
 * that invites them to log in. The live user decides between these, and the platform decides
 * whether logging in is offered at all. Logging in happens in the shared login dialog, so nothing
 * is passed back here; the page changes when the live user does.
 */
import { openLogin } from '../../../atoms/login-modal.ts'
import { usePlatform } from '../../../hooks/provider-connect/use-platform.ts'
import { useLiveUser } from '../../../hooks/use-live-user.ts'
import { Button } from '../../ui/button.tsx'
import { SettingRow, SettingsRows, SettingsSection } from '../settings-section.tsx'
import { ContactErrorAlert } from './contact-error-alert.tsx'
import { UserInfoCard } from './user-info-card.tsx'

/** The person's account with the app's own platform. */
export function AccountSection() {
  // An error counts only while there is no user to show. If a later fetch fails but the earlier
  // user is still held, the card stays.
  const { data: user, isError, refetch } = useLiveUser()
  // Without accounts on the platform the row remains, but its help points to Providers and the
  // button is left out.
  const { hasAccounts } = usePlatform()
  return (
    <SettingsSection title="Account">
      {isError && !user ? (
        <ContactErrorAlert onRetry={() => void refetch()} title="Couldn’t load your account">
          Tesselwick’s servers can’t be reached right now. Check your connection and try again.
        </ContactErrorAlert>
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
            title="You’re not logged in"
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
