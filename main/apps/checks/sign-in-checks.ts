import { signsInDirectly } from '../../../src/shared/apps/manifest.ts'
import { logger } from '../../base/logger.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { lookupAppCredential, type AppToReach } from '../connections/credentials.ts'
import { performAppRequest } from '../connections/perform-app-request.ts'
import { isConnected, MAX_REFUSAL_LENGTH, readConnection, recordConnection } from '../connections/standing.ts'
import type { McpFailure } from '../mcp/failures.ts'
import { listMcpTools } from '../mcp/lists.ts'
import { listApps } from '../records/read-apps.ts'

/** An app together with the key that it was called with, if it takes one. */
type AppInUse = AppToReach & { credential?: string | undefined }

/** Told to the person. */
export const KEY_REFUSED = 'The service no longer accepts the key.'

/** One app's service may hang; this limit lets the check go on to the others. */
const CHECK_TIMEOUT_MS = 30_000

let checking: Promise<void> | undefined
let checkedAt: number | undefined

export const signInsCheckedAt = (): number | undefined => checkedAt

/** Asks every service that the person is signed in to whether the sign-in is still valid. Callers share a running check. */
export function checkNow(isOnline: () => boolean): Promise<void> {
  // With a locked keyring, the check would find nothing, and the next one would be due only after a day.
  if (!hasWorkspaceConfig() || !isOnline() || getWorkspaceConfig().apps?.whyLocked()) return Promise.resolve()
  checking ??= checkAppSignIns()
    .then((lost) => {
      checkedAt = Date.now()
      if (lost.length) logger.info(`Signed out of ${lost.join(', ')}`)
    })
    .catch((error: unknown) => logger.warn('Could not check app sign-ins', { error }))
    .finally(() => (checking = undefined))
  return checking
}

/** Records each app whose service refused the sign-in, and returns those apps. Nothing else signs an app out. */
export async function checkAppSignIns(signal?: AbortSignal): Promise<string[]> {
  const lost: string[] = []
  for (const { manifest, manifestHash, slug } of (await listApps()).apps) {
    if (signal?.aborted) break
    const connection = readConnection(slug)
    if (!signsInDirectly(manifest) || !isConnected(connection, manifestHash)) continue
    const within = AbortSignal.timeout(CHECK_TIMEOUT_MS)
    const holds = await signInStillHolds({ slug, manifest, manifestHash }, signal ? AbortSignal.any([signal, within]) : within)
    // If the person signed in again during the check, its result no longer counts.
    if (holds || readConnection(slug)?.updatedAt !== connection?.updatedAt) continue
    noteSignInLost(slug)
    lost.push(slug)
  }
  return lost
}

/**
 * Records that an app's sign-in was lost. The record keeps the time of the connection, so that this isn't shown as an app never signed in
 * to.
 */
export function noteSignInLost(slug: string): void {
  if (readConnection(slug)) recordConnection(slug, { status: 'needs-sign-in' })
}

/** Records that a service refused an app's key, unless the person replaced or removed the key, or disconnected the app, during the call. */
export function noteKeyRefused({ credential, manifest, slug }: AppInUse, error: string): void {
  const stored = lookupAppCredential(slug, manifest)
  if (readConnection(slug) && stored.kind === 'ok' && stored.value === credential)
    recordConnection(slug, { status: 'needs-key', error: error.slice(0, MAX_REFUSAL_LENGTH), trouble: KEY_REFUSED })
}

/** Whether a server refused the sign-in itself, not just this request. */
export const signInLost = ({ reason }: Pick<McpFailure, 'reason'>): boolean => reason === 'unauthorized'

/** Asks an app's server whether the sign-in is still valid, or an API whether the key is. */
export async function signInStillHolds(
  { credential, manifest, manifestHash, slug }: AppInUse & { manifestHash: string },
  signal: AbortSignal,
): Promise<boolean> {
  if (manifest.type === 'mcp') {
    const { mcpAuthProviderForCommand } = await import('../oauth/mcp-auth-provider.ts')
    if (!mcpAuthProviderForCommand(slug, manifest)) return true
    const { withAppMcpClient } = await import('../mcp/app-client.ts')
    const listed = await withAppMcpClient({ slug, manifest, manifestHash }, (client) => listMcpTools(client, { signal }), signal)
    return listed.ok || !signInLost(listed.error)
  }
  if (manifest.type !== 'api') return true
  const { body, method, path } = manifest.test
  const request = { manifest, path, method, body, signal }
  const isTaken = (result: Awaited<ReturnType<typeof performAppRequest>>) => !result.ok || result.value.status !== 401
  if (!signsInDirectly(manifest)) return isTaken(await performAppRequest({ ...request, credential }))
  const { performSignedInRequest } = await import('../oauth/signed-in-request.ts')
  const { SignInNeededError } = await import('../oauth/errors.ts')
  return performSignedInRequest(slug, request).then(
    ({ result }) => isTaken(result),
    (error: unknown) => !(error instanceof SignInNeededError),
  )
}
