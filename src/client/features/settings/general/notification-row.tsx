/*
 * Shows one of two rows, depending on the system's permission for notifications. If the permission
 * keeps them from being seen, the row explains this and offers to ask or to open the system's
 * settings; otherwise it offers the choice of when to notify and a test. The permission is read
 * again after a request and when the window regains focus, which is how one row replaces the
 * other.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { Bell } from 'lucide-react'
import { NOTIFICATION_MODES } from '../../../../shared/notification-modes.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../kit/ui/select.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { WorkingButton } from '../../../kit/ui/working-button.tsx'
import { SettingRow } from '../../../common/settings/settings-section.tsx'
import { useChoice, useLivePreferences } from '../../../common/base/use-choice.ts'

/** Permission states in which the person doesn't see any notifications. */
const HELD_BACK = { denied: 'off', 'not-asked': 'not-asked', provisional: 'quiet' } as const

/** When to notify the person that a chat is done, with a way to test it. */
export function NotificationRow() {
  // Stands in while preferences are loading and when no mode has been chosen.
  const mode = useLivePreferences()?.agentCompletionNotifications ?? 'unfocused'
  const { set } = useChoice(rpcClient.preferences.setAgentCompletionNotifications)
  const permission = useQuery({
    ...rpcClient.notifications.status.queryOptions(),
    // The person may have changed the system's settings meanwhile.
    refetchOnWindowFocus: 'always',
  })
  const asking = useMutation(
    rpcClient.notifications.request.mutationOptions({
      onError: (cause) => toast.error('Couldn’t turn on notifications', { cause }),
      // A request can succeed as a call and still carry an error in its result, which `onError`
      // doesn't see.
      onSuccess: ({ error }) => error !== undefined && toast.error('Couldn’t turn on notifications', { description: error }),
      // Runs after either outcome. If permission was granted, the new status swaps the explanation
      // for the select.
      onSettled: () => permission.refetch(),
    }),
  )
  // Asked once and kept, as the answer isn't expected to change while the app runs.
  const { data: hasSettings } = useQuery(rpcClient.notifications.hasSettings.queryOptions({ staleTime: Infinity }))
  // Fails in two ways, each with a toast: the call answers `false`, or it rejects. The rejection
  // also passes its cause on.
  const openSettings = () =>
    void rpcClient.notifications.openSettings
      .call()
      .then((isOpen) => isOpen || toast.error('Couldn’t open the system’s settings'))
      .catch((cause: unknown) => toast.error('Couldn’t open the system’s settings', { cause }))
  const trying = useMutation(
    rpcClient.notifications.test.mutationOptions({
      onSuccess({ supported, why }) {
        // An unsupported test is a normal answer, not a thrown error, so it is handled here.
        // Without a reason in `why`, a general sentence is used.
        if (!supported) return toast.error('Couldn’t show a notification', { description: why ?? 'This computer doesn’t support them.' })
        return toast.success('Test notification sent', {
          description: 'Not seeing it? Turn on notifications for Tesselwick.',
          ...(hasSettings && { action: { label: 'Open settings', onClick: openSettings } }),
        })
      },
    }),
  )
  // Any other status, including `undefined` while loading, falls through to the normal row, so the
  // explanation doesn't flash up before the answer is known. As an example, `provisional` becomes
  // `quiet` through `HELD_BACK`, which selects the line about banners and the button that opens
  // the system's settings.
  const status = permission.data
  if (status === 'denied' || status === 'not-asked' || status === 'provisional')
    return (
      <NotificationsPermission
        isPending={asking.isPending}
        onAllow={() => asking.mutate(undefined)}
        onOpenSettings={openSettings}
        state={HELD_BACK[status]}
      />
    )
  return (
    <SettingRow anchor="notifications" help="Get a notification when a task finishes or needs you.">
      <WorkingButton isWorking={trying.isPending} onClick={() => trying.mutate()} size="sm" variant="ghost">
        Test
      </WorkingButton>
      <Select onValueChange={(value) => set({ mode: value })} value={mode}>
        <SelectTrigger aria-label="Notify when tasks finish" className="w-44" size="sm">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {Object.entries(NOTIFICATION_MODES).map(([value, words]) => (
            <SelectItem key={value} value={value}>
              {words}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingRow>
  )
}

/**
 * Help texts by state. The keys must cover the values of `HELD_BACK`, since `state` is typed by
 * them.
 */
const LINES = {
  'not-asked': 'Get a notification when a task finishes or needs you.',
  off: 'Notifications are off in System Settings.',
  quiet: 'Banners are off in System Settings, so nothing shows on screen.',
}

type NotificationsPermissionProps = {
  /** `quiet`: notifications only appear in the system's list. */
  state: keyof typeof LINES
  /**
   * Concerns the permission request. Opening the system's settings doesn't set it.
   */
  isPending: boolean
  onAllow: () => void
  onOpenSettings: () => void
}

/** Explains why no notifications appear, and how to change that. */
const NotificationsPermission = ({ isPending, onAllow, onOpenSettings, state }: NotificationsPermissionProps) => (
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
