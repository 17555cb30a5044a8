import path from 'node:path'
import type { z } from 'zod'
import { logger } from '../logger.ts'
import { createSettingsStore, type SettingsStore } from '../settings-store.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import { KeysNotSavableError, keyProtector } from './key-protector.ts'

/** The stores of secrets, each an encrypted file of its own. */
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

/** Where the open workspace's key files lie: on this computer alone. */
export const workspaceKeysDir = () => path.join(getWorkspaceConfig().workspaceMachineDir, 'keys')

/** Makes what writes a key file: it throws, before anything is touched, where keys can't be saved. */
export function keyFileSerializer(name: KeyStoreName): (text: string) => string {
  return (text) => {
    const protector = keyProtector()
    if (protector.available().ok) return protector.seal(text)
    const error = new KeysNotSavableError()
    logger.error(`Can't write ${keyFileName(name)}`, error.message)
    throw error
  }
}

/** Makes what reads a key file. `onLocked` hears that the content may yet be readable, once there is a keyring. */
function keyFileDeserializer({ onLocked }: { onLocked: () => void }): (sealed: string) => string {
  return (sealed) => {
    const protector = keyProtector()
    if (protector.available().ok) return protector.unseal(sealed)
    onLocked()
    throw new KeysNotSavableError({ removes: true })
  }
}

/**
 * A settings store whose file only this computer's keyring opens. A file that can't be decrypted reads
 * as the defaults, is logged once, and is kept under another name before it is first written over.
 */
export function openKeyStore<Value extends object>({
  name,
  title,
  lost,
  schema,
  folder = workspaceKeysDir(),
}: {
  name: KeyStoreName
  /** For the log: "the provider key store", and what the person will find missing: "its provider keys". */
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
      onUnreadable: (error) =>
        logger.error(
          `Can't read ${title}, so ${lost} read as gone until they are saved again. A key file encrypted by another build of the app, or before this computer's keyring was reset, can't be decrypted here.`,
          error,
        ),
    })
    store.onChange((now, before) => {
      for (const listener of Array.from(listeners)) listener(now, before)
    })
    return store
  }

  let opened = open()
  /** What a locked keyring kept from being read is read again as soon as it opens. */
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
    delete: (key) => store().delete(key),
    onChange(listener) {
      const own: typeof listener = (now, before) => listener(now, before)
      listeners.add(own)
      return () => void listeners.delete(own)
    },
  }
}
