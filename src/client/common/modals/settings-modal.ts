import { atom, getDefaultStore } from 'jotai'
import type { SettingsTarget } from '../settings/settings-links.ts'
import type { SettingsTab } from '../settings/settings-tabs.ts'
import { ostrelModalAtom } from './ostrel-modal.ts'

/** Where the app-wide settings were opened, while they are open. */
export const settingsModalAtom = ostrelModalAtom<SettingsTarget>()

/** The settings page that is visible. The person may have switched to it since. */
export const shownSettingsTabAtom = atom<SettingsTab>()

export const openSettings = (target: SettingsTarget): void => getDefaultStore().set(settingsModalAtom, target)
export const openGeneralSettings = (): void => openSettings({ kind: 'page', tab: 'General' })
