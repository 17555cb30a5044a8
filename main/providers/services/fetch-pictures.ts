import { askSite, thisWeb, type WebServices } from '../../files/sites/ask-site.ts'

export const MAX_IMAGE_BYTES = 40 * 1024 * 1024
/** Responses contain pictures as base64, which is a third longer, plus some other data. */
export const MAX_ANSWER_BYTES = Math.ceil((MAX_IMAGE_BYTES * 4) / 3) + 1024 * 1024

export class PictureTooLargeError extends Error {
  override name = 'PictureTooLargeError'
  constructor() {
    super(`The answer is larger than a picture of ${MAX_IMAGE_BYTES / 1024 ** 2} MB`)
  }
}

/**
 * The `fetch` for clients of image models. They reach their provider through `baseURL`. Some responses only name the picture's address;
 * that is fetched without the client's key, and only from the internet. All responses are limited in size.
 */
export const fetchPictures =
  (baseURL: string, web: WebServices = thisWeb): typeof fetch =>
  async (input, init) => {
    const url = input instanceof Request ? input.url : String(input)
    if (url.startsWith(`${baseURL}/`)) return bounded(await fetch(input, init), MAX_ANSWER_BYTES)
    const signal = init?.signal ?? AbortSignal.timeout(STRANGER_TIMEOUT_MS)
    const answer = await askSite(url, { headers: { accept: 'image/*' }, signal }, web)
    if (!answer) throw new Error('The provider named a picture at an address that is not on the internet')
    return bounded(answer, MAX_IMAGE_BYTES)
  }
const STRANGER_TIMEOUT_MS = 60_000

function bounded(answer: Response, maxBytes: number): Response {
  let length = 0
  const count = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, controller) {
      length += piece.length
      if (length > maxBytes) throw new PictureTooLargeError()
      controller.enqueue(piece)
    },
  })
  return answer.body ? new Response(answer.body.pipeThrough(count), answer) : answer
}
