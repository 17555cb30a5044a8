/*
 * Shows either the dictation choices or a card about microphone access, depending on the access
 * status the main process reports. The status is asked again when the window's focus changes and
 * after a permission request, so the card gives way to the choices without reopening Settings. The
 * choices are saved through RPC and read back from the live preferences. The device list comes
 * from the browser's media API and is listed again when a device is plugged in or removed.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { useEffect, useRef } from 'react'
import type { MicrophoneAccess } from '../../../../../main/platform/dictation/microphone.ts'
import { usePlatform } from '../../../common/providers/use-platform.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { microphoneName, pickableInputs, resolveMicrophone } from '../../chat/dictation/session/microphone.ts'
import { openMicrophoneSettings, reopenApp, SETTINGS_LABEL } from '../../chat/dictation/session/notices.ts'
import { StateArrival } from '../../../kit/ui/state-arrival.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../kit/ui/select.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { WorkingButton } from '../../../kit/ui/working-button.tsx'
import { SettingRow, SettingsRows, SettingsSection, SettingSwitch } from '../../../common/settings/settings-section.tsx'
import { useChoice, useLivePreferences } from '../../../common/base/use-choice.ts'

/** The dictation settings. Only shown if this build has a platform for speech. */
export const DictationGroup = () =>
  usePlatform().hasAccounts && (
    <SettingsSection title="Dictation">
      <DictationSettings />
    </SettingsSection>
  )

/**
 * The states that get a card. The two excluded ones lead to the choices instead.
 */
type CardState = Exclude<MicrophoneAccess, 'granted' | 'unsupported'>

/** The choices for dictation, or the reason why the app can't use the microphone. */
function DictationSettings() {
  const { data: access, refetch } = useQuery(rpcClient.dictation.access.status.queryOptions())
  // Access can be changed in the system's settings, outside the app, so a change of focus is the
  // cue to ask again.
  const focus = useQuery(liveOptions(rpcClient.utils.events.windowFocusChanged)()).data
  const seen = useRef(focus)
  useEffect(() => {
    // Skips the run on mount, when the query is already fetching by itself.
    if (seen.current === focus) return
    seen.current = focus
    void refetch()
  }, [focus, refetch])
  // Undefined has two meanings here, allowed or not known yet, so the code below also checks
  // `access`. Until the status is known, nothing is shown.
  const card = access === 'granted' || access === 'unsupported' ? undefined : access
  return (
    <StateArrival state={access && (card ?? 'allowed')}>
      {access && (card ? <MicrophoneAccessCard onAnswered={() => void refetch()} state={card} /> : <DictationChoices />)}
    </StateArrival>
  )
}

const CLOSED = `${APP_NAME} can’t use the microphone`
/**
 * A state without `button` gets a card with text alone.
 */
const ACCESS: Readonly<Record<CardState, { title: string; help: string; button?: string }>> = {
  'not-determined': { title: `Let ${APP_NAME} use the microphone`, help: 'It listens only while you dictate.', button: 'Allow' },
  denied: { title: CLOSED, help: 'It is turned off in the system’s settings.', button: SETTINGS_LABEL },
  restricted: { title: CLOSED, help: 'Whoever manages this computer has turned it off.' },
  reopen: { title: `Reopen ${APP_NAME} to use the microphone`, help: 'What you allowed takes effect when it reopens.', button: 'Reopen' },
}

