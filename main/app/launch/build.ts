// What this build is, as `build/release.json` says it. What needs an address that is empty there stays off.
import { readFileSync } from 'node:fs'
import path from 'node:path'

export { APP_NAME } from '@tesselwick/shared/app-name.ts'
export const APP_NAME_SLUG = 'tesselwick'

/** A run of the source files, as against the bundled app. */
export const IS_DEVELOPMENT = import.meta.filename.endsWith('.ts')

/** `local`: built by whoever runs it. */
export type AppFlavor = { kind: 'release' } | { kind: 'local' } | { kind: 'preview'; name: string }
/** `npm run package` checks one before it goes into a package. */
export type ReleaseFile = {
  /** Comes before the one of package.json. */
  version?: string
  flavor: AppFlavor
  /** The folder on the web in which newer versions appear; empty where the app doesn't update itself. */
  feed: string
  addresses: Record<'platform' | 'stagingPlatform' | 'website' | 'pagesDomain' | 'releases' | 'releaseMedia', string>
}

const readOwn = (file: string): unknown =>
  JSON.parse(readFileSync(path.resolve(import.meta.dirname, IS_DEVELOPMENT ? '../../..' : '../..', file), 'utf8'))
const release = readOwn('build/release.json') as ReleaseFile
const { addresses } = release

export const APP_VERSION = release.version ?? (readOwn('package.json') as { version: string }).version
export const APP_FLAVOR = release.flavor

/** The platform's servers that a person can choose among by name. */
export const PLATFORM_API_SERVERS = { production: addresses.platform, staging: addresses.stagingPlatform, local: 'http://localhost:4700' }
export const DEFAULT_PLATFORM_API = PLATFORM_API_SERVERS.production
/** The website's main address, and the one that goes with the local server. */
export const APP_URL = addresses.website
export const LOCAL_WEBSITE_URL = 'http://localhost:4701'
/** The domain below which the service publishes pages, each on a host of its own. */
export const PAGES_DOMAIN = addresses.pagesDomain
/** The list of releases with their notes, and the folder on the web that holds the pictures and videos of these. */
export const RELEASES_URL = process.env.TESSELWICK_RELEASES ?? addresses.releases
export const RELEASE_MEDIA_URL = process.env.TESSELWICK_RELEASE_MEDIA ?? addresses.releaseMedia
