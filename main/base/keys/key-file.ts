import { existsSync } from 'node:fs'
import path from 'node:path'
import type { z } from 'zod'
import { logger } from '../logger.ts'
import { createSettingsStore, type SettingsStore } from '../settings-store.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import { KeysNotSavableError, keyProtector } from './key-protector.ts'

/** The stores for secrets. Each is an encrypted file. */
export const KEY_STORE_NAMES = {
  providerConfigs: 'provider-configs',
  chatgptAccount: 'chatgpt-account',
  grokAccount: 'grok-account',
  session: 'session',
  appCredentials: 'app-credentials',
  appOAuth: 'app-oauth',
} as const
export type KeyStoreName = (typeof KEY_STORE_NAMES)[keyof typeof KEY_STORE_NAMES]

const KEY_FILE_EXTENSION = 'enc'
export const keyFileName = (name: KeyStoreName) => `${name}.${KEY_FILE_EXTENSION}`

/** Returns the folder with the open workspace's key files, which exist only on this computer. */
export const workspaceKeysDir = () => path.join(getWorkspaceConfig().workspaceMachineDir, 'keys')

/** Why a key file can't be read right now, worded for the person. Undefined if it can, or if there is none. */
export function whyKeysAreLocked(file: string): string | undefined {
  const state = keyProtector().available()
  return state.ok || !existsSync(file) ? undefined : `Your saved keys can’t be read right now. ${state.why}`
}

/** Returns the function that encrypts a key file. If keys can't be saved, it throws before anything is changed. */
export function keyFileSerializer(name: KeyStoreName): (text: string) => string {
  return (text) => {
    const protector = keyProtector()
    if (protector.available().ok) return protector.seal(text)
    const error = new KeysNotSavableError()
    logger.error(`Can't write ${keyFileName(name)}`, error.message)
    throw error
  }
}

/** Returns the function that decrypts a key file. `onLocked` is called if the content may become readable once there is a keyring. */
function keyFileDeserializer({ onLocked }: { onLocked: () => void }): (sealed: string) => string {
  return (sealed) => {
    const protector = keyProtector()
    if (protector.available().ok) return protector.unseal(sealed)
    onLocked()
    throw new KeysNotSavableError({ removes: true })
  }
}

/**
 * Opens a settings store whose file only this computer's keyring can decrypt. If decryption fails, the store returns its defaults, logs
 * this once, and keeps the old file under another name before overwriting it.
 */
export function openKeyStore<Value extends object>({
  name,
  title,
  lost,
  schema,
  folder = workspaceKeysDir(),
}: {
  name: KeyStoreName
  /**
   * For the log. `title` names the store, as in "the provider key store", and `lost` what the person will miss, as in "its provider keys".
   */
  title: string
  lost: string
  schema: z.ZodType<Value>
  folder?: string
}): SettingsStore<Value> {
  const listeners = new Set<(now: Value, before: Value) => void>()
  let isLocked = false

  function open() {
    const store = createSettingsStore({
      folder,
      name,
      extension: KEY_FILE_EXTENSION,
      schema,
      encrypt: keyFileSerializer(name),
      decrypt: keyFileDeserializer({ onLocked: () => (isLocked = true) }),
      onUnreadable(error) {
        // At each start, stores are read before the keyring has answered. Nothing is lost then.
        if (isLocked) return
        logger.error(
          `Can't read ${title}, so ${lost} read as gone until they are saved again. A key file encrypted by another build of the app, or before this computer's keyring was reset, can't be decrypted here.`,
          error,
        )
      },
    })
    store.onChange((now, before) => {
      for (const listener of Array.from(listeners)) listener(now, before)
    })
    return store
  }

  let opened = open()
  /** If the keyring was locked, read the file again as soon as it opens. */
  function store() {
    if (isLocked && keyProtector().available().ok) {
      isLocked = false
      opened = open()
    }
    return opened
  }

  return {
    file: opened.file,
    all: () => store().all(),
    get: (key) => store().get(key),
    set: (key, value) => store().set(key, value),
    change: (change) => store().change(change),
    hold: (change) => store().hold(change),
    delete: (key) => store().delete(key),
    onChange(listener) {
      const own: typeof listener = (now, before) => listener(now, before)
      listeners.add(own)
      return () => void listeners.delete(own)
    },
  }
}
