import { askSite, thisWeb, type WebServices } from '../../files/sites/ask-site.ts'

/** The largest picture that is taken. */
export const MAX_IMAGE_BYTES = 40 * 1024 * 1024
/** An answer holds pictures as text, which is a third longer, with a little around it. */
export const MAX_ANSWER_BYTES = Math.ceil((MAX_IMAGE_BYTES * 4) / 3) + 1024 * 1024

export class PictureTooLargeError extends Error {
  override name = 'PictureTooLargeError'
  constructor() {
    super(`The answer is larger than a picture of ${MAX_IMAGE_BYTES / 1024 ** 2} MB`)
  }
}

/**
 * How the clients of image models reach the network: their provider through `baseURL`. Some answer with an address at which the picture
 * lies. It is asked for without the key that the client would send along, and only on the internet. No answer is read without end.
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
      // Throwing ends the answer.
      if (length > maxBytes) throw new PictureTooLargeError()
      controller.enqueue(piece)
    },
  })
  return answer.body ? new Response(answer.body.pipeThrough(count), answer) : answer
}
