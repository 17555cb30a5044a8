import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { downloadsFolder } from '@tesselwick/desktop/system/downloads-folder.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { HostedPage } from '../../../src/shared/outside-links.ts'
import { PAGES_DOMAIN } from '../launch/build.ts'

const MAX_BYTES = 25 * 1024 * 1024
const TIMEOUT_MS = 20_000
const MAX_REDIRECTS = 3

export const hostOfPage = (id: string, domain: string = PAGES_DOMAIN): string => `${id.toLowerCase()}.${domain}`

const addressOfPage = (id: string, token: string | undefined, domain: string) =>
  `https://${hostOfPage(id, domain)}/${token === undefined ? '' : `?token=${encodeURIComponent(token)}`}`

export type FetchedPage = { body: Uint8Array } | { failed: string }
type FetchOptions = { fetch?: typeof fetch; timeoutMs?: number; token?: string; domain?: string }

/** Fetches a page, only from its own host. A failure gives the reason in a few words for the log. */
export async function fetchHostedPage(id: HostedPage['id'], options: FetchOptions = {}): Promise<FetchedPage> {
  const { fetch: request = fetch, timeoutMs = TIMEOUT_MS, token, domain = PAGES_DOMAIN } = options
  if (!domain) return { failed: 'has no address in this build' }
  // One time limit for the whole request, including the body.
  const signal = AbortSignal.timeout(timeoutMs)
  try {
    const { origin } = new URL(addressOfPage(id, undefined, domain))
    let address = addressOfPage(id, token, domain)
    for (let redirects = 0; ; redirects++) {
      const response = await request(address, { headers: { accept: 'text/html' }, redirect: 'manual', signal })
      const location = response.headers.get('location')
      if (response.status >= 300 && response.status < 400 && location !== null) {
        await response.body?.cancel()
        const next = URL.parse(location, address)
        if (redirects === MAX_REDIRECTS || next?.origin !== origin) return { failed: 'sent the request elsewhere' }
        address = next.href
        continue
      }
      const isLarge = Number(response.headers.get('content-length')) > MAX_BYTES
      if (response.status !== 200 || isLarge) {
        await response.body?.cancel()
        return { failed: response.status === 200 ? 'is too large' : `answered ${response.status}` }
      }
      const body = response.body ? await readUpTo(response.body) : new Uint8Array()
      return body ? { body } : { failed: 'is too large' }
    }
  } catch (error) {
    if (signal.aborted) return { failed: 'did not answer in time' }
    return { failed: `could not be reached: ${messageOf(error)}` }
  }
}

/** Returns a body's bytes, or undefined if it is too large. */
export async function readUpTo(body: ReadableStream<Uint8Array>, maxBytes: number = MAX_BYTES): Promise<Uint8Array | undefined> {
  const chunks: Uint8Array[] = []
  let length = 0
  // Leaving the loop also ends the transfer.
  for await (const chunk of body) {
    length += chunk.length
    if (length > maxBytes) return undefined
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** Saves a page in the person's folder for downloads, where it can't reach other files. Returns its path. */
export async function keepPage(id: string, bytes: Uint8Array): Promise<string> {
  const folder = await downloadsFolder()
  await mkdir(folder, { recursive: true })
  return writeUnderFreeName(folder, `Page ${id.toLowerCase()}`, bytes)
}

/** Writing the file also claims its name, so that two pages saved at the same moment never share a file. */
export async function writeUnderFreeName(folder: string, stem: string, bytes: Uint8Array): Promise<string> {
  for (let copy = 1; ; copy++) {
    const file = path.join(folder, copy === 1 ? `${stem}.html` : `${stem} (${copy}).html`)
    try {
      await writeFile(file, bytes, { flag: 'wx' })
      return file
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
