/*
 * Makes one picture per call with a POST to the model's workflow address. The body of a successful
 * answer becomes the only image, and an HTTP error becomes an `APICallError`, the AI SDK's own
 * error type.
 */
import { APICallError } from 'ai'
import type { ImageClient } from '../adapters/provider-adapter.ts'
import type { ClientSettings } from '../clients/client-settings.ts'

/** Fireworks returns the picture itself, where other providers return JSON that contains it. */
export const createFireworksImageModel = (modelId: string, { apiKey, baseURL, fetch: send = fetch }: ClientSettings): ImageClient => ({
  specificationVersion: 'v4',
  provider: 'fireworks',
  modelId,
  maxImagesPerCall: 1,
  async doGenerate({ abortSignal, aspectRatio, headers, prompt }) {
    const url = `${baseURL}/workflows/${modelId}/text_to_image`
    // Without an aspect ratio the field is left out altogether.
    const body = { prompt, ...(aspectRatio && { aspect_ratio: aspectRatio }) }
    // The caller's headers are spread first, so the ones set here win over any of the same name.
    const answer = await send(url, {
      method: 'POST',
      headers: {
        ...(headers as Record<string, string>),
        accept: 'image/png',
        authorization: `Bearer ${apiKey}`,
        'content-type': 'application/json',
      },
      body: JSON.stringify(body),
      ...(abortSignal && { signal: abortSignal }),
    })
    const responseHeaders = Object.fromEntries(answer.headers)
    if (!answer.ok) {
      const responseBody = await answer.text()
      // An empty error body would leave no message, so the status text takes its place.
      const message = responseBody || answer.statusText
      throw new APICallError({ message, requestBodyValues: body, responseBody, responseHeaders, statusCode: answer.status, url })
    }
    return {
      images: [new Uint8Array(await answer.arrayBuffer())],
      response: { headers: responseHeaders, modelId, timestamp: new Date() },
      warnings: [],
    }
  },
})
