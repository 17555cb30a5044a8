import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { z } from 'zod'
import { logger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import type { SettingsStore } from '../../base/settings-store.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { KEY_STORE_NAMES, keyFileName, keyFileSerializer, openKeyStore, workspaceKeysDir } from '../../base/keys/key-file.ts'
import { canSaveKeys, keyProtector, requireSavableKeys } from '../../base/keys/key-protector.ts'
import { originOf, platformOrigin, platformServices } from '../services.ts'

const StoredSchema = z.object({
  /** The bearer token for each platform server, by origin. */
  apiBearerTokens: z.record(z.string(), z.string()).default({}),
  /** The only token that earlier builds stored. */
  apiBearerToken: z.string().nullish(),
})
/** Removes the field of earlier builds, so that it disappears from the file with the next write. */
const SessionStateSchema = StoredSchema.transform((stored) => ({
  apiBearerTokens: withTokensByOrigin(stored),
  apiBearerToken: undefined,
}))
type SessionState = z.infer<typeof SessionStateSchema>

/** A token stored by origin is newer than one from an earlier build. */
function withTokensByOrigin({ apiBearerToken, apiBearerTokens }: z.infer<typeof StoredSchema>): Record<string, string> {
  const origin = originOf(platformServices().defaultApiBaseUrl)
  return apiBearerToken && origin ? { [origin]: apiBearerToken, ...apiBearerTokens } : apiBearerTokens
}

/** Parses a decrypted session file. `isStale` is set if the file contains more than this build would write. */
function parseSessionState(stored: unknown): { state: SessionState; isStale: boolean } {
  const parsed = SessionStateSchema.safeParse(stored)
  if (!parsed.success) {
    logger.error('Failed to parse session state', z.prettifyError(parsed.error))
    // Don't overwrite the file: another build may be able to read it.
    return { state: SessionStateSchema.parse({}), isStale: false }
  }
  const known = Object.keys(StoredSchema.shape)
  const { apiBearerToken, ...fields } = stored as Record<string, unknown>
  const isStale = Object.keys(fields).some((name) => !known.includes(name)) || (apiBearerToken ?? null) !== null
  return { state: parsed.data, isStale }
}

let opened: { folder: string; store: SettingsStore<SessionState>; isTidy: boolean } | undefined

/** The open workspace's platform sessions on this computer, encrypted. Every change is published as `session.apiBearerToken.updated`. */
export function getSessionStore(): SettingsStore<SessionState> {
  const folder = workspaceKeysDir()
  if (opened?.folder !== folder) {
    const store = openKeyStore({
      name: KEY_STORE_NAMES.session,
      title: 'the session store',
      lost: 'the Tesselwick sign-ins',
      schema: SessionStateSchema,
      folder,
    })
    store.onChange(() => {
      publisher.publish('session.apiBearerToken.updated', null)
      publisher.publish('provider-config.updated', null)
    })
    opened = { folder, store, isTidy: false }
  }
  // If the keyring was locked when the app started, this runs once it is open.
  if (!opened.isTidy && canSaveKeys()) {
    opened.isTidy = true
    tidy(opened.store.file)
  }
  return opened.store
}

/** Removes what no build reads any more. Otherwise it would be encrypted again with every change. */
function tidy(file: string) {
  try {
    if (!existsSync(file)) return
    const { isStale, state } = parseSessionState(JSON.parse(keyProtector().unseal(readFileSync(file, 'utf8'))))
    if (isStale) writeWholeFile(file, keyProtector().seal(JSON.stringify(state, null, 2)))
  } catch {
    // The store reports an unreadable file and keeps it.
  }
}

/** The tokens that another workspace stores, by origin. Never writes to its file. */
export function readBearerTokensIn(keysDir: string): Record<string, string> {
  try {
    const text = keyProtector().unseal(readFileSync(path.join(keysDir, keyFileName(KEY_STORE_NAMES.session)), 'utf8'))
    return SessionStateSchema.parse(JSON.parse(text)).apiBearerTokens
  } catch {
    // There are no tokens, or none that can be read, so no session needs to be ended on a server.
    return {}
  }
}

/**
 * Reads the open workspace's platform sessions. The returned function copies them, but no other sign-ins, to the workspace with that folder
 * of keys. Throws while they can't be read, since a workspace would be created without them.
 */
export function copiedSignIns(): (keysDir: string) => void {
  if (!hasWorkspaceConfig() || !existsSync(getSessionStore().file)) return () => {}
  requireSavableKeys()
  const sealed = keyFileSerializer(KEY_STORE_NAMES.session)(JSON.stringify(getSessionStore().all(), null, 2))
  return (keysDir) => writeWholeFile(path.join(keysDir, keyFileName(KEY_STORE_NAMES.session)), sealed)
}

/** The session's token for the current platform server. Undefined while signed out. */
export function getToken(): string | undefined {
  const origin = platformOrigin()
  if (!origin || !hasWorkspaceConfig()) return undefined
  const tokens = getSessionStore().get('apiBearerTokens')
  return Object.hasOwn(tokens, origin) ? tokens[origin] : undefined
}
export const hasToken = (): boolean => getToken() !== undefined

/** Stores the session for a server, or deletes it if no token is given. */
export function setSessionToken(origin: string, token: string | undefined) {
  const { [origin]: _, ...others } = getSessionStore().get('apiBearerTokens')
  getSessionStore().set('apiBearerTokens', token === undefined ? others : { ...others, [origin]: token })
}

/** Settles once it is certain whether a session is stored. The keyring may answer later than a window asks. */
export async function sessionReadable(): Promise<void> {
  if (hasWorkspaceConfig() && existsSync(getSessionStore().file)) await keyProtector().answered?.()
}
