/**
 * Lists the pages of Settings, whose names links match in any case.
 */
export const SETTINGS_TABS = [
  'General',
  'Account',
  'Providers',
  'Memory',
  'Permissions',
  'Skills',
  'Storage',
  'Activity',
  'Developer',
] as const
export type SettingsTab = (typeof SETTINGS_TABS)[number]
