import type { ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { SETTING_NAMES, type SettingId } from '../../../shared/setting-names.ts'
import type { SettingsTab } from './settings-tabs.ts'

/** A result in the search of Settings: a page, or a row on one. */
export type SettingsEntry = {
  /** The row's anchor. */
  id: string
  tab: SettingsTab
  title: string
  detail?: string
  /** The anchor to scroll to, if it differs from the id. */
  mark?: string
  developerOnly?: boolean
  /** The row only exists if the person can sign in to this account here. */
  needs?: ConnectProvider
  /** The entry is for the whole page. */
  page?: true
}

const entry = (tab: SettingsTab, id: SettingId, more?: Partial<SettingsEntry>): SettingsEntry => ({
  id,
  tab,
  title: SETTING_NAMES[id],
  ...more,
})

/** The rows that the pages of Settings always show. Each page adds its other rows itself. */
export const SETTINGS_INDEX: readonly SettingsEntry[] = [
  entry('General', 'theme'),
  entry('General', 'zoom'),
  entry('General', 'notifications', { detail: 'Notifications' }),
  entry('General', 'dictation-microphone', { detail: 'Dictation', needs: 'tesselwick' }),
  entry('General', 'dictation-sounds', { needs: 'tesselwick' }),
  entry('General', 'suggest-next-message'),
  entry('General', 'share-actions'),
  entry('General', 'block-ads', { detail: 'Browser' }),
  entry('General', 'version'),
  entry('General', 'send-error-reports', { needs: 'tesselwick' }),
  entry('General', 'offer-feedback'),
  entry('General', 'developer-mode'),
  entry('General', 'app-log'),
  entry('Account', 'account'),
  entry('Providers', 'chatgpt-account', { needs: 'chatgpt' }),
  entry('Providers', 'claude-account', { needs: 'claude' }),
  entry('Providers', 'grok-account', { needs: 'grok' }),
  entry('Providers', 'add-provider'),
  entry('Memory', 'memory-import'),
  entry('Memory', 'memory-folder'),
  entry('Permissions', 'place:desktop'),
  entry('Permissions', 'place:documents'),
  entry('Permissions', 'place:downloads'),
  entry('Permissions', 'place:passwords'),
  entry('Permissions', 'place:drives'),
  entry('Permissions', 'place:appFiles'),
  entry('Permissions', 'every-folder'),
  entry('Storage', 'tesselwick-folder'),
  entry('Activity', 'see-activity'),
  entry('Activity', 'activity-in-chats', { detail: 'Activity' }),
  entry('Activity', 'export-activity'),
  entry('Activity', 'clear-activity'),
  entry('Skills', 'new-skill'),
  entry('Developer', 'platform-server', { developerOnly: true }),
  entry('Developer', 'release-channel', { developerOnly: true }),
]
