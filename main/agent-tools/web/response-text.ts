import { getBOMEncoding, TextDecoder } from '@exodus/bytes/encoding-browser.js'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'

/** What an answer says it is, without its parameters. */
export const mediaTypeOf = (contentType: string): string => contentType.split(';', 1)[0].trim().toLowerCase()

export const isHtml = (mediaType: string): boolean => mediaType === 'text/html' || mediaType === 'application/xhtml+xml'
export const isTextual = (mediaType: string): boolean =>
  mediaType.startsWith('text/') ||
  isHtml(mediaType) ||
  /^application\/(?:[\w.-]+\+)?(?:json|xml|yaml|x-yaml|javascript|x-ndjson)$/.test(mediaType)

export const charsetOf = (contentType: string): string | undefined => /;\s*charset\s*=\s*"?([^\s";]+)/i.exec(contentType)?.[1]

/** Lets go of an answer that is not read. */
export function cancelBody({ body }: Response): void {
  body?.cancel().catch(() => {})
}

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
    getBOMEncoding(bytes) ??
    charset ??
    /<meta[^>]+charset\s*=\s*["']?([\w-]+)/i.exec(bytes.toString('latin1', 0, HEAD_BYTES))?.[1] ??
    'utf-8'
  try {
    return new TextDecoder(named).decode(bytes)
  } catch {
    // No encoding that browsers know: most pages are in this one.
    return new TextDecoder().decode(bytes)
  }
}
