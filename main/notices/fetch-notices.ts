import { logger } from '../base/logger.ts'
import { publisher } from '../base/publisher.ts'
import { platformServices } from '../platform/from-above.ts'
import { getPlatformApiHeaders } from '../platform/headers.ts'
import { RPC_LINK } from '../platform/platform-fetch.ts'
import { readJson } from '../platform/requests/read-json.ts'
import { NoticesResponseSchema } from './notice.ts'
import { noticesServices } from './from-above.ts'
import { getNoticesStore } from './store.ts'

const MIN_POLL_SECONDS = 15 * 60
const FETCH_LIMIT_MS = 30_000
/** A timer that is to wait for longer goes off at once. */
const LONGEST_WAIT_MS = 2 ** 31 - 1

let fetching: Promise<void> | undefined

/** Asks the notices service once. Whoever asks meanwhile waits for the same answer; a failure leaves the last one standing. */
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

/** Asks now, then as often as the service wishes, and when the person comes back after a while. Answers what ends it. */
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
