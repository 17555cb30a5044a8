/*
 * Picks the Settings tabs to offer: those that have a page, with Developer left out unless
 * developer mode is on.
 */
import { useMemo } from 'react'
import { useDeveloperMode } from '../../common/base/use-developer-mode.ts'
import { SETTINGS_TABS, type SettingsTab } from '../../common/settings/settings-tabs.ts'
import { SETTINGS_PAGES } from './settings-pages.ts'

/** The pages of Settings, in the order of its sidebar. */
export function useSettingsTabs(): readonly SettingsTab[] {
  const isDeveloperMode = useDeveloperMode()
  // Keeps the same array between renders until the mode changes.
  return useMemo(() => settingsTabsFor(isDeveloperMode), [isDeveloperMode])
}

export const settingsTabsFor = (isDeveloperMode: boolean) =>
  SETTINGS_TABS.filter((tab) => SETTINGS_PAGES[tab] && (isDeveloperMode || tab !== 'Developer'))
