/*
 * Lays out the developer part of Settings: a Services group, the experiment switches, and a
 * storage row that appears on Linux. The release channel is read from the live preferences and
 * written through an RPC mutation, so the select keeps no copy of its own. The storage row turns
 * the answer to one query into a title and a sentence.
 */
import { useQuery } from '@tanstack/react-query'
import { isLinux } from '../../../../shared/os-conventions.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../kit/ui/select.tsx'
import { SettingRow, SettingsRows, SettingsSection } from '../../../common/settings/settings-section.tsx'
import { useChoice, useLivePreferences } from '../../../common/base/use-choice.ts'
import { FeatureFlags } from './feature-flags.tsx'
import { PlatformApiServerSetting } from './platform-api-server-setting.tsx'

/** Settings for people who build and test the app. */
export const DeveloperSection = () => (
  <>
    <SettingsSection developerOnly title="Services">
      <SettingsRows>
        <PlatformApiServerSetting />
        <ReleaseChannel />
      </SettingsRows>
    </SettingsSection>
    <FeatureFlags />
    <DebugSection />
  </>
)

/**
 * The keys are the select's values and the order here is the order in the list. `default` stands
 * for an unset preference.
 */
const CHANNELS = { default: 'Default', stable: 'Stable', beta: 'Beta', nightly: 'Nightly' }

function ReleaseChannel() {
  // Falls back to `default` while preferences are loading or no channel is set, so the select has
  // a value from the start.
  const channel = useLivePreferences()?.releaseChannel ?? 'default'
  // Picking Beta sends `{ channel: 'beta' }`. Picking Default sends `{ channel: undefined }`,
  // because `default` is a value of this list and not a channel to save.
  const { set } = useChoice(rpcClient.preferences.setReleaseChannel)
  return (
    <SettingRow anchor="release-channel" help="Which releases this computer gets.">
      <Select onValueChange={(value) => set({ channel: value === 'default' ? undefined : value })} value={channel}>
        <SelectTrigger aria-label="Release channel" className="w-44" size="sm">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {Object.entries(CHANNELS).map(([value, words]) => (
            <SelectItem key={value} value={value}>
              {words}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingRow>
  )
}

/** Linux has no standard keyring, so whether keys can be stored depends on what is running. */
const DebugSection = () =>
  isLinux() && (
    <SettingsSection developerOnly title="Secure storage">
      <SettingsRows>
        <SafeStorage />
      </SettingsRows>
    </SettingsSection>
  )

function SafeStorage() {
  const { data: why } = useQuery(rpcClient.providerConfig.whyKeysAreNotSaved.queryOptions())
  // `undefined` means that no answer has arrived, and `null` that nothing prevents saving. A text
  // is the reason itself and also changes the title to "No keyring".
  const state = why === undefined ? 'Asking the keyring…' : (why ?? 'Keys and sign-ins are encrypted with this computer’s keyring.')
  return <SettingRow help={state} title={why ? 'No keyring' : 'Keyring'} />
}
