/*
 * Builds the General page of Settings in two passes, so that the first group can appear before the
 * rest is rendered. The switches in the later groups share one pattern: each reads its value from
 * the live preferences and writes through its own RPC call, without keeping a copy of the value.
 * Turning a switch therefore shows once the preferences or the pending state change.
 */
import { useDeferredValue } from 'react'
import { rpcClient } from '../../../rpc/client.ts'
import { AboutRow } from '../../updates/about-row.tsx'
import { SettingRow, SettingsRows, SettingsSection, SettingSwitch } from '../settings-section.tsx'
import { useChoice, useLivePreferences } from '../use-choice.ts'
import { ZoomStepper } from '../zoom-stepper.tsx'
import { DictationGroup } from './dictation-settings.tsx'
import { NotificationRow } from './notification-row.tsx'
import { ThemeSwitch } from './theme-switch.tsx'

/** How the app looks and behaves. Settings opens with this page: its first group comes with the frame, and the rest right after. */
export function GeneralSection() {
  // The second argument is what the first render gets: it returns false, and React then renders
  // again in the background with true. Without it the value would be true at once and all the
  // groups would be drawn in the first pass.
  const isFrameDrawn = useDeferredValue(true, false)
  return (
    <>
      <SettingsSection title="Interface">
        <SettingsRows>
          <SettingRow anchor="theme" help="Choose your preferred color scheme." title="Theme">
            <ThemeSwitch />
          </SettingRow>
          <SettingRow anchor="zoom" help="Scale the interface. Independent of web view zoom." title="Zoom">
            <ZoomStepper />
          </SettingRow>
        </SettingsRows>
      </SettingsSection>
      {isFrameDrawn && <FurtherGroups />}
    </>
  )
}

/**
 * Mounted only in the second pass, so a group that must be there from the first moment belongs in
 * `GeneralSection` instead.
 */
const FurtherGroups = () => (
  <>
    <SettingsSection title="Notifications">
      <SettingsRows>
        <NotificationRow />
      </SettingsRows>
    </SettingsSection>
    <DictationGroup />
    <SettingsSection title="Chats">
      <SettingsRows>
        <NextMessageSuggestions />
        <SharedActions />
      </SettingsRows>
    </SettingsSection>
    <SettingsSection title="About">
      <SettingsRows>
        <AboutRow />
      </SettingsRows>
    </SettingsSection>
    <SettingsSection title="Advanced">
      <SettingsRows>
        <DeveloperMode />
      </SettingsRows>
    </SettingsSection>
  </>
)

/**
 * On unless turned off: only a stored `false` shows it as off, so it also reads as on while the
 * preferences are still undefined.
 */
function NextMessageSuggestions() {
  // `useChoice` ties the switch to one preference call, and `isPending` covers that call alone, so
  // changing one switch doesn't mark the others as busy.
  const { isPending, set } = useChoice(rpcClient.preferences.setSuggestNextMessage)
  return (
    <SettingSwitch
      anchor="suggest-next-message"
      help="After each reply, Tesselwick suggests what you might say next. It adds a little to your AI usage."
      isOn={useLivePreferences()?.suggestNextMessage !== false}
      isPending={isPending}
      onChange={(enabled) => set({ enabled })}
      title="Suggest a next message"
    />
  )
}

/**
 * Also on by default, through the same `!== false` test; a changed default has to be changed here
 * too, or the switch would show the wrong state for people who never chose.
 */
function SharedActions() {
  const { isPending, set } = useChoice(rpcClient.preferences.setShareActionsWithChats)
  return (
    <SettingSwitch
      anchor="share-actions"
      help="Agents then know which files and screens you have just worked with."
      isOn={useLivePreferences()?.shareActionsWithChats !== false}
      isPending={isPending}
      onChange={(enabled) => set({ enabled })}
      title="Share what you do in the app with chats"
    />
  )
}

/**
 * The other way round from the two above: only a stored `true` shows it as on. With preferences
 * not yet loaded, `undefined === true` is false and the switch reads as off, whereas `undefined
 * !== false` makes the others read as on.
 */
function DeveloperMode() {
  const { isPending, set } = useChoice(rpcClient.preferences.setDeveloperMode)
  return (
    <SettingSwitch
      anchor="developer-mode"
      help="Shows errors in their own words, and tools for those who build on Tesselwick."
      isOn={useLivePreferences()?.developerMode === true}
      isPending={isPending}
      onChange={(enabled) => set({ enabled })}
      title="Developer mode"
    />
  )
}
