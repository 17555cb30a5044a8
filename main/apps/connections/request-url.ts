import { fail, ok, type Result } from '@tesselwick/shared/result.ts'

/** The largest answer that an app may give, since all of it goes through the agent's window. */
const MAX_RESPONSE_BYTES = 5_000_000
/** The largest file that an app may hand over. Agents' own commands can't read larger ones whole either. */
export const MAX_FILE_BYTES = 100 * 1024 * 1024

class AppUrlError extends Error {
  override name = 'AppUrlError'
  readonly reason = 'invalid-path'
}

/** Builds the address of a request to an API. The agent's path is always appended to the app's own address, so it can't lead elsewhere. */
export function buildAppUrl(base: string, given: string, params: Readonly<Record<string, string>> = {}): Result<URL, AppUrlError> {
  if (/^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(given))
    return fail(new AppUrlError(`The path must be relative to the app's base URL (got "${given}"). Do not pass a full URL.`))
  const { origin, pathname: written } = new URL(base)
  const basePath = written.replace(/\/$/, '')
  const [, path = '', query = ''] = /^([^?]*)\??([^]*)$/.exec(given.startsWith('/') ? given : `/${given}`) ?? []
  const url = new URL(origin)
  url.pathname = basePath + path
  if (basePath && url.pathname !== basePath && !url.pathname.startsWith(`${basePath}/`))
    return fail(new AppUrlError(`The path "${given}" escapes the app's base path "${written}".`))
  for (const [name, value] of new URLSearchParams(query)) url.searchParams.append(name, value)
  for (const [name, value] of Object.entries(params)) url.searchParams.set(name, value)
  return ok(url)
}

/** Reads a response's text up to the cap, without waiting for the rest. */
export async function readBodyCapped(response: Response, most = MAX_RESPONSE_BYTES): Promise<{ bodyText: string; truncated: boolean }> {
  const { bytes, truncated } = await readBytesCapped(response, most)
  return { bodyText: new TextDecoder().decode(bytes), truncated }
}

/** Reads a response as a file and as text. A file is read whole or not at all. */
export async function readFileBody(response: Response): Promise<{ bodyText: string; truncated: boolean; file?: Uint8Array }> {
  const { bytes, truncated } = await readBytesCapped(response, MAX_FILE_BYTES)
  return {
    bodyText: new TextDecoder().decode(bytes.subarray(0, MAX_RESPONSE_BYTES)),
    truncated: truncated || bytes.length > MAX_RESPONSE_BYTES,
    ...(!truncated && { file: bytes }),
  }
}

async function readBytesCapped(response: Response, most: number): Promise<{ bytes: Uint8Array; truncated: boolean }> {
  const chunks: Uint8Array[] = []
  let room = most
  let truncated = false
  if (response.body) {
    const reader: ReadableStreamDefaultReader<Uint8Array> = response.body.getReader()
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      chunks.push(part.value.subarray(0, room))
      truncated = part.value.length > room
      room -= Math.min(room, part.value.length)
      if (!truncated) continue
      await reader.cancel().catch(() => {})
      break
    }
  }
  return { bytes: Buffer.concat(chunks), truncated }
}
