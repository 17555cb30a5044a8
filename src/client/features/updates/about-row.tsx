/*
 * Shows the running version in Settings, with a sentence and a control for its update. One status
 * feeds both: `standing` turns it into words and `UpdateControl` into a button, so a new status
 * type needs a look at the two switches. The button starts a check or the install, and the new
 * status then comes back through the hook. The release notes open in a tab, outside Settings.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { useSetAtom } from 'jotai'
import { useContext } from 'react'
import { SCREEN_ROUTES } from '../../../shared/screen-routes.ts'
import type { UpdateStatus } from '../../../shared/updates.ts'
import { settingsModalAtom } from '../../common/modals/settings-modal.ts'
import { usePlatform } from '../../common/providers/use-platform.ts'
import { useDeveloperMode } from '../../common/base/use-developer-mode.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { ExternalLink } from '../../common/links/external-link.tsx'
import { SettingRow } from '../../common/settings/settings-section.tsx'
import { Button } from '../../kit/ui/button.tsx'
import { Spinner } from '../../kit/ui/spinner.tsx'
import { useInstallAsksForPassword, useRestartToUpdate } from './use-install-update.ts'
import { WorkingButton } from '../../kit/ui/working-button.tsx'
import { WindowContext } from '../../common/tabs/context.ts'
import { useCheckForUpdates } from './check-for-updates.tsx'
import { useHasReleaseNotes } from './release-notes/releases.ts'
import { useUpdateStatus } from './use-update-status.ts'

/** The app's version, what is new in it, and where its update stands. */
export function AboutRow() {
  // The version can't change while the app runs, so the answer never goes stale. Until it arrives,
  // the title is the name alone.
  const { data: version } = useQuery(rpcClient.utils.appVersion.queryOptions({ staleTime: Infinity }))
  const asksForPassword = useInstallAsksForPassword()
  const status = useUpdateStatus()
  return (
    <SettingRow
      anchor="version"
      help={<span role="status">{standing(status, asksForPassword)}</span>}
      title={version ? `${APP_NAME} ${version}` : APP_NAME}
    >
      <ReleaseNotesButton />
      <UpdateControl status={status} />
    </SettingRow>
  )
}

/**
 * The sentence below the title, which is announced when it changes because it sits in a status
 * role.
 */
function standing(status: UpdateStatus | undefined, asksForPassword: boolean): string {
  switch (status?.type) {
    case 'downloaded': {
      // With version 2.1.0 and a password this gives "Version 2.1.0 is ready to install. Your
      // computer asks for your password first."
      const ready = status.version ? `Version ${status.version} is ready to install.` : 'An update is ready to install.'
      return asksForPassword ? `${ready} Your computer asks for your password first.` : ready
    }
    case 'error':
      return status.message ?? 'The update failed.'
    case 'inactive':
      return 'This version doesn’t update itself.'
    case 'not-available':
      return 'You’re on the newest version.'
    // Also covers a status that isn't known yet, and the busy and canceled ones, where the button
    // tells what is going on.
    default:
      return 'The version that runs on this computer.'
  }
}

/** Opens the release notes and closes Settings. */
function ReleaseNotesButton() {
  // The app's window from the context, which hides the global `window` inside this component.
  const window = useContext(WindowContext)
  const setSettings = useSetAtom(settingsModalAtom)
  const hasNotes = useHasReleaseNotes()
  // Stands after the hooks, which must run on every render. Without a window there is nowhere to
  // open the notes.
  if (!window || !hasNotes) return null
  const open = () => {
    setSettings(null)
    window.openScreen(SCREEN_ROUTES.releaseNotes, { newTab: true })
  }
  return (
    <Button onClick={open} size="sm" type="button" variant="ghost">
      What’s new
    </Button>
  )
}

/**
 * Has a word for each status that shares the busy case below; a status added there needs one here
 * to compile.
 */
const WAITING = { available: 'Preparing', checking: 'Checking', downloading: 'Downloading' } as const

/**
 * Picks the control for a status. A restart comes before everything else, then the status decides.
 */
function UpdateControl({ status }: { status: UpdateStatus | undefined }) {
  const { restart, restarting } = useRestartToUpdate(status?.type)
  // A pending check marks the button as working but adds no spinner; that comes with a busy
  // status.
  const { isPending, mutate } = useCheckForUpdates()
  const isDeveloperMode = useDeveloperMode()
  const { website } = usePlatform()
  // The same button for every state, so that it keeps the focus.
  const button = (words: string, isBusy: boolean) => (
    <WorkingButton isWorking={isBusy || isPending} onClick={() => mutate(undefined)} size="sm" variant="outline">
      {isBusy && <Spinner delay={0} />}
      {words}
    </WorkingButton>
  )
  const check = (words: string) => button(words, false)
  const busy = (words: string) => button(`${words}...`, true)
  // Tested before the switch, because the status can still be 'downloaded' when the restart
  // begins, and "Install now" would show again.
  if (restarting || status?.type === 'installing') return busy('Restarting')
  switch (status?.type) {
    case 'available':
    case 'checking':
    case 'downloading':
      return busy(WAITING[status.type])
    case 'canceled':
      return check('Try again')
    // The one state whose button restarts the app instead of looking for updates.
    case 'downloaded':
      return (
        <Button onClick={() => void restart()} size="sm" type="button" variant="brand">
          Install now
        </Button>
      )
    // The manual download needs a website, so a build without one offers just the retry.
    case 'error':
      return (
        <>
          {website && (
            <Button asChild size="sm" variant="ghost">
              <ExternalLink addReferral={false} href={`${website}/download?ref=ostrel-settings-error`}>
                Download manually
              </ExternalLink>
            </Button>
          )}
          {check('Try again')}
        </>
      )
    // Such a build has nothing to check, so the control stays empty outside developer mode.
    case 'inactive':
      return isDeveloperMode && <TestDownload />
    // Reached for 'not-available' and for a status that isn't known yet.
    default:
      return check('Check for updates')
  }
}

/**
 * A component of its own, so that its mutation exists only while the button is shown.
 */
function TestDownload() {
  const { isPending, mutate } = useMutation(rpcClient.updates.testDownload.mutationOptions())
  return (
    <Button className="text-developer" disabled={isPending} onClick={() => mutate(undefined)} size="sm" type="button" variant="outline">
      Test download
    </Button>
  )
}
