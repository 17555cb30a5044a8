import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { noteSignedOut } from '../sign-in/signed-out.ts'
import { platformOrigin, platformServices } from '../services.ts'
import { getToken, setSessionToken } from './session-store.ts'

/**
 * Call when the platform refused a request with this `authorization` header. If the header contained the current session, the session is
 * forgotten and new chats use another maker's model. A late refusal must not end a newer session.
 */
export function forgetRefusedToken(authorization: string | null | undefined): void {
  const token = getToken()
  if (token === undefined || authorization !== `Bearer ${token}`) return
  try {
    setSessionToken(platformOrigin(), undefined)
  } catch (error) {
    // The next request will be refused too, and this is tried again then.
    logger.warn('A refused session could not be taken off this computer', error)
    return
  }
  noteSignedOut(OUR_PROVIDER_CONFIG.type, [{ providerConfigId: OUR_PROVIDER_CONFIG.id }])
  platformServices().chooseDefaultModel({ replacing: 'ours' }).catch(captureFor('auth'))
}
