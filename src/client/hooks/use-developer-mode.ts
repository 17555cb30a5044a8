import { atom, useAtomValue } from 'jotai'
import { useTabId } from './active-tab.ts'
import { usePreferences } from './use-preferences.ts'

/** Tabs that are viewed as a person without developer mode sees them. Kept nowhere: a reload ends it. */
const tabsWithoutDeveloperModeAtom = atom<ReadonlySet<string>>(new Set<string>())

export const useDeveloperMode = (): boolean => usePreferences().preferences?.developerMode ?? false

/** Developer mode as the caller's tab shows it; outside tabs the workspace's setting. */
export function useTabDeveloperMode(): boolean {
  const isOn = useDeveloperMode()
  const tab = useTabId()
  const hiddenIn = useAtomValue(tabsWithoutDeveloperModeAtom)
  return isOn && !(tab !== undefined && hiddenIn.has(tab))
}
