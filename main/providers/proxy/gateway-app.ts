import type { AIProviderConfig, AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { UNREACHABLE_CODE } from '@tesselwick/ai-gateway/lib/provider-failure/unreachable-code.ts'
import { Hono, type Context, type ErrorHandler } from 'hono'
import { AI_GATEWAY_API_PATH, type GatewayEnv } from '../server/gateway-context.ts'
import { createAuthMiddleware } from '../server/guards.ts'
import { apiURL, readInternalURL } from './addresses.ts'
import { rewriteChatGPTAccountResponsesBody } from './chatgpt-account.ts'
import { CLIENT_SESSION_ID_HEADER } from '../../platform/headers.ts'
import { headersForClient, headersForProvider, setClientHeaders, setProviderAuthHeaders, withoutKeys } from './headers.ts'
import { sendToOllama } from './ollama/send-to-ollama.ts'
import { readPlatformRefusal, releaseWhenBodyEnds } from './platform.ts'
import { withOwnStatus } from './refused-with-success.ts'
import { collapseResponsesStream, guardResponsesStream, type EndedEarlyReport } from './responses-stream.ts'
import { sendToProvider, UnreachableError, type ProviderRequest } from './send-to-provider.ts'
import { wholeAnswer } from './whole-answer.ts'

type GatewayRequest = Context<GatewayEnv>

/** Forwards the model clients' requests to their providers. Only this adds the providers' keys. */
export function createAIGatewayApp(): Hono<GatewayEnv> {
  const app = new Hono<GatewayEnv>()
  app.use(`${AI_GATEWAY_API_PATH}/*`, createAuthMiddleware())
  app.all(`${AI_GATEWAY_API_PATH}/*`, forward)
  app.onError(gatewayErrorHandler)
  return app
}

/** Model clients can read an error from a body in this format, so that its message reaches the chat. */
const errorBody = (message: string, more: { code?: string; why?: string | undefined } = {}) => ({
  error: { message, type: 'gateway_error', ...more },
  type: 'error',
})

const gatewayErrorHandler: ErrorHandler<GatewayEnv> = (error, context) => {
  if (!context.req.raw.signal.aborted) context.var.captureException(error)
  return context.json(errorBody(error.message, error instanceof UnreachableError ? { code: UNREACHABLE_CODE, why: error.why } : {}), 500)
}

async function forward(context: GatewayRequest): Promise<Response> {
  const { id, path, query } = readInternalURL(context.req.url)
  // If the computer was asleep for long, an account's token has expired, and the request waits for a new one.
  await context.var.refreshExpiredCredentials?.(id as AIProviderConfigId)
  const config = context.var.getAIProviderConfigs().find((one) => one.id === id)
  if (!config) return context.json(errorBody(`Provider config for ${id} not found`), 404)

  const { method, signal } = context.req.raw
  const headers = headersForProvider(context.req.raw.headers)
  setProviderAuthHeaders(headers, config)
  const request: ProviderRequest = { url: apiURL({ config, path }) + query, method, headers, signal }
  const isResponses = method === 'POST' && path.endsWith('/responses')
  const isOllamas = config.type === 'ollama' && method === 'POST' && path === '/chat/completions'
  const send = async () => {
    if (isResponses) return sendResponses(context, config, request)
    if (!isOllamas) return askProvider({ ...request, body: context.req.raw.body })
    headers.delete('content-length')
    const text = await context.req.text()
    return askProvider(request, () => sendToOllama(config, text, request))
  }
  const response = config.type === 'tesselwick' ? await sendToPlatform(context, request, path, send) : await send()
  if (response.status === 401) context.var.credentialsRefused?.(config.id)
  const body = response.body && cutWhenItFails(response.body, () => context.env.outgoing.destroy())
  return new Response(body, { status: response.status, statusText: response.statusText, headers: headersForClient(response) })
}

const askProvider = async (request: ProviderRequest, send = sendToProvider) =>
  withoutKeys(wholeAnswer(await withOwnStatus(await send(request))), request.headers)

/** If a body breaks off, the client must notice that too and not take it for complete. `cut` closes the connection. */
function cutWhenItFails(body: ReadableStream<Uint8Array>, cut: () => void): ReadableStream<Uint8Array> {
  const reader = body.getReader()
  return new ReadableStream(
    {
      async pull(controller) {
        try {
          const { done, value } = await reader.read()
          if (!done) return controller.enqueue(value)
        } catch {
          cut()
        }
        controller.close()
      },
      cancel: (reason) => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  )
}

/** Sends a request of the Responses API. It may be sent twice, and those for a ChatGPT account are converted first. */
async function sendResponses(context: GatewayRequest, config: AIProviderConfig, request: ProviderRequest): Promise<Response> {
  const { signal } = context.req.raw
  const text = await context.req.text()
  let body = text
  let mustCollapse = false
  if (config.type === 'chatgpt-account') {
    const sessionId = context.req.header(CLIENT_SESSION_ID_HEADER)
    const rewritten = rewriteChatGPTAccountResponsesBody(JSON.parse(text) as Record<string, unknown>, { sessionId })
    body = JSON.stringify(rewritten.body)
    mustCollapse = !rewritten.streamed
  }
  request.headers.delete('content-length')
  const onEndedEarly = (report: EndedEarlyReport) =>
    context.var.captureException(new Error('A provider ended a reply early'), { providerId: config.type, data: report })
  const response = await guardResponsesStream({ send: () => askProvider({ ...request, body }), onEndedEarly, signal })
  return mustCollapse ? collapseResponsesStream(response) : response
}

/** Sends a request to the app's own platform, which handles only a few per person at a time and says why it refuses one. */
async function sendToPlatform(
  context: GatewayRequest,
  { headers }: ProviderRequest,
  path: string,
  send: () => Promise<Response>,
): Promise<Response> {
  const { clientInfo, hostedLimiter, reportPlatformRefusal } = context.var
  const { signal } = context.req.raw
  const sessionId = context.req.header(CLIENT_SESSION_ID_HEADER)
  setClientHeaders(headers, clientInfo, sessionId)
  const release = await hostedLimiter?.acquire({ key: sessionId ?? 'shared', signal })
  let response: Response
  try {
    response = await send()
  } catch (error) {
    release?.()
    throw error
  }
  if (response.ok) return release ? releaseWhenBodyEnds(response, release, signal) : response
  const refusal = readPlatformRefusal(response.clone(), path).then((read) => {
    if (read) reportPlatformRefusal?.(read)
    return read?.code
  })
  return releaseWhenBodyEnds(response, () => void refusal.then((code) => release?.({ refusal: code })), signal)
}
