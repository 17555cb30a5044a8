// Describes this build, according to `build/release.json`. Features whose address is empty there are off.
import { readFileSync } from 'node:fs'
import path from 'node:path'

export { APP_NAME } from '@tesselwick/shared/app-name.ts'
export const APP_NAME_SLUG = 'tesselwick'

/** Whether the app runs from its source files instead of a bundle. */
export const IS_DEVELOPMENT = import.meta.filename.endsWith('.ts')

/** `local` is a build that people made themselves. */
export type AppFlavor = { kind: 'release' } | { kind: 'local' } | { kind: 'preview'; name: string }
/** Checked by `npm run package` before it is packaged. */
export type ReleaseFile = {
  /** Overrides the version in package.json. */
  version?: string
  flavor: AppFlavor
  /** The web folder in which new versions appear. Empty if the app doesn't update itself. */
  feed: string
  addresses: Record<'platform' | 'stagingPlatform' | 'website' | 'pagesDomain' | 'releases' | 'releaseMedia', string>
}

const readOwn = (file: string): unknown =>
  JSON.parse(readFileSync(path.resolve(import.meta.dirname, IS_DEVELOPMENT ? '../../..' : '../..', file), 'utf8'))
const release = readOwn('build/release.json') as ReleaseFile
const { addresses } = release

export const APP_VERSION = release.version ?? (readOwn('package.json') as { version: string }).version
export const APP_FLAVOR = release.flavor

/** The platform's servers from which a person can choose by name. */
export const PLATFORM_API_SERVERS = { production: addresses.platform, staging: addresses.stagingPlatform, local: 'http://localhost:4700' }
export const DEFAULT_PLATFORM_API = PLATFORM_API_SERVERS.production
/** The website's main address, and the one that belongs to a local server. */
export const APP_URL = addresses.website
export const LOCAL_WEBSITE_URL = 'http://localhost:4701'
/** The platform publishes each page on its own host below this domain. */
export const PAGES_DOMAIN = addresses.pagesDomain
/**
 * The list of releases with their notes, and the web folder with the pictures and videos for them. The list is JSON: `version`,
 * `publishedAt`, `summary` and `body` (Markdown) of each release. To see the notes of a release before it is out, start the app with
 * `TESSELWICK_RELEASES=https://…/releases.json`, and `TESSELWICK_RELEASE_MEDIA` for its pictures.
 */
export const RELEASES_URL = process.env.TESSELWICK_RELEASES ?? addresses.releases
export const RELEASE_MEDIA_URL = process.env.TESSELWICK_RELEASE_MEDIA ?? addresses.releaseMedia
