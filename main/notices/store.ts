import { publisher } from '../base/publisher.ts'
import { createSettingsStore, type SettingsStore } from '../base/settings-store.ts'
import { NoticesStoreSchema, type NoticesState } from './notice.ts'

let store: SettingsStore<NoticesState> | undefined

/** Opens this computer's notices and what was done with them. All workspaces share them. */
export function openNoticesStore(userDataDir: string): void {
  store = createSettingsStore({ folder: userDataDir, name: 'notices', schema: NoticesStoreSchema, title: 'the notices' })
  store.onChange(() => publisher.publish('notices.updated', null))
}

export function getNoticesStore(): SettingsStore<NoticesState> {
  if (!store) throw new Error('The notices are asked for before the app has begun')
  return store
}
