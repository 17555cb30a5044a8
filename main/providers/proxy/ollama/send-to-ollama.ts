/*
 * Sends a chat request to Ollama's own chat endpoint and returns the reply in the form the client
 * expects. The request is parsed and measured first, and if either step gives nothing, the
 * unchanged text goes to the original URL. Otherwise the window's limit is noted, the converted
 * body is sent, and the answer is converted back: as events if a stream was asked for and
 * succeeds, else as one JSON object.
 */
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { baseURLWithDefault, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { noteReportedContextLength } from '@tesselwick/ai-gateway/lib/reported-context.ts'
import { sendToProvider, type ProviderRequest } from '../send-to-provider.ts'
import { createAnswerReader, readChatRequest, toOllama, type ChatRequest } from './chat-format.ts'
import { windowFor } from './window.ts'

/** Sends a chat request with a window in which it fits. If the server can't be told, the request goes as it is. */
export async function sendToOllama(config: AIProviderConfig, text: string, request: ProviderRequest): Promise<Response> {
  const asked = readChatRequest(text)
  const address = baseURLWithDefault(config).replace(/\/v1$/, '')
  const window = asked && (await windowFor(config, asked.model, Buffer.byteLength(text) - pictureLength(asked)))
  if (!window) return sendToProvider({ ...request, body: text })
  noteReportedContextLength(
    { params: { provider: config.type, providerConfigId: config.id }, providerId: asked.model as AIGatewayModel['providerId'] },
    window.largest,
  )
  const body = JSON.stringify(toOllama(asked, window.tokens))
  const response = await sendToProvider({ ...request, body, url: `${address}/api/chat` })
  const read = createAnswerReader(asked.model, asked.stream ? 'delta' : 'message')
  const { ok, status, statusText } = response
  // A failed request for a stream also ends here, so that Ollama's error arrives as one JSON
  // answer with its status.
  if (!ok || !asked.stream || !response.body) return Response.json(read(await response.text()), { status, statusText })
  // Decoding first keeps a character whole if its bytes are in two pieces.
  const events = response.body.pipeThrough(new TextDecoderStream()).pipeThrough(eventsOf(read)).pipeThrough(new TextEncoderStream())
  return new Response(events, { headers: { 'content-type': 'text/event-stream' }, status, statusText })
}

/** Pictures take far fewer tokens than their data has letters. */
const pictureLength = ({ messages }: ChatRequest) =>
  messages
    .flatMap(({ content }) => (Array.isArray(content) ? content : []))
    .reduce((sum, part) => sum + (part.type === 'image_url' ? part.image_url.url.length - LETTERS_FOR_PICTURE : 0), 0)
/**
 * Each picture counts as this many letters, or about 1,333 tokens: for a URL of 400,000 letters,
 * 396,000 are subtracted.
 */
const LETTERS_FOR_PICTURE = 4000

/** Converts lines to events. Without a last line that says so, the reply isn't complete. */
function eventsOf(read: (line: string) => object | undefined): TransformStream<string, string> {
  let rest = ''
  return new TransformStream({
    transform(text, controller) {
      // The text may stop within a line. Its beginning then waits in `rest` for the next piece, or
      // for `flush`.
      const lines = (rest + text).split('\n')
      rest = lines.pop() ?? ''
      for (const line of lines) if (line.trim()) controller.enqueue(`data: ${JSON.stringify(read(line))}\n\n`)
    },
    flush(controller) {
      if (rest.trim()) controller.enqueue(`data: ${JSON.stringify(read(rest))}\n\n`)
    },
  })
}
