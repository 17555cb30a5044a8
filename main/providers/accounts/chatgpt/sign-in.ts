/*
 * Signs a person in to ChatGPT through their browser, with an authorization code and PKCE, and
 * signs them out again. `signInWithChatGPT` starts a wait in `loopback` and opens the page;
 * `receiveChatGPTCallback` delivers what the browser brought, after which the code is exchanged,
 * the ID token checked and the account stored. `running` lets a cancel or a sign-out reach the
 * latest sign-in. A cancel answers the caller at once, but an exchange under way still finishes so
 * that its tokens can be revoked.
 */
import type { ChatGPTSignIn } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { AIProviderConfigIdSchema, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { ulid } from 'ulid'
import { logger } from '../../../base/logger.ts'
import { publisher } from '../../../base/publisher.ts'
import { platformServices } from '../../../platform/services.ts'
import { AUTH_CALLBACK_PATHS, type LandingPage } from '../../../platform/sign-in/callbacks.ts'
import { createLoopbackSignIn, type CallbackParams } from '../../../platform/sign-in/loopback.ts'
import {
  BROWSER_TIMEOUT_MS,
  codeChallengeOf,
  mustBeKeepable,
  openInBrowser,
  randomSecret,
  SignInError,
  signInProblem,
} from '../../../platform/sign-in/browser-way.ts'
import { clockAdvice } from '../kept/clock-advice.ts'
import {
  chatGPTAccountsStatus,
  chatGPTGrants,
  chatGPTRegistrations,
  registrationFromTokens,
  revokeChatGPTTokens,
  withFormerToken,
  type ChatGPTRegistration,
} from './accounts.ts'
import { EXPIRED_ID_TOKEN, openIdConfiguration, validateIdToken, type IdTokenClaims } from './id-token.ts'
import { fetchSignInSetup, type SignInSetup } from './setup.ts'
import { postToken, type TokenResponse } from './tokens.ts'

/**
 * The plan scope is added from the served setup, both in the request and in `keep`, which assumes
 * the same list when an answer names no scopes.
 */
const SCOPES = ['openid', 'profile', 'email', 'offline_access']

const loopback = createLoopbackSignIn<ChatGPTSignIn>({ timeoutMs: BROWSER_TIMEOUT_MS })
/** The latest sign-in, while it is in progress. */
let running: { accountId: string | undefined; cancel: () => void } | undefined

type SigningIn = { accountId?: string | undefined; callbackPort: number; signal?: AbortSignal | undefined }

/**
 * Signs in through the person's browser, either to the given account, if it is known here, or to the one they use there. Another call
 * cancels the one that waits.
 */
export async function signInWithChatGPT({ accountId, callbackPort, signal }: SigningIn): Promise<ChatGPTSignIn> {
  const target = chatGPTRegistrations.find(accountId)
  const grant = target && chatGPTGrants.grantOf(target.id)
  // Taken before the first wait, so that `keep` can notice a sign-out that happens at any later
  // step.
  const begun = chatGPTRegistrations.beginSignIn()
  // The token request must repeat exactly the address that the page was opened with, so both use
  // this value.
  const redirectUri = `http://127.0.0.1:${callbackPort}${AUTH_CALLBACK_PATHS.chatgpt}`
  const own = new AbortController()
  const ended = loopback.start((received, state) => {
    // Also aborts a sign-in that was replaced before its browser opened.
    received.then((params) => params ?? own.abort()).catch(() => {})
    return runSignIn({ begun, own: own.signal, received, redirectUri, state, target })
  })
  const current = {
    accountId: target?.id,
    cancel: () => {
      own.abort()
      // `loopback` is shared. Without this check, a late cancel of a replaced sign-in could end
      // its successor.
      if (running === current) loopback.supersede()
    },
  }
  running = current
  signal?.addEventListener('abort', current.cancel, { once: true })
  // A signal that was aborted earlier fires no event, so it has to be checked as well.
  if (signal?.aborted) current.cancel()
  grant?.send({ type: 'signInStarted' })
  publisher.publish('chatgpt-account.updated', null)
  try {
    // Stops waiting on a cancel but doesn't stop `ended`, which goes on to revoke any tokens it
    // still receives.
    return await untilAborted(ended, own.signal, () => ({ outcome: 'canceled' }))
  } finally {
    signal?.removeEventListener('abort', current.cancel)
    grant?.send({ type: 'signInEnded' })
    // A newer sign-in may have taken over already, and it must stay cancelable.
    if (running === current) running = undefined
  }
}

/** Cancels the latest sign-in, whichever step it is at. It then returns "canceled". */
export const cancelChatGPTSignIn = () => running?.cancel()

/** Signs out of an account and cancels any sign-in to it. Returns whether ChatGPT has ended the session too. */
export function signOutOfChatGPT(id: AIProviderConfigId): Promise<{ revoked: boolean }> {
  // A sign-in that wasn't started for a known account has no `accountId` and isn't canceled here.
  // `begun` covers that case when its result is stored.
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
    // After a cancel, errors such as an aborted request are expected and are neither logged nor
    // shown.
    if (run.own.aborted) return { outcome: 'canceled' }
    logger.warn('ChatGPT sign-in failed', error)
    return { outcome: 'failed', error: signInProblem(error, 'ChatGPT') }
  }
}

