import { publisher } from '../base/publisher.ts'
import { createSettingsStore, type SettingsStore } from '../base/settings-store.ts'
import { NoticesStoreSchema, type NoticesState } from './notice.ts'

let store: SettingsStore<NoticesState> | undefined

/** The computer's notices and what was done with them, whichever workspace is open. */
export function openNoticesStore(userDataDir: string): void {
  store = createSettingsStore({ folder: userDataDir, name: 'notices', schema: NoticesStoreSchema, title: 'the notices' })
  store.onChange(() => publisher.publish('notices.updated', null))
}

export function getNoticesStore(): SettingsStore<NoticesState> {
  if (!store) throw new Error('The notices are asked for before the app has begun')
  return store
}
