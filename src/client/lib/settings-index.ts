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
  /** The row only exists if the app has its own platform. */
  needsPlatform?: boolean
  /** The entry is for the whole page. */
  page?: true
}

/** The rows that the pages of Settings always show. Each page adds its other rows itself. */
export const SETTINGS_INDEX: readonly SettingsEntry[] = [
  { id: 'theme', tab: 'General', title: 'Theme' },
  { id: 'zoom', tab: 'General', title: 'Zoom' },
  { id: 'notifications', tab: 'General', title: 'Notify when tasks finish', detail: 'Notifications' },
  { id: 'dictation-microphone', tab: 'General', title: 'Microphone', detail: 'Dictation', needsPlatform: true },
  { id: 'dictation-sounds', tab: 'General', title: 'Dictation sounds', needsPlatform: true },
  { id: 'suggest-next-message', tab: 'General', title: 'Suggest a next message' },
  { id: 'share-actions', tab: 'General', title: 'Share what you do in the app with chats' },
  { id: 'block-ads', tab: 'General', title: 'Block ads', detail: 'Browser' },
  { id: 'version', tab: 'General', title: 'Version of Tesselwick' },
  { id: 'send-error-reports', tab: 'General', title: 'Send error reports automatically', needsPlatform: true },
  { id: 'offer-feedback', tab: 'General', title: 'Ask for feedback' },
  { id: 'developer-mode', tab: 'General', title: 'Developer mode' },
  { id: 'app-log', tab: 'General', title: 'App log' },
  { id: 'account', tab: 'Account', title: 'Account' },
  { id: 'chatgpt-account', tab: 'Providers', title: 'ChatGPT' },
  { id: 'claude-account', tab: 'Providers', title: 'Claude' },
  { id: 'grok-account', tab: 'Providers', title: 'Grok' },
  { id: 'add-provider', tab: 'Providers', title: 'Add a provider' },
  { id: 'memory-import', tab: 'Memory', title: 'Import memories from another AI' },
  { id: 'memory-folder', tab: 'Memory', title: 'Memory folder' },
  { id: 'place:desktop', tab: 'Permissions', title: 'Access to Desktop' },
  { id: 'place:documents', tab: 'Permissions', title: 'Access to Documents' },
  { id: 'place:downloads', tab: 'Permissions', title: 'Access to Downloads' },
  { id: 'place:passwords', tab: 'Permissions', title: 'Access to passwords and keys' },
  { id: 'place:drives', tab: 'Permissions', title: 'Access to other drives' },
  { id: 'place:appFiles', tab: 'Permissions', title: 'Access to files of other apps' },
  { id: 'every-folder', tab: 'Permissions', title: 'Use folders without asking' },
  { id: 'tesselwick-folder', tab: 'Storage', title: 'Your Tesselwick folder' },
  { id: 'see-activity', tab: 'Activity', title: 'See your activity' },
  { id: 'activity-in-chats', tab: 'Activity', title: 'Use in chats', detail: 'Activity' },
  { id: 'export-activity', tab: 'Activity', title: 'Export activity' },
  { id: 'clear-activity', tab: 'Activity', title: 'Clear activity' },
  { id: 'new-skill', tab: 'Skills', title: 'New skill' },
  { id: 'platform-server', tab: 'Developer', title: 'Platform server', developerOnly: true },
  { id: 'release-channel', tab: 'Developer', title: 'Release channel', developerOnly: true },
]
