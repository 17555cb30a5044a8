/*
 * Checks that an ID token came from the issuer and belongs to one particular sign-in, then returns
 * its claims. The header decides which published key applies, and the payload is parsed only after
 * the signature has held. The discovery document is remembered between calls and also tells the
 * sign-in which page to open, while the keys are requested for each validation.
 */
import { createPublicKey, verify, type JsonWebKeyInput } from 'node:crypto'
import { z } from 'zod'
import { readJson } from '../../../platform/requests/read-json.ts'
import { FETCH_TIMEOUT_MS } from '../kept/served-setup.ts'
import { SafeAddressSchema } from '../kept/token-request.ts'
import type { SignInSetup } from './setup.ts'

const DiscoverySchema = z.object({
  issuer: z.string(),
  authorization_endpoint: SafeAddressSchema,
  jwks_uri: SafeAddressSchema,
  revocation_endpoint: SafeAddressSchema,
})
type Discovery = z.infer<typeof DiscoverySchema>
const HeaderSchema = z.object({ alg: z.string().optional(), kid: z.string().optional() })
/**
 * Loose, because the schema must let the key material through: a plain object would strip the
 * fields that `createPublicKey` needs.
 */
const KeysSchema = z.object({ keys: z.array(z.looseObject({ kid: z.string().optional(), kty: z.string().optional() })) })
const IdTokenClaimsSchema = z.object({
  iss: z.string(),
  aud: z.union([z.string(), z.array(z.string())]),
  exp: z.number(),
  nonce: z.string().optional(),
  sub: z.string().min(1),
  email: z.string().optional(),
  name: z.string().optional(),
})
export type IdTokenClaims = z.infer<typeof IdTokenClaimsSchema>

/**
 * Holds the promise rather than the result, so calls that overlap share one request.
 */
let asked: { address: string; answer: Promise<Discovery> } | undefined

/** The issuer's published configuration, requested only once. */
export async function openIdConfiguration(address: string): Promise<Discovery> {
  if (asked?.address === address) return asked.answer
  const own = { address, answer: readDocument(address, DiscoverySchema) }
  asked = own
  try {
    return await own.answer
  } catch (error) {
    // A failure is forgotten so that the next call can try again. If another address has taken the
    // place meanwhile, its entry stays.
    if (asked === own) asked = undefined
    throw error
  }
}

async function readDocument<Value>(address: string, schema: z.ZodType<Value>): Promise<Value> {
  const response = await fetch(address, { signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) })
  if (!response.ok) {
    // The body won't be read, so it is canceled to release the connection.
    await response.body?.cancel()
    throw new Error(`The issuer answered ${response.status}`)
  }
  return schema.parse(await readJson(response))
}

type Validating = { clientId: string; idToken: string; nonce: string; setup: Pick<SignInSetup, 'discoveryUrl' | 'issuer'> }

export const EXPIRED_ID_TOKEN = 'The ID token has expired'

/** Returns an ID token's claims after checking that the issuer made it for exactly this sign-in. Throws otherwise. */
export async function validateIdToken({ clientId, idToken, nonce, setup }: Validating): Promise<IdTokenClaims> {
  const segments = idToken.split('.')
  const [header, payload, signature] = segments
  // An empty signature passes here, so a token with `alg` "none" is refused for its algorithm
  // instead.
  if (segments.length !== 3 || !header || !payload || signature === undefined) throw new Error('Malformed ID token')
  const { alg, kid } = read(header, HeaderSchema)
  if (alg !== 'RS256') throw new Error(`Unexpected ID token algorithm ${alg}`)

  const { issuer, jwks_uri } = await openIdConfiguration(setup.discoveryUrl)
  const { keys } = await readDocument(jwks_uri, KeysSchema)
  const key = keys.find((each) => each.kid === kid)
  if (!key) throw new Error('No signing key matches the ID token')
  if (!isSigned(`${header}.${payload}`, signature, key)) throw new Error("The ID token's signature is invalid")

  const claims = read(payload, IdTokenClaimsSchema)
  if (claims.iss !== issuer && claims.iss !== setup.issuer) throw new Error('The ID token came from an unexpected issuer')
  // `aud` may be a string or a list: "client-1" and ["other", "client-1"] both fit client-1.
  if (![claims.aud].flat().includes(clientId)) throw new Error('The ID token was issued to a different client')
  // `exp` is in seconds and `Date.now()` in milliseconds.
  if (claims.exp * 1000 < Date.now()) throw new Error(EXPIRED_ID_TOKEN)
  if (claims.nonce !== nonce) throw new Error('The ID token does not match this sign-in')
  return claims
}

/**
 * The signature covers the encoded segments as sent, not the decoded JSON. A key that can't be
 * imported counts as a failed check.
 */
function isSigned(text: string, signature: string, jwk: JsonWebKeyInput['key']): boolean {
  try {
    const key = createPublicKey({ format: 'jwk', key: jwk })
    return key.asymmetricKeyType === 'rsa' && verify('RSA-SHA256', Buffer.from(text), key, Buffer.from(signature, 'base64url'))
  } catch {
    return false
  }
}

/**
 * Decoding base64url skips invalid characters without throwing, so a garbled segment fails in
 * `JSON.parse` or at the schema, with the same message.
 */
function read<Value>(segment: string, schema: z.ZodType<Value>): Value {
  let content: unknown
  try {
    content = JSON.parse(Buffer.from(segment, 'base64url').toString())
  } catch {
    throw new Error('Malformed ID token')
  }
  const parsed = schema.safeParse(content)
  if (!parsed.success) throw new Error('Malformed ID token')
  return parsed.data
}
