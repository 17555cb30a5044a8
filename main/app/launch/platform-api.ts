import type { PlatformApiServer } from '../../base/preferences.ts'
import { APP_FLAVOR, APP_URL, DEFAULT_PLATFORM_API, LOCAL_WEBSITE_URL, PLATFORM_API_SERVERS, type AppFlavor } from './build.ts'

type Resolving = { buildDefault: string; choice: PlatformApiServer | undefined; flavor: AppFlavor; servers?: typeof PLATFORM_API_SERVERS }

/** Returns the base address for a choice. A released build only uses the platform's own servers. */
export function resolvePlatformApiBaseUrl({ buildDefault, choice, flavor, servers = PLATFORM_API_SERVERS }: Resolving): string {
  if (choice === undefined) return buildDefault
  if (choice === 'production' || choice === 'staging') return servers[choice]
  if (flavor.kind === 'release') return buildDefault
  return choice === 'local' ? servers.local : trimBaseUrl(choice.custom)
}

/** Removes slashes at the end, because paths are appended. */
const trimBaseUrl = (address: string) => address.trim().replace(/\/+$/, '')

let baseUrl = DEFAULT_PLATFORM_API

/** Sets the server for the whole run. `TESSELWICK_PLATFORM_API` overrides the person's choice. */
export function settlePlatformApi(
  chosen: PlatformApiServer | undefined,
  environment: Record<string, string | undefined> = process.env,
): void {
  const custom = environment.TESSELWICK_PLATFORM_API
  baseUrl = resolvePlatformApiBaseUrl({ buildDefault: DEFAULT_PLATFORM_API, choice: custom ? { custom } : chosen, flavor: APP_FLAVOR })
}

/** Returns the platform API's base address, without a slash at the end. Empty in a build without a platform. */
export const platformApiBaseUrl = (): string => baseUrl

/** Returns the website that belongs to the platform API in use. */
export function websiteBaseUrl(apiBaseUrl: string = baseUrl, website: string = APP_URL): string {
  const host = urlOf(apiBaseUrl)?.hostname ?? ''
  if (host === 'localhost' || host === '127.0.0.1') return LOCAL_WEBSITE_URL
  const domain = urlOf(website)?.hostname.replace(/^www\./, '')
  if (domain && (host === `api.${domain}` || host.endsWith(`.api.${domain}`))) {
    return `https://${host.replace(/(^|\.)api\./, '$1')}`
  }
  return website
}

const urlOf = (address: string) => URL.parse(address) ?? undefined
