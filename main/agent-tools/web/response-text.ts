import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { textOfPage } from '../../files/sites/charset.ts'

/** Returns the media type of a response, without parameters. */
export const mediaTypeOf = (contentType: string): string => contentType.split(';', 1)[0].trim().toLowerCase()

export const isHtml = (mediaType: string): boolean => mediaType === 'text/html' || mediaType === 'application/xhtml+xml'
export const isTextual = (mediaType: string): boolean =>
  mediaType.startsWith('text/') ||
  isHtml(mediaType) ||
  /^application\/(?:[\w.-]+\+)?(?:json|xml|yaml|x-yaml|javascript|x-ndjson)$/.test(mediaType)

/** Returns a response's text. Stops reading as soon as it is too large, whatever its headers say. */
export async function readBoundedText(response: Response, maxBytes: number, charset?: string): Promise<Result<string>> {
  if (!response.body) return fail(new Error('Response had no body.'))
  const pieces: Uint8Array[] = []
  let bytes = 0
  for await (const piece of response.body) {
    bytes += piece.length
    // Leaving the loop also cancels the response.
    if (bytes > maxBytes) return fail(new Error(`Response too large (exceeds ${maxBytes} bytes).`))
    pieces.push(piece)
  }
  const whole = Buffer.concat(pieces)
  return ok(await textOfPage(whole, charset))
}
