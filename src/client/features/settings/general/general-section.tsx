/*
 * Builds the General page of Settings from small rows, most of which own one preference. Such a
 * row reads its value from the live preferences and writes it with `useChoice`, so it holds no
 * state of its own and shows what is stored. The rows differ in what an unset preference means:
 * some count as on, others as off. The groups below Interface are held back for one render to get
 * the page on screen sooner.
 */
import { useDeferredValue } from 'react'
import { Monitor, Moon, Sun } from 'lucide-react'
import { usePlatform } from '../../../common/providers/use-platform.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { AboutRow } from '../../updates/about-row.tsx'
import { SettingRow, SettingsRows, SettingsSection, SettingSwitch } from '../../../common/settings/settings-section.tsx'
import { useChoice, useLivePreferences } from '../../../common/base/use-choice.ts'
import { ZoomStepper } from '../zoom-stepper.tsx'
import { DiagnosticLog } from './diagnostic-log.tsx'
import { DictationGroup } from './dictation-settings.tsx'
import { NotificationRow } from './notification-row.tsx'
import type { Theme } from '../../../common/base/initial-theme.ts'
import { useTheme } from '../../../common/base/theme-provider.tsx'
import { Tabs, TabsList, TabsTrigger } from '../../../kit/ui/tabs.tsx'

/** How the app looks and behaves. This is the first page of Settings, so its first group is rendered at once, and the rest right after. */
export function GeneralSection() {
  // Gives `false` on the first render and then `true` in a deferred one, which React can do in the
  // background.
  const isFrameDrawn = useDeferredValue(true, false)
  return (
    <>
      <SettingsSection title="Interface">
        <SettingsRows>
          <SettingRow anchor="theme" help="Choose your preferred color scheme.">
            <ThemeSwitch />
          </SettingRow>
          <SettingRow anchor="zoom" help="Makes the app larger or smaller. Pages keep their own zoom.">
            <ZoomStepper />
          </SettingRow>
        </SettingsRows>
      </SettingsSection>
      {isFrameDrawn && <FurtherGroups />}
    </>
  )
}

/**
 * Kept as one component so that a single condition in `GeneralSection` holds back all these groups
 * together.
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
    <SettingsSection title="Browser">
      <SettingsRows>
        <BlockedAds />
      </SettingsRows>
    </SettingsSection>
    <SettingsSection title="About">
      <SettingsRows>
        <AboutRow />
        <AutomaticErrorReports />
        <FeedbackOffers />
      </SettingsRows>
    </SettingsSection>
    <SettingsSection title="Advanced">
      <SettingsRows>
        <DeveloperMode />
        <DiagnosticLog />
      </SettingsRows>
    </SettingsSection>
  </>
)

/**
 * Hidden without accounts. The hooks, including `usePlatform`, run before the early return, so
 * their order is the same in each render.
 */
function AutomaticErrorReports() {
  const { isPending, set } = useChoice(rpcClient.problems.setSendAutomatically)
  // Only an explicit `true` counts as on. While preferences are loading or unset, the switch shows
  // off, so sending reports is never shown as agreed to by default.
  const isOn = useLivePreferences()?.sendErrorReportsAutomatically === true
  // Without a platform there is nobody to send reports to.
  if (!usePlatform().hasAccounts) return null
  return (
    <SettingSwitch
      anchor="send-error-reports"
      help="When Tesselwick crashes or runs into an error, it sends a report without asking. Chats are never sent automatically."
      isOn={isOn}
      isPending={isPending}
      onChange={(enabled) => set({ enabled })}
    />
  )
}

/**
 * On unless the preference is `false`. An unset value and preferences still loading both give
 * `undefined !== false`, which is `true`.
 */
function FeedbackOffers() {
  const { isPending, set } = useChoice(rpcClient.problems.setOfferFeedback)
  return (
    <SettingSwitch
      anchor="offer-feedback"
      help="Now and then, Tesselwick asks how a chat went, and it can offer to send us what happened when something breaks. Nothing is sent unless you say so."
      isOn={useLivePreferences()?.offerFeedback !== false}
      isPending={isPending}
      onChange={(enabled) => set({ enabled })}
    />
  )
}

function NextMessageSuggestions() {
  // `isPending` goes to the switch so that it can reflect a save in progress; the value itself
  // changes when the preferences do.
  const { isPending, set } = useChoice(rpcClient.preferences.setSuggestNextMessage)
  return (
    <SettingSwitch
      anchor="suggest-next-message"
      help="After each reply, Tesselwick suggests what you might say next. It adds a little to your AI usage."
      isOn={useLivePreferences()?.suggestNextMessage !== false}
      isPending={isPending}
      onChange={(enabled) => set({ enabled })}
    />
  )
}

/**
 * Counts as on when unset, like the suggestions above, so a person has to opt out.
 */
function SharedActions() {
  const { isPending, set } = useChoice(rpcClient.preferences.setShareActionsWithChats)
  return (
    <SettingSwitch
      anchor="share-actions"
      help="Lets agents know which files and screens you’ve just worked with."
      isOn={useLivePreferences()?.shareActionsWithChats !== false}
      isPending={isPending}
      onChange={(enabled) => set({ enabled })}
    />
  )
}

/**
 * Also on when unset: `undefined !== false` holds, and only a stored `false` shows the switch as
 * off.
 */
function BlockedAds() {
  const { isPending, set } = useChoice(rpcClient.preferences.setBlockAds)
  return (
    <SettingSwitch
      anchor="block-ads"
      help="Keeps ads and trackers out of the pages you open in Tesselwick."
      isOn={useLivePreferences()?.blockAds !== false}
      isPending={isPending}
      onChange={(enabled) => set({ enabled })}
    />
  )
}

/**
 * Compares with `true`, the opposite default of the rows above: unset means off, so the developer
 * tools need an explicit choice.
 */
function DeveloperMode() {
  const { isPending, set } = useChoice(rpcClient.preferences.setDeveloperMode)
  return (
    <SettingSwitch
      anchor="developer-mode"
      help="Shows errors in full, and tools for people who build on Tesselwick."
      isOn={useLivePreferences()?.developerMode === true}
      isPending={isPending}
      onChange={(enabled) => set({ enabled })}
    />
  )
}

/**
 * `theme` is both the tab's value and what is passed to `setTheme`, so each must be a valid
 * `Theme`. The order here is the order of the tabs.
 */
const CHOICES = [
  { Icon: Monitor, label: 'System', theme: 'system' },
  { Icon: Sun, label: 'Light', theme: 'light' },
  { Icon: Moon, label: 'Dark', theme: 'dark' },
] as const

/** The theme: light, dark, or the same as the system's. */
function ThemeSwitch() {
  const { setTheme, theme } = useTheme()
  // The tabs are controlled: a click calls `setTheme`, and the selected tab moves when `theme`
  // changes. In a container narrower than 22rem the icons are hidden and the labels remain.
  return (
    <Tabs onValueChange={(value: Theme) => setTheme(value)} value={theme}>
      <TabsList aria-label="Theme">
        {CHOICES.map(({ Icon, label, theme: value }) => (
          <TabsTrigger key={value} value={value}>
            <Icon className="@max-[22rem]:hidden" size={14} />
            {label}
          </TabsTrigger>
        ))}
      </TabsList>
    </Tabs>
  )
}
