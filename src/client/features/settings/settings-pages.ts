/*
 * Maps a settings tab to the component that shows it. Each entry gives `late` a function that
 * imports one section's module and picks its named export, so no section is a static import here,
 * and `late` decides when that function runs. The map is partial: a tab without an entry yields
 * undefined, which whoever looks up a page has to handle.
 */
import type { ComponentType } from 'react'
import type { SettingsTab } from '../../common/settings/settings-tabs.ts'
import { late } from '../../kit/ui/late.tsx'

/**
 * `mark` is optional, so a page can also open with no row to point out. `SkillsSection` and
 * `StorageSection` take no props and ignore it.
 */
export type SettingsPageProps = {
  /** The row that a link led to. */
  mark?: string
}

/** All pages of Settings. Add new ones here, and list their fixed rows in `SETTINGS_INDEX`. */
export const SETTINGS_PAGES: Partial<Record<SettingsTab, ComponentType<SettingsPageProps>>> = {
  General: late(async () => (await import('./general/general-section.tsx')).GeneralSection),
  Account: late(async () => (await import('./account/account-section.tsx')).AccountSection),
  Providers: late(async () => (await import('../providers/settings/providers-section.tsx')).ProvidersSection),
  Memory: late(async () => (await import('./memory/memory-section.tsx')).MemorySection),
  Permissions: late(async () => (await import('./permissions/permissions-section.tsx')).PermissionsSection),
  Skills: late(async () => (await import('./skills/skills-section.tsx')).SkillsSection),
  Storage: late(async () => (await import('./storage/storage-section.tsx')).StorageSection),
  Activity: late(async () => (await import('../activity/activity-section.tsx')).ActivitySection),
  Developer: late(async () => (await import('./developer/developer-section.tsx')).DeveloperSection),
}
