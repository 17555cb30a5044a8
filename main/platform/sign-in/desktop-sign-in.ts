import { createHash, randomBytes } from 'node:crypto'
import type { PlatformSignIn } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { z } from 'zod'
import { GOOGLE_MARK } from '../../../src/shared/google-mark.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { noteSignedOut } from './signed-out.ts'
import { openInBrowser } from './browser-way.ts'
import { keyProtector, requireSavableKeys } from '../../base/keys/key-protector.ts'
import { originOf, platformServices } from '../services.ts'
import { BearerTokenSchema, getAnonymousPlatformApiHeaders } from '../headers.ts'
import { RPC_LINK } from '../platform-fetch.ts'
import { readJson } from '../requests/read-json.ts'
import { getToken, setSessionToken } from '../session/session-store.ts'
import { getAuthServerPort, type AuthCallbackReceiver, type LandingPage } from './callbacks.ts'
import { createLoopbackSignIn, type CallbackParams } from './loopback.ts'
import { revokeSession, sessionHeldElsewhere } from './revoke-session.ts'

const DesktopSignInSchema = z.object({ token: BearerTokenSchema, user: z.object({ email: z.string() }) })

/** Leaves time to create an account first. */
const SIGN_IN_WITHIN_MS = 15 * 60_000
const EXCHANGE_WITHIN_MS = 30_000
/** The service with which the person signs in to the platform. */
const GOOGLE = { name: 'Google', mark: googleMark() }

type Ended = { outcome: PlatformSignIn; email?: string }

const waiting = createLoopbackSignIn<Ended>({ timeoutMs: SIGN_IN_WITHIN_MS })
/** The attempt whose session may be stored. The platform may still be answering an earlier one that was canceled. */
let current: symbol | undefined

/** Signs the person in to the platform in their own browser. Cancels any sign-in that is still waiting. */
export async function signInSocial(signal?: AbortSignal): Promise<PlatformSignIn> {
  const port = getAuthServerPort()
  if (port === null) {
    cancelSignIn()
    throw new Error('Auth server port is not set')
  }
  const own = Symbol('sign-in')
  current = own
  // Another window may have started a sign-in of its own since.
  const giveUp = () => current === own && cancelSignIn()
  signal?.addEventListener('abort', giveUp, { once: true })
  try {
    // Check this first, so that the person is told before they sign in, not after.
    await keyProtector().answered?.()
    requireSavableKeys()
    if (current !== own) return 'canceled'
    const { outcome } = await waiting.start((received, state) => run({ own, port, received, state }))
    return outcome
  } finally {
    signal?.removeEventListener('abort', giveUp)
  }
}

/** Cancels the waiting sign-in, which then returns "canceled". If the browser still comes back, it is refused. */
export function cancelSignIn() {
  current = undefined
  waiting.supersede()
}

type Run = { own: symbol; port: number; received: Promise<CallbackParams | null>; state: string }

async function run({ own, port, received, state }: Run): Promise<Ended> {
  const server = platformServices().apiBaseUrl()
  if (!server) throw new Error('This build of the app has no Tesselwick accounts')
  const verifier = randomBytes(32).toString('base64url')
  const query = new URLSearchParams({
    callback_version: '2',
    port: String(port),
    state,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
  })
  await openInBrowser(`${server}/auth-desktop/start?${query}`)

  const params = await received
  if (!params) return { outcome: 'canceled' }
  if (params.error === 'access_denied') return { outcome: 'declined' }
  if (params.error === 'unable_to_create_user') return { outcome: 'sign-up-refused' }
  let email: string
  try {
    if (!params.token) throw new Error(`Sign-in ended with ${params.error || 'no token'}`)
    const session = await exchangeDesktopSignIn({ token: params.token, verifier })
    if (current !== own) {
      // The sign-in was canceled, or the person signed out, while the platform was answering. Its session must not be used.
      void revokeSession(session.token, server)
      return { outcome: 'canceled' }
    }
    try {
      setSessionToken(originOf(server), session.token)
    } catch (error) {
      // The session couldn't be stored, so nobody will use it.
      void revokeSession(session.token, server)
      throw error
    }
    email = session.user.email
  } catch (cause) {
    throw new Error('Login failed', { cause })
  }
  noteSignedOut(OUR_PROVIDER_CONFIG.type, [])
  platformServices().chooseDefaultModel({ replacing: 'nothing' }).catch(captureFor('auth'))
  publisher.publish('account.signedIn', null)
  return { outcome: 'signed-in', email }
}

/** Exchanges what the browser brought, which can be used only once, for a session. */
async function exchangeDesktopSignIn(input: { token: string; verifier: string }): Promise<z.infer<typeof DesktopSignInSchema>> {
  const answer = await RPC_LINK.fetch(`${platformServices().apiBaseUrl()}/auth-desktop/exchange`, {
    method: 'POST',
    headers: { ...getAnonymousPlatformApiHeaders(), 'content-type': 'application/json' },
    body: JSON.stringify(input),
    signal: AbortSignal.timeout(EXCHANGE_WITHIN_MS),
  })
  if (!answer.ok) throw new Error(`Sign-in exchange failed with ${answer.status}`)
  return DesktopSignInSchema.parse(await readJson(answer))
}

/** The picture as data, so that the page makes no requests. */
function googleMark(): string {
  const strokes = GOOGLE_MARK.map(({ colour, path }) => `<path d="${path}" stroke="${colour}"/>`).join('')
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="none" stroke-width="4">${strokes}</svg>`
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}

/** Receives browsers' returns from the callback server. */
export const receiveDesktopSignIn: AuthCallbackReceiver = (params) => waiting.receive(params)?.then(landingPageOf)

function landingPageOf({ email, outcome }: Ended): LandingPage {
  switch (outcome) {
    case 'signed-in':
      return { kind: 'signed-in', email, service: GOOGLE }
    case 'declined':
      return { kind: 'declined', service: GOOGLE, signIn: true }
    case 'sign-up-refused':
      return { kind: 'sign-up-refused' }
    case 'canceled':
      return { kind: 'expired' }
  }
}

/** Signs out on this computer at once. Also ends the session on the server, unless another workspace on this computer uses it. */
export async function signOut(): Promise<void> {
  cancelSignIn()
  const token = getToken()
  if (token === undefined) return
  requireSavableKeys({ removes: true })
  const server = platformServices().apiBaseUrl()
  const isHeldElsewhere = sessionHeldElsewhere(token)
  setSessionToken(originOf(server), undefined)
  noteSignedOut(OUR_PROVIDER_CONFIG.type, [])
  platformServices().chooseDefaultModel({ replacing: 'ours' }).catch(captureFor('auth'))
  if (!isHeldElsewhere) await revokeSession(token, server)
}
