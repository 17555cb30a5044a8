import path from 'node:path'
import type { OriginHandler } from '@tesselwick/desktop/types/origin.ts'
import { machinePreferencesIn } from '../../base/preferences.ts'
import { thisWeb } from './ask-site.ts'
import { siteIconFor, type SiteIconServices } from './site-icon.ts'
import { createSvgLegibility, type LegibilityServices } from './svg-legibility.ts'

export type SiteIconSetting = Pick<LegibilityServices, 'drawing'> & {
  userDataDir: () => string
}

/** What looking up site icons needs on this computer. */
export function siteIconDeps({ drawing, userDataDir }: SiteIconSetting): SiteIconServices {
  const shownTheme = () => {
    const chosen = machinePreferencesIn(userDataDir()).get('theme')
    return chosen === 'system' ? undefined : chosen
  }
  return { ...thisWeb, dir: path.join(userDataDir(), 'site-icons'), isLegible: createSvgLegibility({ drawing, shownTheme }), now: Date.now }
}

/** Serves sites' icons to the windows. */
export function createSiteIconHost(services: () => SiteIconServices): OriginHandler {
  return async ({ method, path: host, query }) => {
    if (method !== 'GET') return { status: 404 }
    try {
      const icon = await siteIconFor(host.toLowerCase(), query.get('theme') === 'dark' ? 'dark' : 'light', services())
      if (!icon) return { status: 404 }
      return { headers: { ...HEADERS, 'content-type': icon.type }, body: icon.bytes }
    } catch {
      // The icon service can't be reached. The window must not take this for an answer about the site.
      return { status: 503 }
    }
  }
}

/** An SVG is a stranger's document, so it gets no rights. */
const HEADERS = {
  'cache-control': 'no-cache',
  'content-security-policy': "default-src 'none'; img-src data:; style-src 'unsafe-inline'",
  'x-content-type-options': 'nosniff',
}