async function signInSteps({ begun, own, received, redirectUri, state, target }: Run): Promise<ChatGPTSignIn> {
  // Comes first, so that nobody goes through the browser for a sign-in that couldn't be stored.
  await mustBeKeepable()
  const setup = await servedSetup(own)
  const { authorization_endpoint } = await openIdConfiguration(setup.discoveryUrl)
  // The discovery request takes no signal, so a cancel during it is noticed here, before a page
  // opens.
  if (own.aborted) return { outcome: 'canceled' }
  // The nonce must come back inside the ID token. The page gets only a hash of the verifier, which
  // itself is sent with the code.
  const [nonce, verifier] = [randomSecret(), randomSecret()]
  await openInBrowser(
    withQuery(authorization_endpoint, {
      client_id: setup.clientId,
      code_challenge: codeChallengeOf(verifier),
      code_challenge_method: 'S256',
      nonce,
      redirect_uri: redirectUri,
      resource: setup.resource,
      response_type: 'code',
      scope: [...SCOPES, setup.planScope].join(' '),
      state,
      // By default, the page that asks for permission to use the plan is shown only once.
      ...(target && { prompt: 'consent', ...(target.email && { login_hint: target.email }) }),
    }),
  )

  const params = await received
  if (!params) return { outcome: 'canceled' }
  // The code comes from the browser's address, so no more than 60 characters of it are shown.
  if (params.error && params.error !== 'access_denied') throw new SignInError(`ChatGPT refused the sign-in (${params.error.slice(0, 60)}).`)
  // `access_denied` gets past the line above and ends here, since it brings no code.
  if (!params.code) return { outcome: 'declined' }
  // Not aborted if the person cancels now: tokens that have been issued must be revoked.
  const { serverDate, tokens } = await postToken(setup.tokenUrl, {
    client_id: setup.clientId,
    code: params.code,
    code_verifier: verifier,
    grant_type: 'authorization_code',
    redirect_uri: redirectUri,
  })
  // If the ID token is refused or storing fails, the tokens are revoked without delaying the
  // error. The setup is passed along because `keep` may not have stored it yet.
  try {
    const claims = await identify({ nonce, serverDate, setup, tokens })
    // The last look at whether the person canceled. Nothing is awaited between this and the store,
    // so no cancel can slip in between.
    return await keep({ begun, claims, isCanceled: own.aborted, setup, tokens })
  } catch (error) {
    // Nobody will use these tokens.
    if (tokens.refresh_token) void revokeChatGPTTokens(setup.clientId, [tokens.refresh_token], setup)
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
/**
 * Only an expired token leads to advice about the clock, and only if the server's date gives a
 * reason for it. Other errors pass through unchanged.
 */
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

/** Stores the result of a sign-in, unless the person has canceled it or signed out of the account since it began. */
async function keep({ begun, claims, isCanceled, setup, tokens }: Brought): Promise<ChatGPTSignIn> {
  const { email, name, sub: subject } = claims
  const { clientId } = setup
  // Runs before the check for a cancel, so the setup is kept even if the account isn't.
  chatGPTRegistrations.keepSetup(setup)
  const kept = isCanceled
    ? ({ account: undefined, dropped: true } as const)
    : chatGPTRegistrations.keep({
        begun,
        subject,
        // An account that is already known keeps its ID and the time it was added, so whatever
        // refers to the connection stays valid. A new one gets a fresh ULID.
        make(previous) {
          const { addedAt, id } = previous ?? { addedAt: new Date().toISOString(), id: AIProviderConfigIdSchema.parse(ulid()) }
          // An answer without scopes grants the requested ones.
          const granted = { ...tokens, scope: tokens.scope ?? [...SCOPES, setup.planScope].join(' ') }
          const next = registrationFromTokens(granted, { addedAt, clientId, email, id, name, subject }, previous)
          return withFormerToken(next, previous?.refreshToken)
        },
      })
  // No account means that the person canceled or signed out since `begun`. Either way the new
  // tokens have no owner and are revoked.
  if (!kept.account) {
    if (tokens.refresh_token) await revokeChatGPTTokens(clientId, [tokens.refresh_token])
    return { outcome: 'canceled' }
  }
  const { id } = kept.account
  // The stored account may be new or differ from the one the sign-in was aimed at, whose grant is
  // the only one that `signInWithChatGPT` notifies.
  chatGPTGrants.grantOf(id).send({ type: 'signInEnded' })
  const status = chatGPTAccountsStatus().find((account) => account.id === id)
  return { outcome: status?.state === 'plan-disabled' ? 'plan-off' : 'signed-in', account: { id } }
}

function withQuery(address: string, query: Record<string, string>): string {
  const url = new URL(address)
  // `set` replaces a parameter of the same name but leaves others that the endpoint's address
  // already has.
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value)
  return url.href
}

const SERVICE = { name: 'ChatGPT' }

/** The page for the browser after it has returned. Undefined if no sign-in is waiting for what it brought. */
export function receiveChatGPTCallback(params: CallbackParams): Promise<LandingPage> | undefined {
  // The page waits for the whole sign-in, not just for the browser's return, so it can show a
  // failed exchange too. The reason for a failure goes to the caller of `signInWithChatGPT`, not
  // to the page.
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
