/*
 * Makes images through one of the connected AI providers and hands them on as a stream of results.
 * `generateImageStream` takes the first connection for which a model can be built, then passes on
 * what one of two generators yields: one shows previews while the platform draws, the other waits
 * for the finished answer. Both turn a provider's failure into an `ImageError` item, so a caller
 * reads successes and failures in the same loop. While the items pass through, the last picture or
 * error is remembered, and one activity record is written from it when the run ends.
 */
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { namesSameModel } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { connectionName, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { CaptureException } from '@tesselwick/shared/logger.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { recordActivity } from '@tesselwick/workspace/lib/activity/requests/record-activity.ts'
import { NO_IMAGE_MODEL } from '@tesselwick/workspace/lib/agent-tools/tools/no-image-model.ts'
import { APICallError, generateImage, NoImageGeneratedError, RetryError } from 'ai'
import { byProvider } from '../../providers/adapters/adapters.ts'
import { PictureTooLargeError } from '../../providers/services/fetch-pictures.ts'
import {
  appliedParametersFrom,
  imageModelSupportsStreaming,
  resolveImageParameters,
  selectImageProviderConfigs,
  type ImageParameters,
} from '../../providers/services/image-parameters.ts'
import type { ResolvedImageModel } from '../../providers/services/image-models.ts'
import { IMAGE_QUALITY_HEADER, streamOpenRouterImage, type ImageUsage } from '../../providers/services/image-stream.ts'
import { CLIENT_SESSION_ID_HEADER } from '../../platform/headers.ts'

export type ImageChunk = {
  /** `partial` is a preview of a picture that is still being made; `final` are the finished pictures. */
  kind: 'final' | 'partial'
  images: { base64: string; mediaType: string }[]
  /**
   * The parameters that took effect, which can be fewer than those requested.
   */
  appliedParameters: ImageParameters
  config: AIProviderConfig
  modelId: string
  /** Set if another model than the requested one answered. */
  modelIdServed?: string
  quality?: string
  usage?: ImageUsage
}

/** The app decides by `type`. `responseBody` is what the provider answered. */
export class ImageError extends Error {
  override name = 'ImageError'
  readonly type: 'api-call' | 'provider-limitation' | typeof NO_IMAGE_MODEL
  readonly responseBody: string | undefined
  constructor(
    type: ImageError['type'],
    message: string,
    { cause, responseBody }: { cause?: unknown; responseBody?: string | undefined } = {},
  ) {
    super(message, cause === undefined ? undefined : { cause })
    this.type = type
    this.responseBody = responseBody
  }
}

type Request = {
  callingModel: Pick<AIGatewayModel, 'params'> | undefined
  captureException: CaptureException
  chatId: string
  configs: readonly AIProviderConfig[]
  count: number
  parameters?: ImageParameters | undefined
  prompt: string
  sessionId: string
  signal: AbortSignal
  sourceImages: readonly Uint8Array[]
  workspaceServerURL: string
}
/**
 * Failures of a provider are items of the stream and not exceptions, so a caller has to check `ok`
 * on each item.
 */
type Made = AsyncGenerator<Result<ImageChunk, ImageError>, void>

/** The most source pictures that a kind of connection takes. Kinds without a number take as many as fit into a request. */
const SOURCE_IMAGE_LIMITS = byProvider(({ images }) => images?.mostSources)

/** Makes an image with the first of the chat's connections that can, and logs the request. An error is always the last item. */
export async function* generateImageStream(request: Request): Made {
  const chosen = await firstImageModel(request)
  if (!chosen) {
    // Nothing was asked of a provider yet, so this case leaves no activity record.
    yield fail(new ImageError(NO_IMAGE_MODEL, 'No AI provider with image generation is connected.'))
    return
  }
  const { chatId, sessionId, signal, sourceImages } = request
  // Only the platform's own connection is streamed, and only for a picture made from words alone.
  // A single source picture is enough to take the buffered way.
  const isStreamed =
    chosen.config.type === OUR_MODELS.providerType && imageModelSupportsStreaming(chosen.config.type) && !sourceImages.length
  // The first is the time of day for the record. The second is a steady clock for the duration,
  // which a change of the system's time can't distort.
  const [startedAt, start] = [Date.now(), performance.now()]
  let final: ImageChunk | undefined
  let error: ImageError | undefined
  try {
    for await (const made of isStreamed ? streamViaOpenRouter(chosen, request) : generateBufferedImage(chosen, request)) {
      // The outcome is remembered before the item is handed over. A caller may stop reading at the
      // `yield`, and the code after it then doesn't run, but the `finally` block does and needs
      // the outcome.
      if (!made.ok) error = made.error
      else if (made.value.kind === 'final') final = made.value
      yield made
      if (error) return
    }
  } finally {
    // Runs however the stream ends: after the last item, after an exception, or when the caller
    // leaves its loop early. A finished picture counts as finished even if the signal was aborted
    // afterwards; without a picture, an aborted signal means stopped, and anything else failed.
    recordActivity(
      { chatId, connection: chosen.config, kind: 'image', purpose: 'image', sessionId },
      {
        durationMs: performance.now() - start,
        error: error?.message ?? null,
        imageQuality: final?.quality ?? null,
        inputTokens: final?.usage?.inputTokens ?? null,
        modelRequested: chosen.model.modelId,
        modelServed: final?.modelIdServed ?? null,
        outputTokens: final?.usage?.outputTokens ?? null,
        startedAt,
        status: final ? 'finished' : signal.aborted ? 'stopped' : 'failed',
      },
    )
  }
}

async function firstImageModel({ callingModel, configs, workspaceServerURL }: Request): Promise<ResolvedImageModel | undefined> {
  const selected = selectImageProviderConfigs({ callingModel, configs })
  if (!selected.length) return undefined
  // The providers' adapters are a third of the app's code, so they are loaded only for an image.
  const { getAISDKImageModel } = await import('../../providers/services/image-models.ts')
  // The order of the selection decides. A connection whose model can't be built is passed over,
  // and the next one is tried.
  for (const config of selected) {
    const found = await getAISDKImageModel({ config, workspaceServerURL })
    if (found.ok) return found.value
  }
  return undefined
}

async function* streamViaOpenRouter({ config, model: { modelId } }: ResolvedImageModel, request: Request): Made {
  const { captureException, count, parameters, prompt, sessionId, signal, workspaceServerURL } = request
  const resolved = resolveImageParameters({ parameters, providerType: config.type })
  // The part that previews and the finished picture have in common.
  const common = { appliedParameters: appliedParametersFrom(resolved), config, modelId }
  // Builds the failure and reports it, unless the caller stopped the request: an error that
  // follows from a stop is no news.
  const failed = (message: string, responseBody?: string) => {
    const error = new ImageError('api-call', message, { responseBody })
    if (!signal.aborted) captureException(error, { providerId: config.type })
    return fail(error)
  }
  const asked = { config, count, modelId, parameters: resolved.providerParams, prompt, sessionId, signal, workspaceServerURL }
  // Previews keep the loop going, while a finished picture, a refusal or an error ends the
  // generator. An event of another type would match no case and be skipped.
  for await (const event of streamOpenRouterImage(asked)) {
    switch (event.type) {
      case 'partial':
        yield ok({ ...common, kind: 'partial', images: [{ base64: event.base64, mediaType: 'image/png' }] })
        break
      case 'completed': {
        const { base64, mediaType, modelId: served, quality, usage } = event
        yield ok({
          ...common,
          ...servedModelId(modelId, served),
          ...generatedQuality(quality, common.appliedParameters),
          kind: 'final',
          images: [{ base64, mediaType }],
          usage,
        })
        return
      }
      case 'refused':
        // The platform refused because of the person's account, which is not a bug to report.
        yield fail(new ImageError('api-call', event.refusal.message))
        return
      case 'error':
        yield failed(event.message, event.responseBody)
        return
    }
  }
  // Reached only if the stream ended without a finished picture, a refusal or an error, for
  // example after nothing but previews.
  yield failed('Image stream ended without producing an image')
}

/**
 * Waits for the whole answer and yields exactly one item, either the finished pictures or a
 * failure.
 */
async function* generateBufferedImage({ config, model }: ResolvedImageModel, request: Request): Made {
  const { captureException, count, parameters, prompt, sessionId, signal, sourceImages } = request
  const limit = SOURCE_IMAGE_LIMITS[config.type]
  // A limit of 0 is a real limit and differs from `undefined`, which means that no number is
  // known. With a limit of 0, one source picture is refused here, before a request is sent and
  // paid for.
  if (limit !== undefined && sourceImages.length > limit) {
    const message = `The ${connectionName(config)} provider supports at most ${limit} source ${limit === 1 ? 'image' : 'images'} per request, but ${sourceImages.length} were provided.`
    yield fail(new ImageError('provider-limitation', message))
    return
  }
  const resolved = resolveImageParameters({ parameters, providerType: config.type })
  const { aspectRatio, namespace, providerParams } = resolved
  try {
    // The aspect ratio is an option of the library itself. The other parameters go under the
    // provider's namespace, and are left out altogether if there are none.
    const made = await generateImage({
      abortSignal: signal,
      headers: { [CLIENT_SESSION_ID_HEADER]: sessionId },
      model,
      n: count,
      prompt: sourceImages.length ? { images: [...sourceImages], text: prompt } : prompt,
      ...(aspectRatio !== undefined && { aspectRatio }),
      ...(Object.keys(providerParams).length > 0 && { providerOptions: { [namespace]: { ...providerParams } } }),
    })
    // The first call's response speaks for the whole request when it comes to the served model and
    // the quality. If there is no call, both are treated as not told.
    const [answer] = made.calls
    const appliedParameters = appliedParametersFrom(resolved)
    yield ok({
      kind: 'final',
      appliedParameters,
      config,
      images: made.images.map(({ base64, mediaType }) => ({ base64, mediaType })),
      modelId: model.modelId,
      ...servedModelId(model.modelId, answer?.response.modelId),
      ...generatedQuality(answer?.response.headers?.[IMAGE_QUALITY_HEADER], appliedParameters),
      usage: made.usage,
    })
  } catch (thrown) {
    // After several attempts the library throws a wrapper. The last attempt's error is the one
    // with the provider's own words and response body.
    const cause = RetryError.isInstance(thrown) ? thrown.lastError : thrown
    const error = new ImageError('api-call', `Failed to generate image: ${messageOf(cause)}`, {
      cause,
      responseBody: APICallError.isInstance(cause) ? cause.responseBody : undefined,
    })
    // An answer without a picture and a stop by the caller are passed on as failures, but not
    // reported as exceptions.
    if (!signal.aborted && !NoImageGeneratedError.isInstance(cause)) captureException(error, { providerId: config.type })
    yield fail(error)
  }
}

function messageOf(thrown: unknown): string {
  if (!(thrown instanceof Error)) return 'Unknown error'
  // The model library's own message says only that it could not read the answer.
  return thrown.cause instanceof PictureTooLargeError ? thrown.cause.message : thrown.message
}

/**
 * Names the served model only if it is really another one. If `tesselwick/image` was asked for and
 * `maker/other` answered, the chunk gets `modelIdServed`; two spellings of the same model add
 * nothing.
 */
const servedModelId = (asked: string, served: string | undefined) =>
  served !== undefined && !namesSameModel(asked, served) ? { modelIdServed: served } : {}

/**
 * What the provider says about the quality goes before what was requested. If neither is known,
 * the field is left out, so that spreading the result doesn't set it to `undefined`.
 */
function generatedQuality(told: string | undefined, { quality: applied }: ImageParameters) {
  const quality = told ?? applied
  return quality === undefined ? {} : { quality: String(quality) }
}
