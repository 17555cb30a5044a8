import { createHash, generateKeyPairSync, randomUUID, sign } from 'node:crypto'
import { givePlatform, startLoopbackPlatform, type PlatformAnswer, type PlatformRequest } from '../../platform/platform.fixture.ts'
import { receiveChatGPTCallback } from './chatgpt/sign-in.ts'

type Held = 'code' | 'refresh' | 'revoke'
type Gate = { arrived: PromiseWithResolvers<void>; open: PromiseWithResolvers<void> }

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
const keys = generateKeyPairSync('rsa', { modulusLength: 2048 })
const KID = 'first'

/** A JWT signed by the issuer. A test can make parts of it invalid. */
export function signedToken(claims: object, { alg = 'RS256', kid = KID, key = keys.privateKey } = {}) {
  const text = `${encode({ alg, kid })}.${encode(claims)}`
  return `${text}.${sign('RSA-SHA256', Buffer.from(text), key).toString('base64url')}`
}

/**
 * OpenAI, xAI and the platform that knows their addresses, all on this computer. The issuer has its own key, rotates refresh tokens and
 * accepts each code once. The person answers in "the browser" at once, unless a test does something else.
 */
export async function startIssuer() {
  const server = await startLoopbackPlatform()
  const { url } = server
  const issuer = {
    ...server,
    person: { sub: 'person-1', email: 'robin@example.com', name: 'Robin' },
    /** The valid refresh tokens. */
    live: new Set<string>(),
    scopes: 'openid plan',
    tokens: {} as object,
    /** Claims of the ID token that a test changes. */
    claims: {} as object,
    setup: {
      clientId: 'client-1',
      issuer: 'https://issuer.test',
      discoveryUrl: `${url}/discovery`,
      tokenUrl: `${url}/token`,
      resource: `${url}/v1`,
      planScope: 'plan',
    },
    grokSetup: {
      issuer: `${url}/xai`,
      clientId: 'grok-client',
      apiBaseURL: `${url}/v1`,
      userURL: `${url}/xai/user`,
      settingsURL: `${url}/xai/settings`,
    },
    /** The pages that the app opened in the browser. */
    opened: [] as URL[],
    /** What the person does on a page. */
    browse: (page: URL): void => {
      if (page.pathname === '/authorize') void receiveChatGPTCallback(issuer.approve(page))
    },
    /** Approves the sign-in on the issuer's page. Returns what the browser brings back to the app. */
    approve(page: URL) {
      const { client_id, code_challenge, nonce, redirect_uri, state } = Object.fromEntries(page.searchParams)
      const code = `code-${randomUUID()}`
      codes.set(code, { challenge: code_challenge, client_id, nonce, redirect_uri, sub: issuer.person })
      return { code, state }
    },
    /** Holds one kind of request, either after or before it takes effect, until the test releases it. */
    hold(kind: Held): Gate {
      const gate = { arrived: Promise.withResolvers<void>(), open: Promise.withResolvers<void>() }
      gates.set(kind, gate)
      return gate
    },
    isLate: false,
    /** The answer of xAI's token endpoint once the person has entered the code. */
    tokenAnswer: ({ body }: PlatformRequest): PlatformAnswer | Promise<PlatformAnswer> => {
      const form = Object.fromEntries(new URLSearchParams(body))
      return form.device_code ? issue({ client_id: form.client_id, sub: issuer.person }) : token(body)
    },
  }
  const gates = new Map<Held, Gate>()
  const codes = new Map<string, { challenge: string; client_id: string; nonce: string; redirect_uri: string; sub: typeof issuer.person }>()

  async function held(kind: Held, answer: () => PlatformAnswer): Promise<PlatformAnswer> {
    const gate = gates.get(kind)
    if (!gate) return answer()
    gates.delete(kind)
    const early = issuer.isLate ? undefined : answer()
    gate.arrived.resolve()
    await gate.open.promise
    return early ?? answer()
  }

  function issue({ client_id, nonce, sub }: { client_id: string; nonce?: string; sub: object }): PlatformAnswer {
    const refresh_token = `secret-refresh-${randomUUID()}`
    issuer.live.add(refresh_token)
    const exp = Math.round(Date.now() / 1000) + 3600
    const claims = { iss: url, aud: client_id, exp, nonce, ...sub, ...issuer.claims }
    const access = { exp, jti: `secret-${randomUUID()}`, 'https://api.openai.com/auth': { chatgpt_plan_type: 'plus' } }
    const body = { access_token: signedToken(access), expires_in: 3600, refresh_token, scope: issuer.scopes, id_token: signedToken(claims) }
    return { body: { ...body, ...issuer.tokens } }
  }
  const refuse = (error: string, status = 400): PlatformAnswer => ({ status, body: { error } })

  function token(body: string) {
    const form = Object.fromEntries(new URLSearchParams(body))
    if (form.grant_type === 'authorization_code') {
      return held('code', () => {
        const asked = codes.get(form.code)
        codes.delete(form.code)
        const challenge = createHash('sha256').update(form.code_verifier).digest('base64url')
        const fits = asked?.challenge === challenge && asked.redirect_uri === form.redirect_uri && asked.client_id === form.client_id
        return fits ? issue(asked) : refuse('invalid_grant')
      })
    }
    return held('refresh', () =>
      issuer.live.delete(form.refresh_token) ? issue({ client_id: form.client_id, sub: issuer.person }) : refuse('invalid_grant'),
    )
  }

  server.answer('/chatgpt/sign-in-setup', () => ({ body: issuer.setup }))
  server.answer('/grok/sign-in-setup', () => ({ body: issuer.grokSetup }))
  server.answer('/discovery', {
    body: { issuer: url, authorization_endpoint: `${url}/authorize`, jwks_uri: `${url}/keys`, revocation_endpoint: `${url}/revoke` },
  })
  server.answer('/keys', { body: { keys: [{ ...keys.publicKey.export({ format: 'jwk' }), kid: KID }] } })
  server.answer('/token', ({ body }) => token(body))
  server.answer('/revoke', ({ body }) =>
    held('revoke', () => {
      issuer.live.delete(new URLSearchParams(body).get('token') ?? '')
      return {}
    }),
  )
  server.answer('/xai/device/code', {
    body: { device_code: 'device-1', user_code: 'ABCD-EFGH', verification_uri: `${url}/xai/device`, expires_in: 600, interval: 0.01 },
  })
  server.answer('/xai/token', issuer.tokenAnswer)
  server.answer('/xai/user', { body: { subscriptionTier: 'SuperGrok' } })
  server.answer('/xai/settings', { body: { subscription_tier_display: ' SuperGrok Monthly ' } })
  server.answer('/v1/models', ({ headers }) => ({ body: { models: [{ slug: 'gpt-9-terra' }] }, status: headers.authorization ? 200 : 401 }))

  givePlatform({
    apiBaseUrl: () => url,
    appVersion: '1.2.3',
    async openExternal(address) {
      const page = new URL(address)
      issuer.opened.push(page)
      issuer.browse(page)
      return true
    },
  })
  return issuer
}
