import {
  Client,
  INTERNAL_ERROR,
  StreamableHTTPClientTransport,
  type OAuthClientProvider,
  type Transport,
} from '@modelcontextprotocol/client'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import { metClosedSocket } from '../connections/kept-sockets.ts'
import { checkAppUrl } from '../../files/sites/check-app-url.ts'
import { connectionError, McpFailure } from './failures.ts'
import { fetchNamedBy, fetchSignedIn } from './fetch.ts'
import { noteGoodbye } from './goodbyes.ts'
import { createSchemaValidator } from './own-schemas.ts'

/** How to reach a hosted server, and the credential to send. */
type McpConnectionConfig = {
  url: string
  auth: { kind: 'none' } | { kind: 'bearer'; value: string } | { kind: 'header'; header: string; value: string }
}
export type McpOperation<Value> = (client: Client) => Promise<Value>

/** Without a key, no credential is sent, so that the server's refusal says plainly what is missing. */
export function mcpConnectionConfig({ auth, url }: AppManifestOf<'mcp'>, credential: string | undefined): McpConnectionConfig {
  if (auth.kind === 'none' || auth.kind === 'oauth' || !credential) return { url, auth: { kind: 'none' } }
  return {
    url,
    auth: auth.kind === 'bearer' ? { kind: 'bearer', value: credential } : { kind: 'header', header: auth.header, value: credential },
  }
}

/** Runs one operation on a hosted server over a connection of its own. */
export async function withMcpClient<Value>(
  authProvider: OAuthClientProvider | undefined,
  { auth, url: address }: McpConnectionConfig,
  operation: McpOperation<Value>,
  signal?: AbortSignal,
): Promise<Result<Value, McpFailure>> {
  const url = URL.parse(address)
  const refusal = url ? checkAppUrl(url) : `Invalid MCP server URL: ${address}`
  if (!url || refusal) return fail(new McpFailure('connect', refusal ?? ''))
  const headers: Record<string, string> =
    auth.kind === 'none' ? {} : auth.kind === 'bearer' ? { authorization: `Bearer ${auth.value}` } : { [auth.header]: auth.value }
  const run = () => {
    const ask = authProvider ? fetchSignedIn(url, authProvider) : fetchNamedBy(url)
    const transport = new HostedTransport(url, {
      // The transport sends its goodbye as it closes, which ends all other requests.
      fetch: (to, init) => ask(to, init?.method === 'DELETE' ? { ...init, signal: AbortSignal.timeout(GOODBYE_WITHIN_MS) } : init),
      // If one tool needs more permissions, the sign-in itself is still valid.
      onInsufficientScope: 'throw',
      ...(authProvider
        ? { authProvider, requestInit: { ...(signal && { signal }) } }
        : { requestInit: { headers, ...(signal && { signal }) } }),
    })
    return runWithTransport(transport, operation, { ...(signal && { signal }) })
  }
  const result = await run()
  // The connection failed before the operation began, so it is safe to repeat.
  return !result.ok && result.error.reason === 'connect' && metClosedSocket(result.error.cause) ? run() : result
}

/** Servers need not answer notifications at once. If a server hangs on one, nothing else ends the wait. */
const WORD_TAKEN_WITHIN_MS = 60_000

const GOODBYE_WITHIN_MS = 10_000

/**
 * Ends its session on the server as it closes. Reports an error if the stream of an answer breaks off, as when a server restarts or a proxy
 * times out. The library would go on waiting.
 */
class HostedTransport extends StreamableHTTPClientTransport {
  override send(...[message, options]: Parameters<StreamableHTTPClientTransport['send']>): Promise<void> {
    const asked = !Array.isArray(message) && 'method' in message && 'id' in message ? message.id : undefined
    const onRequestStreamEnd = () => {
      // If the answer had already arrived, nobody is waiting and this is ignored.
      if (asked !== undefined) this.onmessage?.({ jsonrpc: '2.0', id: asked, error: { code: INTERNAL_ERROR, message: BROKEN_OFF } })
    }
    const requestSignal = asked === undefined ? AbortSignal.timeout(WORD_TAKEN_WITHIN_MS) : undefined
    return super.send(message, { ...options, onRequestStreamEnd, ...(requestSignal && { requestSignal }) })
  }
  override close(): Promise<void> {
    noteGoodbye(this.terminateSession())
    return super.close()
  }
}
const BROKEN_OFF = 'The server broke off its answer. What it was asked to do may be done all the same.'

/** Connects, runs the operation and always closes. `furtherWords` returns what the server said outside its protocol. */
export async function runWithTransport<Value>(
  transport: Transport,
  operation: McpOperation<Value>,
  { furtherWords, signal }: { furtherWords?: () => string | undefined; signal?: AbortSignal } = {},
): Promise<Result<Value, McpFailure>> {
  const client = new Client({ name: 'Tesselwick', version: '1.0.0' }, { jsonSchemaValidator: createSchemaValidator() })
  try {
    await untilAborted(client.connect(transport, { ...(signal && { signal }) }), signal)
  } catch (error) {
    await transport.close().catch(() => {})
    return fail(connectionError(error, 'connect', furtherWords?.()))
  }
  try {
    // Not every request of an operation listens to the signal, and a server on this computer may never answer.
    return ok(await untilAborted(operation(client), signal))
  } catch (error) {
    return fail(connectionError(error, 'protocol', furtherWords?.()))
  } finally {
    await client.close().catch(() => {})
  }
}
