import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { noteSignedOut } from '../sign-in/signed-out.ts'
import { platformOrigin, platformServices } from '../from-above.ts'
import { getToken, setSessionToken } from './session-store.ts'

/**
 * The platform refused a request with this `authorization` header. Forgets the session if the header carried it, and lets new chats go
 * on with another maker's model. A refusal that comes late must not end a newer session.
 */
export function forgetRefusedToken(authorization: string | null | undefined): void {
  const token = getToken()
  if (token === undefined || authorization !== `Bearer ${token}`) return
  try {
    setSessionToken(platformOrigin(), undefined)
  } catch (error) {
    // It is refused again with the next request, and forgotten then.
    logger.warn('A refused session could not be taken off this computer', error)
    return
  }
  noteSignedOut(OUR_PROVIDER_CONFIG.type, [{ providerConfigId: OUR_PROVIDER_CONFIG.id }])
  platformServices().chooseDefaultModel({ replacing: 'ours' }).catch(captureFor('auth'))
}
