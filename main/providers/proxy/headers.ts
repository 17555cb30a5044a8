import { AI_GATEWAY_API_KEY_NOT_NEEDED, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { providerRow } from '@tesselwick/ai-gateway/lib/providers.ts'
import { CLIENT_SESSION_ID_HEADER } from '../../platform/headers.ts'
import type { ClientInfo } from '../server/gateway-context.ts'

const KEY_HEADERS = ['authorization', 'x-api-key', 'x-goog-api-key']
const CLIENT_HEADERS = ['x-client-name', 'x-client-version', 'x-client-platform', 'x-client-arch', CLIENT_SESSION_ID_HEADER]
/** Headers about a single connection, or about how the body was encoded on it, not about the message. */
const CONNECTION_HEADERS = ['connection', 'keep-alive', 'proxy-connection', 'te', 'trailer', 'transfer-encoding', 'upgrade']

/** Replaces any credentials by the connection's. Throws if the key can't be sent in a request. */
export function setProviderAuthHeaders(headers: Headers, { apiKey, type }: Pick<AIProviderConfig, 'apiKey' | 'type'>) {
  removeKeys(headers)
  if (!apiKey || apiKey === AI_GATEWAY_API_KEY_NOT_NEEDED) return
  const key = sendableKey(apiKey)
  const { headers: more = {}, keyHeaders = ['authorization'] } = providerRow(type).api
  for (const name of keyHeaders) headers.set(name, name === 'authorization' ? `Bearer ${key}` : key)
  for (const [name, value] of Object.entries(more)) headers.set(name, value)
}

/** The key can't be sent. Pages of providers show dots in place of a key's letters, and people copy those. */
export class UnsendableKeyError extends Error {
  constructor() {
    super('This API key has a character that no key can have. Enter it again.')
  }
}

/**
 * Removes spaces that were pasted with a key. Other invalid characters are refused here, because the error of `Headers` would quote the
 * key.
 */
function sendableKey(apiKey: string): string {
  const key = apiKey.trim()
  if (/[^\t\x20-\x7e\x80-\xff]/.test(key)) throw new UnsendableKeyError()
  return key
}

export function removeKeys(headers: Headers) {
  for (const name of KEY_HEADERS) headers.delete(name)
}

/** For servers without keys, people enter a word such as "none", which the server's error messages may also contain. */
const SHORTEST_SECRET = 12

/** Removes the request's keys from an error response. Some providers quote the key that they reject, and it would stay in the chat. */
export function withoutKeys(response: Response, sent: Headers): Response {
  if (response.ok || !response.body) return response
  const keys = KEY_HEADERS.map((name) => (sent.get(name) ?? '').replace(/^Bearer /, '')).filter((key) => key.length >= SHORTEST_SECRET)
  const pieces: Uint8Array[] = []
  const removal = new TransformStream<Uint8Array, Uint8Array>({
    transform: (piece) => void pieces.push(piece),
    flush(controller) {
      // Latin-1 keeps every byte, so that the rest of the body doesn't change.
      let text = Buffer.concat(pieces).toString('latin1')
      for (const key of keys) text = text.replaceAll(key, '***')
      controller.enqueue(Buffer.from(text, 'latin1'))
    },
  })
  return new Response(response.body.pipeThrough(removal), response)
}

/** Says which build of the app is asking. Only the app's own platform gets this. */
export function setClientHeaders(headers: Headers, client: ClientInfo, sessionId?: string) {
  headers.set('x-client-name', client.clientName)
  headers.set('x-client-version', client.clientVersion)
  headers.set('x-client-platform', client.clientPlatform)
  headers.set('x-client-arch', client.clientArch)
  if (sessionId) headers.set(CLIENT_SESSION_ID_HEADER, sessionId)
}

/** The headers of a request to the proxy that are meant for the provider. */
export function headersForProvider(incoming: Headers): Headers {
  const headers = new Headers(incoming)
  for (const name of [...CONNECTION_HEADERS, ...CLIENT_HEADERS, 'host', 'expect']) headers.delete(name)
  // A compressed stream would arrive late and in large pieces.
  headers.set('accept-encoding', 'identity')
  return headers
}

/** The headers of a provider's response, whose body has already been decompressed. */
export function headersForClient(response: Response): Headers {
  const headers = new Headers(response.headers)
  for (const name of CONNECTION_HEADERS) headers.delete(name)
  if (headers.has('content-encoding')) {
    headers.delete('content-encoding')
    headers.delete('content-length')
  }
  return headers
}
