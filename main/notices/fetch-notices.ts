import { logger } from '../base/logger.ts'
import { publisher } from '../base/publisher.ts'
import { platformServices } from '../platform/services.ts'
import { getPlatformApiHeaders } from '../platform/headers.ts'
import { RPC_LINK } from '../platform/platform-fetch.ts'
import { readJson } from '../platform/requests/read-json.ts'
import { NoticesResponseSchema } from './notice.ts'
import { noticesServices } from './services.ts'
import { getNoticesStore } from './store.ts'

const MIN_POLL_SECONDS = 15 * 60
const FETCH_LIMIT_MS = 30_000
/** A timer with a longer delay fires at once. */
const LONGEST_WAIT_MS = 2 ** 31 - 1

let fetching: Promise<void> | undefined

/** Fetches the notices once. Simultaneous calls share the request. If it fails, the last notices stay. */
export const fetchNotices = (): Promise<void> =>
  (fetching ??= ask()
    .catch((error: unknown) => logger.warn('Could not fetch notices', error))
    .finally(() => (fetching = undefined)))

async function ask() {
  const { apiBaseUrl, appVersion } = platformServices()
  if (!apiBaseUrl()) return
  const address = new URL('/notices', apiBaseUrl())
  const channel = noticesServices().channel()
  const about = { version: appVersion, platform: process.platform, arch: process.arch, ...(channel !== undefined && { channel }) }
  address.search = new URLSearchParams(about).toString()
  const { etag, readBy } = getNoticesStore().all()
  const known = readBy === appVersion ? etag : undefined
  const response = await RPC_LINK.fetch(address.href, {
    headers: { ...getPlatformApiHeaders(), ...(known !== undefined && { 'if-none-match': known }) },
    redirect: 'error',
    signal: AbortSignal.timeout(FETCH_LIMIT_MS),
  })
  if (response.status === 304) return getNoticesStore().set('fetchedAt', Date.now())
  if (!response.ok) throw new Error(`The notices service answered ${response.status}`)
  const answer = NoticesResponseSchema.parse(await readJson(response))
  getNoticesStore().change({ ...answer, etag: response.headers.get('etag') ?? undefined, fetchedAt: Date.now(), readBy: appVersion })
}

const waitMs = () => Math.min(Math.max(MIN_POLL_SECONDS, getNoticesStore().get('pollAfter')) * 1000, LONGEST_WAIT_MS)

/**
 * Fetches the notices now, then as often as the service asks for, and when the person returns after a while. Returns a function that stops
 * this.
 */
export function startNotices(): () => void {
  let timer: NodeJS.Timeout | undefined
  let isEnded = false
  async function poll() {
    clearTimeout(timer)
    await fetchNotices()
    if (isEnded) return
    clearTimeout(timer)
    timer = setTimeout(() => void poll(), waitMs()).unref()
  }
  void poll()
  const stop = publisher.subscribe('window.focus-changed', () => {
    if (noticesServices().isWindowFocused() && Date.now() - getNoticesStore().get('fetchedAt') > waitMs()) void poll()
  })
  return () => {
    isEnded = true
    clearTimeout(timer)
    stop()
  }
}
