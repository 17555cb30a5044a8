/*
 * Draws one row for three states in which notifications don't reach the screen. The state picks
 * the help line and what the single button does: 'not-asked' calls `onAllow`, while 'off' and
 * 'quiet' call `onOpenSettings`. The parent does the work behind both and reports it through
 * `isPending`.
 */
import { Bell } from 'lucide-react'
import { WorkingButton } from '../../working-button.tsx'
import { SettingRow } from '../settings-section.tsx'

/**
 * These keys are also the type of `state`. A state added here gets the button to System Settings
 * unless the checks on 'not-asked' are changed too.
 */
const LINES = {
  'not-asked': 'Get a notification when a task finishes or needs you.',
  off: 'Notifications are off in System Settings.',
  quiet: 'Banners are off in System Settings, so nothing shows on screen.',
}

type NotificationsPermissionProps = {
  /** `quiet`: the system keeps them in its list without showing them. */
  state: keyof typeof LINES
  isPending: boolean
  onAllow: () => void
  onOpenSettings: () => void
}

/** What keeps notifications from the person's screen, and the way to change that. */
export const NotificationsPermission = ({ isPending, onAllow, onOpenSettings, state }: NotificationsPermissionProps) => (
  <SettingRow
    anchor="notifications"
    help={LINES[state]}
    mark={
      <span aria-hidden className="grid size-9 shrink-0 place-items-center rounded-md bg-brand-soft text-brand-ink">
        <Bell size={18} />
      </span>
    }
    title="Notify when tasks finish"
  >
    <WorkingButton
      className="rounded-full"
      isWorking={isPending}
      onClick={state === 'not-asked' ? onAllow : onOpenSettings}
      size="sm"
      variant={state === 'not-asked' ? 'brand' : 'outline'}
    >
      {state === 'not-asked' ? 'Allow' : 'Open System Settings'}
    </WorkingButton>
  </SettingRow>
)
