import { captureServerException } from '../../base/capture-exception.ts'
import { platformOrigin, platformServices } from '../services.ts'
import { getAnonymousPlatformApiHeaders } from '../headers.ts'
import { readBearerTokensIn } from '../session/session-store.ts'

const SIGN_OUT_WITHIN_MS = 10_000

/** Ends a session on its server. Failures are reported and returned, never thrown, since the caller drops the token anyway. */
export async function revokeSession(token: string, server: string = platformServices().apiBaseUrl()): Promise<{ ok: boolean }> {
  try {
    const answer = await fetch(`${server}/auth/sign-out`, {
      method: 'POST',
      headers: { ...getAnonymousPlatformApiHeaders(), authorization: `Bearer ${token}` },
      signal: AbortSignal.timeout(SIGN_OUT_WITHIN_MS),
    })
    await answer.body?.cancel()
    // On 401, the server no longer knows the session, so it has already ended.
    if (answer.ok || answer.status === 401) return { ok: true }
    throw new Error(`Sign-out answered ${answer.status}`)
  } catch (cause) {
    captureServerException(new Error('Logout failed', { cause }), { area: 'auth' })
    return { ok: false }
  }
}

/** Whether another workspace on this computer uses this session too. A workspace created with a copy of it does. */
export function sessionHeldElsewhere(token: string): boolean {
  const { isPackaged, otherKeysDirs } = platformServices()
  if (!isPackaged && process.env.TESSELWICK_SHARED_SESSION === 'true') return true
  const origin = platformOrigin()
  return otherKeysDirs().some((keysDir) => readBearerTokensIn(keysDir)[origin] === token)
}
