import type { ChatGPTSignIn } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { AIProviderConfigIdSchema, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { ulid } from 'ulid'
import { logger } from '../../../base/logger.ts'
import { publisher } from '../../../base/publisher.ts'
import { platformServices } from '../../../platform/from-above.ts'
import { AUTH_CALLBACK_PATHS, type LandingPage } from '../../../platform/sign-in/callbacks.ts'
import { createLoopbackSignIn, type CallbackParams } from '../../../platform/sign-in/loopback.ts'
import {
  BROWSER_TIMEOUT_MS,
  challengeOf,
  mustBeKeepable,
  openInBrowser,
  randomSecret,
  SignInError,
  wordsOf,
} from '../../../platform/sign-in/browser-way.ts'
import { clockAdvice } from '../kept/clock-advice.ts'
import {
  chatGPTAccountsStatus,
  chatGPTGrants,
  chatGPTRegistrations,
  registrationFromTokens,
  revoke,
  withFormerToken,
  type ChatGPTRegistration,
} from './accounts.ts'
import { EXPIRED_ID_TOKEN, openIdConfiguration, validateIdToken, type IdTokenClaims } from './id-token.ts'
import { fetchSignInSetup, type SignInSetup } from './setup.ts'
import { postToken, type TokenResponse } from './tokens.ts'

const SCOPES = ['openid', 'profile', 'email', 'offline_access']

const loopback = createLoopbackSignIn<ChatGPTSignIn>({ timeoutMs: BROWSER_TIMEOUT_MS })
/** The sign-in that was begun last, if it has not ended. */
let running: { accountId: string | undefined; cancel: () => void } | undefined

type SigningIn = { accountId?: string | undefined; callbackPort: number; signal?: AbortSignal | undefined }

/**
 * Signs in through the person's browser: to the account named, if it is one of ours, else to whichever account they use there. A
 * further one ends the one that waits.
 */
export async function signInWithChatGPT({ accountId, callbackPort, signal }: SigningIn): Promise<ChatGPTSignIn> {
  const target = chatGPTRegistrations.find(accountId)
  const grant = target && chatGPTGrants.grantOf(target.id)
  const begun = chatGPTRegistrations.beginSignIn()
  const redirectUri = `http://127.0.0.1:${callbackPort}${AUTH_CALLBACK_PATHS.chatgpt}`
  const own = new AbortController()
  const ended = loopback.start((received, state) => {
    // A sign-in that another one took the place of also ends before the browser is open.
    received.then((params) => params ?? own.abort()).catch(() => {})
    return runSignIn({ begun, own: own.signal, received, redirectUri, state, target })
  })
  const current = {
    accountId: target?.id,
    cancel: () => {
      own.abort()
      if (running === current) loopback.supersede()
    },
  }
  running = current
  signal?.addEventListener('abort', current.cancel, { once: true })
  if (signal?.aborted) current.cancel()
  grant?.send({ type: 'signInStarted' })
  publisher.publish('chatgpt-account.updated', null)
  try {
    return await untilAborted(ended, own.signal, () => ({ outcome: 'canceled' }))
  } finally {
    signal?.removeEventListener('abort', current.cancel)
    grant?.send({ type: 'signInEnded' })
    if (running === current) running = undefined
  }
}

/** Ends the sign-in that was begun last, at whichever step it is: it answers "canceled". */
export const cancelChatGPTSignIn = () => running?.cancel()

/** Signs out of an account, and ends a sign-in to it. Answers whether ChatGPT has ended the session too. */
export function signOutOfChatGPT(id: AIProviderConfigId): Promise<{ revoked: boolean }> {
  if (running?.accountId === id) running.cancel()
  return chatGPTGrants.signOut(id)
}

type Run = {
  begun: number
  own: AbortSignal
  received: Promise<CallbackParams | null>
  redirectUri: string
  state: string
  target: ChatGPTRegistration | undefined
}

async function runSignIn(run: Run): Promise<ChatGPTSignIn> {
  try {
    return await signInSteps(run)
  } catch (error) {
    if (run.own.aborted) return { outcome: 'canceled' }
    logger.warn('ChatGPT sign-in failed', error)
    return { outcome: 'failed', error: wordsOf(error, 'ChatGPT') }
  }
}

async function signInSteps({ begun, own, received, redirectUri, state, target }: Run): Promise<ChatGPTSignIn> {
  await mustBeKeepable()
  const setup = await servedSetup(own)
  const { authorization_endpoint } = await openIdConfiguration(setup.discoveryUrl)
  if (own.aborted) return { outcome: 'canceled' }
  const [nonce, verifier] = [randomSecret(), randomSecret()]
  await openInBrowser(
    withQuery(authorization_endpoint, {
      client_id: setup.clientId,
      code_challenge: challengeOf(verifier),
      code_challenge_method: 'S256',
      nonce,
      redirect_uri: redirectUri,
      resource: setup.resource,
      response_type: 'code',
      scope: [...SCOPES, setup.planScope].join(' '),
      state,
      // The page on which the plan's use is allowed comes only once by itself.
      ...(target && { prompt: 'consent', ...(target.email && { login_hint: target.email }) }),
    }),
  )

  const params = await received
  if (!params) return { outcome: 'canceled' }
  if (params.error && params.error !== 'access_denied') throw new SignInError(`ChatGPT refused the sign-in (${params.error.slice(0, 60)}).`)
  if (!params.code) return { outcome: 'declined' }
  // Not cut short by whoever gives up now: what was issued by then has to be given back.
  const { serverDate, tokens } = await postToken(setup.tokenUrl, {
    client_id: setup.clientId,
    code: params.code,
    code_verifier: verifier,
    grant_type: 'authorization_code',
    redirect_uri: redirectUri,
  })
  try {
    const claims = await identify({ nonce, serverDate, setup, tokens })
    return await keep({ begun, claims, isCanceled: own.aborted, setup, tokens })
  } catch (error) {
    // Nobody holds what was issued.
    if (tokens.refresh_token) void revoke(setup.clientId, [tokens.refresh_token], setup)
    throw error
  }
}

async function servedSetup(signal: AbortSignal): Promise<SignInSetup> {
  const setup = await fetchSignInSetup(signal)
  if (setup) return setup
  throw new SignInError(
    platformServices().apiBaseUrl()
      ? 'Signing in to ChatGPT isn’t possible right now. Check your connection and try again.'
      : 'Signing in to ChatGPT isn’t possible in this build of Tesselwick: it has no address to ask how.',
  )
}

type Identifying = { nonce: string; serverDate: string | null; setup: SignInSetup; tokens: TokenResponse }
async function identify({ nonce, serverDate, setup, tokens }: Identifying): Promise<IdTokenClaims> {
  try {
    return await validateIdToken({ clientId: setup.clientId, idToken: tokens.id_token ?? '', nonce, setup })
  } catch (error) {
    const isLate = error instanceof Error && error.message === EXPIRED_ID_TOKEN
    const advice = isLate ? clockAdvice(serverDate) : undefined
    throw advice ? new SignInError(advice) : error
  }
}

type Brought = { begun: number; claims: IdTokenClaims; isCanceled: boolean; setup: SignInSetup; tokens: TokenResponse }

/** Keeps what the sign-in brought, unless the person has given it up, or signed out of the account, since it began. */
async function keep({ begun, claims, isCanceled, setup, tokens }: Brought): Promise<ChatGPTSignIn> {
  const { email, name, sub: subject } = claims
  const { clientId } = setup
  chatGPTRegistrations.keepSetup(setup)
  const kept = isCanceled
    ? ({ account: undefined, dropped: true } as const)
    : chatGPTRegistrations.keep({
        begun,
        subject,
        make(previous) {
          const { addedAt, id } = previous ?? { addedAt: new Date().toISOString(), id: AIProviderConfigIdSchema.parse(ulid()) }
          // An answer that names no scopes grants those that were asked for.
          const granted = { ...tokens, scope: tokens.scope ?? [...SCOPES, setup.planScope].join(' ') }
          const next = registrationFromTokens(granted, { addedAt, clientId, email, id, name, subject }, previous)
          return withFormerToken(next, previous?.refreshToken)
        },
      })
  if (!kept.account) {
    if (tokens.refresh_token) await revoke(clientId, [tokens.refresh_token])
    return { outcome: 'canceled' }
  }
  const { id } = kept.account
  chatGPTGrants.grantOf(id).send({ type: 'signInEnded' })
  const status = chatGPTAccountsStatus().find((account) => account.id === id)
  return { outcome: status?.state === 'plan-disabled' ? 'plan-off' : 'signed-in', account: { id } }
}

function withQuery(address: string, query: Record<string, string>): string {
  const url = new URL(address)
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value)
  return url.href
}

const SERVICE = { name: 'ChatGPT' }

/** What the browser shows once it has brought the person back. Nothing, if no sign-in waits for what it brought. */
export function receiveChatGPTCallback(params: CallbackParams): Promise<LandingPage> | undefined {
  return loopback.receive(params)?.then((ended): LandingPage => {
    switch (ended.outcome) {
      case 'signed-in':
      case 'plan-off': {
        const email = chatGPTRegistrations.find(ended.account.id)?.email
        return { kind: 'signed-in', service: SERVICE, ...(email !== undefined && { email }) }
      }
      case 'declined':
        return { kind: 'declined', service: SERVICE, signIn: true }
      case 'canceled':
        return { kind: 'expired' }
      case 'failed':
        return { kind: 'failed', connecting: SERVICE.name }
    }
  })
}
