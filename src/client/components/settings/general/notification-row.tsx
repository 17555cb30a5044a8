/*
 * Draws the settings row that picks when notifications come and sends a trial one. The select
 * keeps no state of its own: it shows the mode from the live preferences, and a pick goes out
 * through `useChoice` and shows once the stored value comes back. The trial is a mutation whose
 * answer picks the toast, which may lead on to the system's settings.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { rpcClient } from '../../../rpc/client.ts'
import { Button } from '../../ui/button.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select.tsx'
import { toast } from '../../ui/toast/index.ts'
import { SettingRow } from '../settings-section.tsx'
import { useChoice, useLivePreferences } from '../use-choice.ts'

/**
 * The keys are the stored modes and the words are what is shown; the list is drawn in this order.
 */
const MODES = { unfocused: 'When I’m elsewhere', always: 'Always', never: 'Never' }

/** When the person hears that a chat is done, and a way to try whether they do. */
export function NotificationRow() {
  // Before the first answer this is 'unfocused' too, so the select has a value from the first
  // render.
  const mode = useLivePreferences()?.agentCompletionNotifications ?? 'unfocused'
  const { set } = useChoice(rpcClient.preferences.setAgentCompletionNotifications)
  // With no end to its freshness, a cached answer isn't asked for again on remount. Until it is
  // in, the toast goes without its action.
  const { data: hasSettings } = useQuery(rpcClient.notifications.hasSettings.queryOptions({ staleTime: Infinity }))
  // An answer of false and a rejected call end in the same words; only the second has a cause to
  // pass on.
  const openSettings = () =>
    void rpcClient.notifications.openSettings
      .call()
      .then((isOpen) => isOpen || toast.error('Couldn’t open the system’s settings'))
      .catch((cause: unknown) => toast.error('Couldn’t open the system’s settings', { cause }))
  const trying = useMutation(
    rpcClient.notifications.test.mutationOptions({
      // A call can succeed and still say that notifications aren't supported, so that case is told
      // apart here.
      onSuccess({ supported }) {
        if (!supported) return toast.error("This computer doesn't support notifications")
        return toast.success('Test notification sent', {
          description: 'Not seeing it? Turn on notifications for Tesselwick.',
          ...(hasSettings && { action: { label: 'Open settings', onClick: openSettings } }),
        })
      },
    }),
  )
  return (
    <SettingRow anchor="notifications" help="Get a notification when a task finishes or needs you." title="Notify when tasks finish">
      <Button disabled={trying.isPending} onClick={() => trying.mutate()} size="sm" type="button" variant="ghost">
        Test
      </Button>
      <Select onValueChange={(value) => set({ mode: value })} value={mode}>
        <SelectTrigger aria-label="Notify when tasks finish" className="w-44">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {Object.entries(MODES).map(([value, words]) => (
            <SelectItem key={value} value={value}>
              {words}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingRow>
  )
}
