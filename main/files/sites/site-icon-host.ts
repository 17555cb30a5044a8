import path from 'node:path'
import type { OriginHandler } from '@tesselwick/desktop/types/origin.ts'
import { thisWeb } from './ask-site.ts'
import { siteIconFor, type SiteIconServices } from './site-icon.ts'
import { createSvgLegibility, type LegibilityServices } from './svg-legibility.ts'

/** What site icons need, with their store in the app's own data. */
export const siteIconDeps = ({ userDataDir, ...legibility }: LegibilityServices & { userDataDir: string }): SiteIconServices => ({
  ...thisWeb,
  dir: path.join(userDataDir, 'site-icons'),
  isLegible: createSvgLegibility(legibility),
  now: Date.now,
})

/** Answers the windows' requests for sites' icons. */
export function createSiteIconHost(services: () => SiteIconServices): OriginHandler {
  return async ({ method, path: host, query }) => {
    if (method !== 'GET') return { status: 404 }
    try {
      const icon = await siteIconFor(host.toLowerCase(), query.get('theme') === 'dark' ? 'dark' : 'light', services())
      if (!icon) return { status: 404 }
      return { headers: { ...HEADERS, 'content-type': icon.type }, body: icon.bytes }
    } catch {
      // Nobody could be asked, which a window must not take for an answer about the site.
      return { status: 503 }
    }
  }
}

/** An SVG is somebody's document. */
const HEADERS = {
  'cache-control': 'no-cache',
  'content-security-policy': "default-src 'none'; img-src data:; style-src 'unsafe-inline'",
  'x-content-type-options': 'nosniff',
}
