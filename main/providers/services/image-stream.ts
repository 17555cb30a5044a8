/*
 * Requests a picture through the workspace server and turns the answer's server-sent events into
 * the app's own events. `request` sends the call, `refusalOf` explains an answer that is no
 * stream, and `readEvent` translates each event that fits the schema. Failures on the way are
 * yielded as events too, so a caller has one loop to handle and no exception from the network.
 * `boundedLines` sits before the parser and limits how much of an unfinished line can pile up
 * there.
 */
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { PlatformRefusal } from '@tesselwick/ai-gateway/lib/platform-refusal.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { parseJsonEventStream, zodSchema } from 'ai'
import { z } from 'zod'
import { internalURL } from '../proxy/addresses.ts'
import { CLIENT_SESSION_ID_HEADER } from '../../platform/headers.ts'
import { readPlatformRefusal } from '../proxy/platform.ts'
import { readText } from '../../base/files/read-text.ts'
import { getInternalKey } from '../server/internal-key.ts'
import { MAX_ANSWER_BYTES, PictureTooLargeError } from './fetch-pictures.ts'
import type { ImageParameters } from './image-parameters.ts'

/** The quality of a picture from the app's own platform, if the request left that open. */
export const IMAGE_QUALITY_HEADER = 'x-tesselwick-image-quality'

export type ImageUsage = { inputTokens?: number | undefined; outputTokens?: number | undefined; totalTokens?: number | undefined }
type ImageStreamEvent =
  | { type: 'error'; message: string; responseBody?: string }
  | { type: 'refused'; refusal: PlatformRefusal }
  | { type: 'partial'; base64: string; index: number }
  | { type: 'completed'; base64: string; mediaType: string; modelId?: string; quality?: string; usage: ImageUsage }

/**
 * Gateways may send a number, `null` or nothing at all.
 */
const count = z.number().nullish()
const EventSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('error'), error: z.looseObject({ message: z.string().nullish() }).nullish() }),
  z.object({ type: z.literal('image_generation.partial_image'), b64_json: z.string(), partial_image_index: count }),
  z.object({
    type: z.literal('image_generation.completed'),
    b64_json: z.string(),
    media_type: z.string().nullish(),
    model: z.string().nullish(),
    usage: z
      .object({ input_tokens: count, output_tokens: count, prompt_tokens: count, completion_tokens: count, total_tokens: count })
      .nullish(),
  }),
])

type Asked = {
  config: AIProviderConfig
  count: number
  modelId: string
  parameters: ImageParameters
  prompt: string
  sessionId: string
  signal: AbortSignal
  workspaceServerURL: string
}

const ERROR_BODY_BYTES = 64 * 1024
/**
 * A thrown value that is no `Error`, or has an empty message, gets the general text.
 */
const errorEvent = (thrown: unknown): ImageStreamEvent => ({
  type: 'error',
  message: (thrown instanceof Error && thrown.message) || 'Image stream failed',
})

/** Has an OpenRouter-compatible gateway create a picture, and yields its progress. Never throws because of the network or the provider. */
export async function* streamOpenRouterImage(asked: Asked): AsyncGenerator<ImageStreamEvent, void> {
  let response: Response
  try {
    response = await request(asked)
  } catch (error) {
    yield errorEvent(error)
    return
  }
  // A successful answer without a body has nothing to stream and is treated as a failure as well.
  if (!response.ok || !response.body) {
    yield await refusalOf(response, asked.config)
    return
  }
  const quality = response.headers.get(IMAGE_QUALITY_HEADER) ?? undefined
  // Makes sure that the caller hears at least one event, even when the stream held nothing
  // readable.
  let hasTold = false
  try {
    const stream = response.body.pipeThrough(boundedLines(MAX_ANSWER_BYTES))
    for await (const event of parseJsonEventStream({ stream, schema: zodSchema(EventSchema) })) {
      // Skips events that are no valid JSON or don't fit the schema, so an unknown type doesn't
      // end the stream.
      if (!event.success) continue
      hasTold = true
      yield readEvent(event.value, quality)
    }
  } catch (error) {
    hasTold = true
    yield errorEvent(error)
  }
  if (!hasTold) yield { type: 'error', message: 'Image stream ended without producing an image' }
}

/**
 * The parameters are spread first, so they can't replace the model, the count, the prompt or
 * `stream`.
 */
const request = ({ config, count: n, modelId, parameters, prompt, sessionId, signal, workspaceServerURL }: Asked) =>
  fetch(`${internalURL({ config, workspaceServerURL })}/images`, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${getInternalKey()}`,
      'Content-Type': 'application/json',
      [CLIENT_SESSION_ID_HEADER]: sessionId,
    },
    body: JSON.stringify({ ...parameters, model: modelId, n, prompt, stream: true }),
    signal,
  })

async function refusalOf(response: Response, { type }: AIProviderConfig): Promise<ImageStreamEvent> {
  // Reads a copy, because the original body is still needed below if this turns out to be no
  // refusal of the platform.
  const refusal = type === OUR_MODELS.providerType && !response.ok ? await readPlatformRefusal(response.clone(), '/images') : undefined
  if (refusal) {
    // The original was never read; cancelling it frees the connection.
    await response.body?.cancel()
    return { type: 'refused', refusal }
  }
  // At most 64 KB of the error are wanted, and if even those can't be read, the status alone has
  // to do.
  const responseBody = await readText(response, ERROR_BODY_BYTES).catch(() => '')
  return { type: 'error', message: `Image stream failed: HTTP ${response.status}`, responseBody }
}

function readEvent(event: z.infer<typeof EventSchema>, quality: string | undefined): ImageStreamEvent {
  switch (event.type) {
    case 'error':
      // `||` also replaces an empty message. The error's other fields survive in `responseBody`.
      return {
        type: 'error',
        message: event.error?.message || 'Image generation failed',
        ...(event.error && { responseBody: JSON.stringify({ error: event.error }) }),
      }
    case 'image_generation.partial_image':
      return { type: 'partial', base64: event.b64_json, index: event.partial_image_index ?? 0 }
    // Token counts come under two sets of names, and `input_tokens` wins over `prompt_tokens`. A
    // `null` becomes `undefined`, while a count of 0 is kept.
    case 'image_generation.completed': {
      const { b64_json: base64, media_type, model, usage } = event
      return {
        type: 'completed',
        base64,
        mediaType: media_type ?? 'image/png',
        ...(model && { modelId: model }),
        ...(quality !== undefined && { quality }),
        usage: {
          inputTokens: usage?.input_tokens ?? usage?.prompt_tokens ?? undefined,
          outputTokens: usage?.output_tokens ?? usage?.completion_tokens ?? undefined,
          totalTokens: usage?.total_tokens ?? undefined,
        },
      }
    }
  }
}

const NEWLINE = 10

/** Each picture comes in one line. A line that never ended would fill the memory. */
function boundedLines(maxBytes: number): TransformStream<Uint8Array, Uint8Array> {
  let length = 0
  return new TransformStream({
    transform(piece, controller) {
      const end = piece.lastIndexOf(NEWLINE)
      // Counts the bytes since the last newline, across pieces. After 5 open bytes, a piece of 6
      // without a newline makes 11; if its last newline is at index 1, then 6 - 1 - 1 = 4 remain.
      length = end < 0 ? length + piece.length : piece.length - end - 1
      // Thrown before the piece is passed on, which makes the parser's stream fail; the generator
      // yields that as an error event.
      if (length > maxBytes) throw new PictureTooLargeError()
      controller.enqueue(piece)
    },
  })
}
