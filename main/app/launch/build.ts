// What this build is. A release sets the addresses of its maker's services; what needs one that is empty stays off.

export { APP_NAME } from '@tesselwick/shared/app-name.ts'
export const APP_NAME_SLUG = 'tesselwick'
export const APP_VERSION = '0.0.0'

/** A run of the source files, as against the bundled app. */
export const IS_DEVELOPMENT = import.meta.filename.endsWith('.ts')

/** `local`: built by whoever runs it. */
export type AppFlavor = { kind: 'release' } | { kind: 'local' } | { kind: 'preview'; name: string }
export const APP_FLAVOR: AppFlavor = { kind: 'local' }

/** The platform's servers that a person can choose among by name. */
export const PLATFORM_API_SERVERS = { production: '', staging: '', local: 'http://localhost:4700' }
export const DEFAULT_PLATFORM_API = PLATFORM_API_SERVERS.production
/** The website's main address, and the one that goes with the local server. */
export const APP_URL = ''
export const LOCAL_WEBSITE_URL = 'http://localhost:4701'
/** The domain below which the service publishes pages, each on a host of its own. */
export const PAGES_DOMAIN = ''
/** The list of releases with their notes, and the folder on the web that holds the pictures and videos of these. */
export const RELEASES_URL = process.env.TESSELWICK_RELEASES ?? ''
export const RELEASE_MEDIA_URL = process.env.TESSELWICK_RELEASE_MEDIA ?? ''