function MicrophoneAccessCard({ onAnswered, state }: { onAnswered: () => void; state: CardState }) {
  // `onSettled` runs after success and failure alike, so the status is read again in both cases.
  const asking = useMutation(
    rpcClient.dictation.access.request.mutationOptions({
      onError: (cause) => toast.error('Couldn’t ask for the microphone', { cause }),
      onSettled: onAnswered,
    }),
  )
  const { button, help, title } = ACCESS[state]
  // Picks the handler for the current state. `restricted` has an empty one because its card has no
  // button, yet the lookup needs an entry for each state.
  const press = { 'not-determined': () => asking.mutate(undefined), denied: openMicrophoneSettings, restricted() {}, reopen: reopenApp }[
    state
  ]
  return (
    <SettingsRows>
      <SettingRow anchor="dictation-microphone" help={help} title={title}>
        {button && (
          <WorkingButton isWorking={asking.isPending} onClick={press} size="sm" variant={state === 'not-determined' ? 'brand' : 'outline'}>
            {button}
          </WorkingButton>
        )}
      </SettingRow>
    </SettingsRows>
  )
}

/**
 * The select's value for the system default. It stands for having no saved microphone.
 */
const DEFAULT = 'default'

function DictationChoices() {
  const preferences = useLivePreferences()
  const devices = useInputDevices()
  const microphone = useChoice(rpcClient.dictation.setMicrophone)
  const sounds = useChoice(rpcClient.dictation.setSounds)
  const chosen = preferences?.dictationMicrophone
  // Until the devices are known, the list counts as empty, so a saved microphone may look missing
  // for a moment.
  const { deviceId = DEFAULT, missing } = resolveMicrophone(chosen, devices ?? [])
  // A saved microphone that isn't connected keeps its own item in the select, named by its saved
  // label. The help text says so only once `devices` is known, which avoids a false notice while
  // loading.
  const isAway = chosen !== undefined && missing
  return (
    <SettingsRows>
      <SettingRow
        anchor="dictation-microphone"
        help={isAway && devices ? 'It isn’t connected right now. The system default is used until it is.' : 'Used when you dictate.'}
        title="Microphone"
      >
        <Select
          onValueChange={(id) => {
            // Picking a listed microphone saves its id and label; the label is what names it while
            // it is away. For the system default no device is found, so `microphone: undefined` is
            // sent. The item of an absent microphone matches neither case and changes nothing.
            const device = devices?.find((each) => each.deviceId === id)
            if (device || id === DEFAULT) microphone.set({ microphone: device && { deviceId: id, label: device.label } })
          }}
          value={isAway ? chosen.deviceId : deviceId}
        >
          <SelectTrigger aria-label="Microphone" className="w-56" size="sm">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            <SelectItem value={DEFAULT}>System default</SelectItem>
            {isAway && <SelectItem value={chosen.deviceId}>{microphoneName(chosen.label)}</SelectItem>}
            {devices?.map((device) => (
              <SelectItem key={device.deviceId} value={device.deviceId}>
                {microphoneName(device.label)}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </SettingRow>
      <SettingSwitch
        anchor="dictation-sounds"
        help="A short sound as the microphone opens and closes."
        isOn={preferences?.dictationSounds !== false}
        isPending={sounds.isPending}
        onChange={(on) => sounds.set({ on })}
      />
    </SettingsRows>
  )
}

/**
 * Shared by the query and the `devicechange` listener. If they differed, plugging in a microphone
 * would not refresh the list.
 */
const QUERY_KEY = ['dictation', 'input-devices']

/** The microphones that the system lists, kept up to date. Undefined until they are known. */
function useInputDevices(): readonly MediaDeviceInfo[] | undefined {
  const client = useQueryClient()
  useEffect(() => {
    const { mediaDevices } = navigator
    // Marks the list as stale, which makes the mounted query run again.
    const listAgain = () => void client.invalidateQueries({ queryKey: QUERY_KEY })
    mediaDevices.addEventListener('devicechange', listAgain)
    // Removal works only with the same function object that was added.
    return () => mediaDevices.removeEventListener('devicechange', listAgain)
  }, [client])
  return useQuery({
    queryKey: QUERY_KEY,
    // The system lists outputs and cameras too, so the result goes through `pickableInputs` first.
    queryFn: async () => pickableInputs(await navigator.mediaDevices.enumerateDevices()),
    // These are native objects, which can't be compared by structure.
    structuralSharing: false,
  }).data
}
