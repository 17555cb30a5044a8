import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { z } from 'zod'
import { AUTH_CALLBACK_PATHS, type LandingPage } from '../../platform/sign-in/callbacks.ts'
import { createLoopbackSignIn, type CallbackParams } from '../../platform/sign-in/loopback.ts'
import { readJson } from '../../platform/requests/read-json.ts'
import { BROWSER_TIMEOUT_MS, codeChallengeOf, mustBeKeepable, openInBrowser, randomSecret } from '../../platform/sign-in/browser-way.ts'
import { REFRESH_TIMEOUT_MS } from './kept/token-request.ts'

const AUTHORIZE_URL = 'https://openrouter.ai/auth'
const EXCHANGE_URL = 'https://openrouter.ai/api/v1/auth/keys'

type OpenRouterOutcome = 'canceled' | 'connected' | 'declined'
const loopback = createLoopbackSignIn<OpenRouterOutcome>({ timeoutMs: BROWSER_TIMEOUT_MS })
/** Belongs to the latest connection. */
let current = new AbortController()

type Keeping = {
  /** Must resolve only once the key is stored: the browser then shows success. */
  save: (key: string) => Promise<void>
  exchangeURL?: string
}
type Connecting = Keeping & { authorizeURL?: string; callbackPort: number; keyLabel?: string | undefined }

/** Has OpenRouter create a key for this app, on a page in the person's browser. Another call cancels the one that waits. */
export function connectOpenRouter({
  authorizeURL = AUTHORIZE_URL,
  callbackPort,
  keyLabel,
  ...keeping
}: Connecting): Promise<OpenRouterOutcome> {
  cancelOpenRouterConnection()
  const { signal } = (current = new AbortController())
  const verifier = randomSecret()
  const connect = async (received: Promise<CallbackParams | null>, state: string) => {
    await mustBeKeepable()
    signal.throwIfAborted()
    const page = new URL(authorizeURL)
    page.search = new URLSearchParams({
      callback_url: `http://127.0.0.1:${callbackPort}${AUTH_CALLBACK_PATHS.openrouter}`,
      code_challenge: codeChallengeOf(verifier),
      code_challenge_method: 'S256',
      key_label: keyLabel ? `${APP_NAME} (${keyLabel})` : APP_NAME,
      state,
    }).toString()
    await openInBrowser(page.href)
    return runConnect({ ...keeping, received, signal, verifier })
  }
  return loopback.start((received, state) =>
    connect(received, state).catch((error: unknown) => {
      if (signal.aborted) return 'canceled'
      throw error
    }),
  )
}

const KeySchema = z.object({ key: z.string().min(1) })

/** Continues after the browser has been opened. */
async function runConnect({
  exchangeURL = EXCHANGE_URL,
  received,
  save,
  signal,
  verifier,
}: Keeping & { received: Promise<CallbackParams | null>; signal: AbortSignal; verifier: string }): Promise<OpenRouterOutcome> {
  const params = await received
  if (!params) return 'canceled'
  if (!params.code) return 'declined'
  const response = await fetch(exchangeURL, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ code: params.code, code_challenge_method: 'S256', code_verifier: verifier }),
    redirect: 'error',
    signal: AbortSignal.any([signal, AbortSignal.timeout(REFRESH_TIMEOUT_MS)]),
  })
  if (!response.ok) {
    await response.body?.cancel()
    throw new Error(`OpenRouter didn't create a key (${response.status})`)
  }
  await save(KeySchema.parse(await readJson(response)).key)
  return 'connected'
}

/** Cancels the latest connection, whichever step it is at. It then returns "canceled" and stores no key. */
export function cancelOpenRouterConnection() {
  current.abort()
  loopback.supersede()
}

const SERVICE = { name: 'OpenRouter' }

/** The page for the browser after it has returned. Undefined if no connection is waiting for what it brought. */
export function receiveOpenRouterCallback(params: CallbackParams): Promise<LandingPage> | undefined {
  return loopback.receive(params)?.then(
    (outcome): LandingPage => {
      if (outcome === 'canceled') return { kind: 'expired' }
      return { kind: outcome, service: SERVICE }
    },
    (): LandingPage => ({ kind: 'failed', connecting: SERVICE.name }),
  )
}
