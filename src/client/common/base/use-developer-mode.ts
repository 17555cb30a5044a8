import { atom, useAtomValue } from 'jotai'
import { useTabId } from '../../kit/hooks/active-tab.ts'
import { usePreferences } from './use-preferences.ts'

/** Tabs that are shown as people without developer mode see them. Not stored: a reload ends it. */
const tabsWithoutDeveloperModeAtom = atom<ReadonlySet<string>>(new Set<string>())

export const useDeveloperMode = (): boolean => usePreferences().preferences?.developerMode ?? false

/** Whether the caller's tab shows developer mode. Outside tabs, this is the workspace's setting. */
export function useTabDeveloperMode(): boolean {
  const isOn = useDeveloperMode()
  const tab = useTabId()
  const hiddenIn = useAtomValue(tabsWithoutDeveloperModeAtom)
  return isOn && !(tab !== undefined && hiddenIn.has(tab))
}
