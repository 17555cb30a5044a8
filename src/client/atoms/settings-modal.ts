import { getDefaultStore } from 'jotai'
import type { SettingsTarget } from '../lib/settings-links.ts'
import { ostrelModalAtom } from './ostrel-modal.ts'

/** The app-wide settings, while they are open, with where they were opened. */
export const settingsModalAtom = ostrelModalAtom<SettingsTarget>()

export const openSettings = (target: SettingsTarget): void => getDefaultStore().set(settingsModalAtom, target)
export const openGeneralSettings = (): void => openSettings({ kind: 'page', tab: 'General' })
