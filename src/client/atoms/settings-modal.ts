import { atom, getDefaultStore } from 'jotai'
import type { SettingsTarget } from '../lib/settings-links.ts'
import type { SettingsTab } from '../lib/settings-tabs.ts'
import { ostrelModalAtom } from './ostrel-modal.ts'

/** The app-wide settings, while they are open, with where they were opened. */
export const settingsModalAtom = ostrelModalAtom<SettingsTarget>()

/** The page that is up in them, which the person may have chosen since. */
export const shownSettingsTabAtom = atom<SettingsTab>()

export const openSettings = (target: SettingsTarget): void => getDefaultStore().set(settingsModalAtom, target)
export const openGeneralSettings = (): void => openSettings({ kind: 'page', tab: 'General' })
