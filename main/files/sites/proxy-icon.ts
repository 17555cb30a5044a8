import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { discardBody, type WebServices } from './ask-site.ts'
import { FETCH_TIMEOUT_MS, fetchSvg, MAX_BITMAP_BYTES, mediaTypeOf, readIcon, type Icon } from './fetch-icon.ts'
import { changingSvg, forgetSvg, keep, keepSvg, PROXY_ICON_SIZE, readBytes, readStored, writeStored, type IconStore } from './icon-store.ts'
import { isSvgUrl } from './site-hosts.ts'

// A service that knows the icons of most sites and returns them as bitmaps of one size.

const DAY_MS = 24 * 60 * 60 * 1000
export const FOUND_TTL_MS = 7 * DAY_MS
/** How long to remember that a site has no icon. */
const NONE_TTL_MS = DAY_MS
/** How long to wait for the SVG behind a bitmap, which looks better. */
const BETTER_ICON_WAIT_MS = 1500

type Services = IconStore & WebServices

/** Returns a bitmap, or 404 for a site without an icon. The `content-location` header names the bitmap's source. */
const proxyUrl = (host: string): string =>
  `https://t1.gstatic.com/faviconV2?${new URLSearchParams({
    client: 'SOCIAL',
    type: 'FAVICON',
    fallback_opts: 'TYPE,SIZE,URL',
    url: `https://${host}`,
    size: String(PROXY_ICON_SIZE),
  })}`

/** A host's bitmap, from the store or from the service; undefined if it has none. Rejects if the service can't be reached. */
export async function proxyIconFor(host: string, services: Services): Promise<Icon | undefined> {
  const record = await readStored(host, services)
  const age = record ? services.now() - record.at : Infinity
  if (record && !record.found && age < NONE_TTL_MS) return undefined
  const stored = record?.found ? await readBytes(host, record, services) : undefined
  if (stored && record?.readForSvg && age < FOUND_TTL_MS) return stored
  const refreshed = refresh(host, services)
  if (stored) {
    // Use the old one for now. A failed refresh is tried again next time.
    refreshed.catch(() => {})
    return stored
  }
  const icon = await refreshed
  if (icon === 'failed') throw new Error(`Could not reach the favicon proxy for ${host}`)
  return icon === 'none' ? undefined : icon
}

const refreshing = new Map<string, ReturnType<typeof fetchAndKeep>>()

/** Shares one request among everybody who asks at the same time. */
function refresh(host: string, services: Services) {
  const key = `${services.dir} ${host}`
  const shared = refreshing.get(key) ?? fetchAndKeep(host, services).finally(() => refreshing.delete(key))
  refreshing.set(key, shared)
  return shared
}

async function fetchAndKeep(host: string, services: Services): Promise<Icon | 'none' | 'failed'> {
  const answered = await askProxy(host, services)
  if (answered === 'failed') return 'failed'
  if (answered === 'none') {
    await changingSvg(host, 'proxy', services, () => forgetSvg(host, 'proxy', services))
    const record = await readStored(host, services)
    const stored = record?.found ? await readBytes(host, record, services) : undefined
    await writeStored(host, { found: stored !== undefined, type: stored?.type }, services)
    return stored ?? 'none'
  }
  const { icon, origin } = answered
  await keep(host, icon, services, { readForSvg: false })
  const better = keepProxySvg(host, origin, icon, services)
  await withinTimeout(better, BETTER_ICON_WAIT_MS)
  return icon
}

async function askProxy(host: string, { fetch }: Services): Promise<{ icon: Icon; origin: string | null } | 'none' | 'failed'> {
  try {
    const answer = await fetch(proxyUrl(host), { signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) })
    const type = mediaTypeOf(answer) || 'image/png'
    if (answer.ok && type.startsWith('image/')) {
      const icon = await readIcon(answer, type, MAX_BITMAP_BYTES)
      return icon ? { icon, origin: answer.headers.get('content-location') } : 'failed'
    }
    discardBody(answer)
    return answer.status === 404 ? 'none' : 'failed'
  } catch {
    // The computer is offline, or there was no answer in time.
    return 'failed'
  }
}

/** Stores the SVG behind a bitmap, or deletes the one from before. Never rejects, since the bitmap is still good. */
async function keepProxySvg(host: string, origin: string | null, { type }: Icon, services: Services): Promise<void> {
  try {
    await changingSvg(host, 'proxy', services, async () => {
      if (origin === null || !isSvgUrl(origin)) return forgetSvg(host, 'proxy', services)
      const bytes = await fetchSvg(origin, services)
      if (bytes) await keepSvg(host, 'proxy', bytes, { url: origin }, services)
    })
    await writeStored(host, { found: true, type }, services)
  } catch {
    // For example, the disk is full. The record still says that the SVG has to be looked for.
  }
}
