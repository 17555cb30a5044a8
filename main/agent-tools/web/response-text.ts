import { getBOMEncoding } from '@exodus/bytes/encoding-browser.js'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { decoderFor } from '../../files/sites/charset.ts'

/** What an answer says it is, without its parameters. */
export const mediaTypeOf = (contentType: string): string => contentType.split(';', 1)[0].trim().toLowerCase()

export const isHtml = (mediaType: string): boolean => mediaType === 'text/html' || mediaType === 'application/xhtml+xml'
export const isTextual = (mediaType: string): boolean =>
  mediaType.startsWith('text/') ||
  isHtml(mediaType) ||
  /^application\/(?:[\w.-]+\+)?(?:json|xml|yaml|x-yaml|javascript|x-ndjson)$/.test(mediaType)

/** An answer's text. Reading ends as soon as it is too large, whatever its headers say. */
export async function readBoundedText(response: Response, maxBytes: number, charset?: string): Promise<Result<string>> {
  if (!response.body) return fail(new Error('Response had no body.'))
  const pieces: Uint8Array[] = []
  let bytes = 0
  for await (const piece of response.body) {
    bytes += piece.length
    // Leaving the loop ends the answer.
    if (bytes > maxBytes) return fail(new Error(`Response too large (exceeds ${maxBytes} bytes).`))
    pieces.push(piece)
  }
  return ok(decoded(Buffer.concat(pieces), charset))
}

/** How far into a page its own word on its encoding is looked for. */
const HEAD_BYTES = 2048

function decoded(bytes: Buffer, charset: string | undefined): string {
  const named =
    getBOMEncoding(bytes) ?? charset ?? /<meta[^>]+charset\s*=\s*["']?([\w-]+)/i.exec(bytes.toString('latin1', 0, HEAD_BYTES))?.[1]
  return decoderFor(named).decode(bytes)
}
