/*
 * Builds addresses of website pages. With a session, it asks the platform for a link that carries
 * the sign-in along, and if that fails in whatever way, it reports the error and falls back to the
 * plain address, so the caller gets a usable link.
 */
import { z } from 'zod'
import { captureServerException } from '../../base/capture-exception.ts'
import { platformServices } from '../services.ts'
import { getPlatformApiHeaders } from '../headers.ts'
import { RPC_LINK } from '../platform-fetch.ts'
import { readJson } from '../requests/read-json.ts'
import { hasToken } from '../session/session-store.ts'

const WebLinkSchema = z.object({ url: z.url({ protocol: /^https?$/ }) })
const WEB_LINK_WITHIN_MS = 10_000

/** The address of a page on the website. If the person is signed in, the link signs the browser in too, once. */
export async function websitePageUrl(path: string): Promise<string> {
  const { apiBaseUrl, websiteBaseUrl } = platformServices()
  // The path is appended as it stands, so it must bring its own leading slash and query.
  const unsigned = `${websiteBaseUrl()}${path}`
  if (!hasToken()) return unsigned
  try {
    const answer = await RPC_LINK.fetch(`${apiBaseUrl()}/auth/web-link/create`, {
      method: 'POST',
      headers: { ...getPlatformApiHeaders(), 'content-type': 'application/json' },
      body: JSON.stringify({ path }),
      signal: AbortSignal.timeout(WEB_LINK_WITHIN_MS),
    })
    if (!answer.ok) throw new Error(`Web link creation failed with ${answer.status}`)
    return WebLinkSchema.parse(await readJson(answer)).url
  } catch (cause) {
    captureServerException(new Error("Couldn't make a signed-in website link", { cause }), { area: 'auth' })
    return unsigned
  }
}
