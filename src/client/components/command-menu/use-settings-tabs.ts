/*
 * Filters the fixed list of tabs down to those that have a page, with `Developer` only in
 * developer mode.
 */
import { useMemo } from 'react'
import { useDeveloperMode } from '../../hooks/use-developer-mode.ts'
import { SETTINGS_TABS, type SettingsTab } from '../../lib/settings-tabs.ts'
import { SETTINGS_PAGES } from '../settings/settings-pages.ts'

/** The pages of Settings, in the order of its sidebar. */
export function useSettingsTabs(): readonly SettingsTab[] {
  const isDeveloperMode = useDeveloperMode()
  // Filtering makes a new array, so the memo keeps the same one until the mode flips.
  return useMemo(() => settingsTabsFor(isDeveloperMode), [isDeveloperMode])
}

export const settingsTabsFor = (isDeveloperMode: boolean) =>
  SETTINGS_TABS.filter((tab) => SETTINGS_PAGES[tab] && (isDeveloperMode || tab !== 'Developer'))
