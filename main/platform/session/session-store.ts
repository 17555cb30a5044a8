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
import { originOf, platformOrigin, platformServices } from '../from-above.ts'

const StoredSchema = z.object({
  /** The bearer token of each platform server, by its origin. */
  apiBearerTokens: z.record(z.string(), z.string()).default({}),
  /** The only one that earlier builds kept. */
  apiBearerToken: z.string().nullish(),
})
/** The field of earlier builds is named, so that it goes from the file with the next change. */
const SessionStateSchema = StoredSchema.transform((stored) => ({
  apiBearerTokens: withTokensByOrigin(stored),
  apiBearerToken: undefined,
}))
type SessionState = z.infer<typeof SessionStateSchema>

/** A token that is kept under its origin is newer than one that an earlier build left. */
function withTokensByOrigin({ apiBearerToken, apiBearerTokens }: z.infer<typeof StoredSchema>): Record<string, string> {
  const origin = originOf(platformServices().defaultApiBaseUrl)
  return apiBearerToken && origin ? { [origin]: apiBearerToken, ...apiBearerTokens } : apiBearerTokens
}

/** What a decoded session file holds; `isStale` when the file has more in it than this build would write. */
function parseSessionState(stored: unknown): { state: SessionState; isStale: boolean } {
  const parsed = SessionStateSchema.safeParse(stored)
  if (!parsed.success) {
    logger.error('Failed to parse session state', z.prettifyError(parsed.error))
    // It is not to be written over: what doesn't fit here may be another build's.
    return { state: SessionStateSchema.parse({}), isStale: false }
  }
  const known = Object.keys(StoredSchema.shape)
  const { apiBearerToken, ...fields } = stored as Record<string, unknown>
  const isStale = Object.keys(fields).some((name) => !known.includes(name)) || (apiBearerToken ?? null) !== null
  return { state: parsed.data, isStale }
}

let opened: { folder: string; store: SettingsStore<SessionState>; isTidy: boolean } | undefined

/** The platform sessions of the open workspace on this computer, sealed. Every change is told as `session.apiBearerToken.updated`. */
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
  // A keyring that is locked when the app starts opens later.
  if (!opened.isTidy && canSaveKeys()) {
    opened.isTidy = true
    tidy(opened.store.file)
  }
  return opened.store
}

/** Takes out of the file what no build reads any more: it would be sealed anew with every change. */
function tidy(file: string) {
  try {
    if (!existsSync(file)) return
    const { isStale, state } = parseSessionState(JSON.parse(keyProtector().unseal(readFileSync(file, 'utf8'))))
    if (isStale) writeWholeFile(file, keyProtector().seal(JSON.stringify(state, null, 2)))
  } catch {
    // The store tells of a file that can't be read, and keeps it.
  }
}

/** The tokens that another workspace holds, by origin. Its file is never written. */
export function readBearerTokensIn(keysDir: string): Record<string, string> {
  try {
    const text = keyProtector().unseal(readFileSync(path.join(keysDir, keyFileName(KEY_STORE_NAMES.session)), 'utf8'))
    return SessionStateSchema.parse(JSON.parse(text)).apiBearerTokens
  } catch {
    // None was ever kept there, or none that can be read: there is nothing to end on a server.
    return {}
  }
}

/**
 * Reads the platform sessions of the open workspace, and answers what gives them, and no other sign-in, to the workspace with that keys
 * folder. Throws while they can't be read: a workspace would be made without them.
 */
export function copiedSignIns(): (keysDir: string) => void {
  if (!hasWorkspaceConfig() || !existsSync(getSessionStore().file)) return () => {}
  requireSavableKeys()
  const sealed = keyFileSerializer(KEY_STORE_NAMES.session)(JSON.stringify(getSessionStore().all(), null, 2))
  return (keysDir) => writeWholeFile(path.join(keysDir, keyFileName(KEY_STORE_NAMES.session)), sealed)
}

/** The session with the server that this process talks to; nothing while signed out. */
export function getToken(): string | undefined {
  const origin = platformOrigin()
  if (!origin || !hasWorkspaceConfig()) return undefined
  const tokens = getSessionStore().get('apiBearerTokens')
  return Object.hasOwn(tokens, origin) ? tokens[origin] : undefined
}
export const hasToken = (): boolean => getToken() !== undefined

/** Keeps the session with a server, or forgets it where no token is given. */
export function setSessionToken(origin: string, token: string | undefined) {
  const { [origin]: _, ...others } = getSessionStore().get('apiBearerTokens')
  getSessionStore().set('apiBearerTokens', token === undefined ? others : { ...others, [origin]: token })
}

/** Settles once a kept session can be told from none: the keyring may answer later than a window asks. */
export async function sessionReadable(): Promise<void> {
  if (hasWorkspaceConfig() && existsSync(getSessionStore().file)) await keyProtector().answered?.()
}
