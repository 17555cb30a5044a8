import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { noteSignedOut } from '../../notices/signed-out.ts'
import { platformOrigin } from '../from-above.ts'
import { getToken, setSessionToken } from './session-store.ts'

/**
 * The platform refused a request with this `authorization` header. Forgets the session if the header carried it, and answers whether it
 * did: a refusal that comes late must not end a newer session.
 */
export function forgetRefusedToken(authorization: string | null | undefined): boolean {
  const token = getToken()
  if (token === undefined || authorization !== `Bearer ${token}`) return false
  setSessionToken(platformOrigin(), undefined)
  noteSignedOut(OUR_PROVIDER_CONFIG.type, [{ providerConfigId: OUR_PROVIDER_CONFIG.id }])
  return true
}
