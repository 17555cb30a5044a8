import { publisher } from '../base/publisher.ts'
import type { KeyProtector } from '../base/keys/key-protector.ts'
import { createKeyringProtector } from '../providers/configurations/keyring-protector.ts'
import { runningDesktop } from './desktop.ts'
import { getUserDataDir } from './launch/user-data-folder.ts'

let made: KeyProtector | undefined

/**
 * Opens the system's keyring. Keys can be read once it has answered, for which it may have to ask the person, so no window waits for this.
 */
export function openSystemKeys(): KeyProtector | undefined {
  const keyring = runningDesktop()?.capabilities.system
  const onAvailable = () => {
    publisher.publish('provider-config.updated', null)
    publisher.publish('app.updated', null)
  }
  return (made ??= keyring && createKeyringProtector({ keyring, folder: getUserDataDir(), onAvailable }))
}
