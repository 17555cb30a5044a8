import { askSite, bodyChunksOf, discardBody, type WebServices } from './ask-site.ts'

export type Icon = { bytes: Uint8Array; type: string }

export const SVG_TYPE = 'image/svg+xml'
/** For one icon, and for one answer of the icon service. */
export const FETCH_TIMEOUT_MS = 10_000
export const MAX_BITMAP_BYTES = 1024 * 1024
const MAX_SVG_BYTES = 512 * 1024

type Wanted = {
  accepts: (type: string) => boolean
  maxBytes: number
  /** The host and port of the site that the person has opened. */
  trustedHost?: string
}

/** Fetches an icon from the internet or from the opened site itself; undefined if there is none. Sends nothing of the person's. */
export async function fetchIcon(url: string, { accepts, maxBytes, trustedHost }: Wanted, web: WebServices): Promise<Icon | undefined> {
  try {
    const signal = AbortSignal.timeout(FETCH_TIMEOUT_MS)
    const answer = await askSite(url, { headers: { accept: 'image/*' }, signal, trustedHost }, web)
    if (!answer) return undefined
    const type = mediaTypeOf(answer)
    if (answer.ok && type && accepts(type)) return await readIcon(answer, type, maxBytes)
    discardBody(answer)
    return undefined
  } catch {
    // The icon can't be reached, or not in time.
    return undefined
  }
}

export const fetchSvg = async (url: string, web: WebServices, trustedHost?: string): Promise<Uint8Array | undefined> =>
  (await fetchIcon(url, { accepts: (type) => type === SVG_TYPE, maxBytes: MAX_SVG_BYTES, trustedHost }, web))?.bytes

export async function readIcon(answer: Response, type: string, maxBytes: number): Promise<Icon | undefined> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of bodyChunksOf(answer)) {
    size += chunk.length
    if (size > maxBytes) return undefined
    chunks.push(chunk)
  }
  return size > 0 ? { bytes: Buffer.concat(chunks), type } : undefined
}

export const mediaTypeOf = ({ headers }: Response): string => (headers.get('content-type') ?? '').split(';', 1)[0].trim().toLowerCase()
