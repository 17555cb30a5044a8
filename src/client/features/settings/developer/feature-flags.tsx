/*
 * Shows a switch for each known feature and saves changes through RPC. The flags come from an
 * atom, and a local copy covers the time between a click and the next flags from the atom. That
 * copy remembers which flags it was based on, so it lapses by itself when others arrive.
 */
import { useAtomValue } from 'jotai'
import { useState } from 'react'
import { FEATURE_METADATA, FEATURE_NAMES, type FeatureName } from '../../../../shared/feature-flags.ts'
import { featuresAtom } from '../../../common/base/features.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { SettingsRows, SettingsSection, SettingSwitch } from '../../../common/settings/settings-section.tsx'

/** A switch for each experiment. It changes at once, and changes back if that couldn't be saved. */
export function FeatureFlags() {
  const told = useAtomValue(featuresAtom)
  // Used until the main process sends new flags.
  const [turned, setTurned] = useState({ since: told, flags: told })
  // Compared by identity: a new object in `told` outdates the local copy, even if its contents are
  // equal.
  const flags = turned.since === told ? turned.flags : told
  const turn = (feature: FeatureName, enabled: boolean) => {
    // Built on the flags on display, so a second click keeps the first one's change while both are
    // unconfirmed.
    setTurned({ since: told, flags: { ...flags, [feature]: enabled } })
    // If new flags arrived before the failure, `since` no longer matches and this reset has no
    // visible effect.
    rpcClient.features.setEnabled.call({ enabled, feature }).catch(() => setTurned({ since: told, flags: told }))
  }
  return (
    <SettingsSection developerOnly title="Feature flags">
      <SettingsRows>
        {FEATURE_NAMES.map((feature) => {
          const { description, title } = FEATURE_METADATA[feature]
          return (
            <SettingSwitch
              anchor={`feature:${feature}`}
              help={
                <span className="line-clamp-1" title={description}>
                  {description}
                </span>
              }
              isOn={flags[feature] ?? false}
              key={feature}
              onChange={(enabled) => turn(feature, enabled)}
              title={title}
            />
          )
        })}
      </SettingsRows>
    </SettingsSection>
  )
}
