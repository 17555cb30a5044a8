import { readFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { parse } from 'yaml'
import { z } from 'zod'

/** Where releases are published. Packaged builds have this in `app-update.yml` among their resources. */
export type FeedSettings = { url: string; channel: string; cacheDirName: string }

const PlainNameSchema = z.string().regex(/^[\w][\w .-]*$/)
const FeedFileSchema = z.object({
  provider: z.literal('generic'),
  url: z.string(),
  channel: PlainNameSchema.default('latest'),
  updaterCacheDirName: PlainNameSchema.default('tesselwick-updater'),
})

/** Undefined in a build that someone made for themselves. Throws if the file is damaged. */
export function readFeedSettings(resources: string): FeedSettings | undefined {
  let text: string
  try {
    text = readFileSync(path.join(resources, 'app-update.yml'), 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
  const { url, channel, updaterCacheDirName: cacheDirName } = FeedFileSchema.parse(parse(text))
  return { url: trustedAddress(url).href, channel, cacheDirName }
}

/**
 * Requires a secure address. A release is checked by data from its feed, so nobody may be able to change the feed on the way. Servers on
 * this computer are allowed for testing.
 */
export function trustedAddress(address: string | URL, base?: string | URL): URL {
  const url = new URL(address, base)
  const isOwn = url.protocol === 'http:' && ['127.0.0.1', '[::1]', 'localhost'].includes(url.hostname)
  if (url.protocol !== 'https:' && !isOwn) throw new Error(`Updates come over https only, not from ${url.origin}`)
  return url
}

const MOST_REDIRECTS = 5

/** Checks the address of every redirect too, since an unencrypted step could lead anywhere. */
export async function fetchTrusted(address: URL, how: RequestInit): Promise<Response> {
  for (let [at, redirects] = [address, 0]; redirects <= MOST_REDIRECTS; redirects++) {
    const response = await fetch(at, { ...how, cache: 'no-store', redirect: 'manual' })
    const next = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
    if (next === null) return response
    await response.body?.cancel()
    at = trustedAddress(next, at)
  }
  throw new Error(`${address.origin} sends the request on without end`)
}

/** Where the updater stores its downloads, in one folder per app. */
export function updaterCacheRoot({ platform, home, environment }: Place = here()): string {
  if (platform === 'darwin') return path.posix.join(home, 'Library/Caches')
  if (platform === 'win32') return environment.LOCALAPPDATA || path.win32.join(home, 'AppData\\Local')
  return environment.XDG_CACHE_HOME || path.posix.join(home, '.cache')
}
type Place = { platform: NodeJS.Platform; home: string; environment: Record<string, string | undefined> }
const here = (): Place => ({ platform: process.platform, home: os.homedir(), environment: process.env })
