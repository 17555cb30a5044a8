import type { Manifest } from '../manifest.ts'

/** What an extension may access: sites, as Chrome match patterns, and named permissions. */
export type Access = { origins: string[]; permissions: string[] }

export const NO_ACCESS: Readonly<Access> = { origins: [], permissions: [] }

/** The access that a manifest requires from the start. */
export const accessOf = (manifest: Pick<Manifest, 'host_permissions' | 'content_scripts' | 'permissions'>): Access => ({
  origins: unique(manifest.host_permissions, ...manifest.content_scripts.map(({ matches }) => matches)),
  permissions: manifest.permissions,
})

export const joinAccess = (one: Access, other: Access): Access => ({
  origins: unique(one.origins, other.origins),
  permissions: unique(one.permissions, other.permissions),
})

/**
 * Whether an extension could read and control the pages in the app's own tabs, and the app itself, whatever the person reads about it. No such
 * extension runs.
 */
export const wantsDebugger = ({ permissions }: Pick<Access, 'permissions'>): boolean => permissions.includes('debugger')
export const DEBUGGER_REFUSED = 'It asks to control every page with the developer tools, which no extension may do here'
export const OLDER_REFUSED = 'It is made for older browsers (manifest version 2), and today’s can’t run it'

/** Why an extension can't be added, whatever the person agrees to. */
export function refusalOf(manifest: Pick<Manifest, 'manifest_version' | 'permissions'>): string | undefined {
  if (manifest.manifest_version < 3) return OLDER_REFUSED
  return wantsDebugger(manifest) ? DEBUGGER_REFUSED : undefined
}

const unique = (...lists: readonly string[][]) => Array.from(new Set(lists.flat()))

const EVERY_SITE = 'Read and change what you see on every website'
const BROWSING_HISTORY = 'See which pages you visit'
const DOWNLOADS = 'Manage your downloads'

/**
 * What the person reads about each permission, in this order. Permissions that an extension needs merely to run (storage, alarms,
 * scripting) have no line.
 */
const PERMISSION_LINES: readonly (readonly [permission: string, line: string])[] = [
  ['pageCapture', EVERY_SITE],
  ['proxy', EVERY_SITE],
  ['tabCapture', EVERY_SITE],
  ['webAuthenticationProxy', EVERY_SITE],
  ['history', 'Read and change your browsing history'],
  ['processes', BROWSING_HISTORY],
  ['sessions', BROWSING_HISTORY],
  ['tabs', BROWSING_HISTORY],
  ['webNavigation', BROWSING_HISTORY],
  ['topSites', 'See the websites you visit most'],
  ['favicon', 'See the icons of the websites you visit'],
  ['bookmarks', 'Read and change your bookmarks'],
  ['readingList', 'Read and change your reading list'],
  ['tabGroups', 'See and manage your tab groups'],
  ['clipboardRead', 'Read what you copy and paste'],
  ['clipboardWrite', 'Change what you copy and paste'],
  ['desktopCapture', 'Capture what is on your screen'],
  ['geolocation', 'See where you are'],
  ['identity.email', 'Know your email address'],
  ['downloads', DOWNLOADS],
  ['downloads.open', DOWNLOADS],
  ['downloads.ui', DOWNLOADS],
  ['notifications', 'Show notifications'],
  ['nativeMessaging', 'Exchange messages with apps on this computer'],
  ['management', 'Manage your extensions'],
  ['contentSettings', 'Change what websites may use, such as cookies, the microphone and the camera'],
  ['privacy', 'Change your privacy settings'],
  ['accessibilityFeatures.read', 'Read your accessibility settings'],
  ['accessibilityFeatures.modify', 'Change your accessibility settings'],
  ['system.storage', 'Find and eject storage devices'],
  ['ttsEngine', 'Hear all text that is read aloud'],
]

/** What the person reads before agreeing to an access. */
export function permissionLines({ origins, permissions }: Access): string[] {
  const sites = origins.map(hostOf).filter((host) => host !== undefined)
  return unique(
    origins.some(namesEverySite) ? [EVERY_SITE] : sites.map((site) => `Read and change what you see on ${site}`),
    PERMISSION_LINES.filter(([permission]) => permissions.includes(permission)).map(([, line]) => line),
  )
}

/** What the person reads about access beyond what they have already agreed to. */
export function newAccessLines(granted: Access, asked: Access): string[] {
  return permissionLines({
    origins: asked.origins.filter((origin) => !coversOrigins(granted.origins, [origin])),
    permissions: asked.permissions.filter((permission) => !granted.permissions.includes(permission)),
  })
}

export const coversOrigins = (granted: readonly string[], asked: readonly string[]): boolean =>
  asked.every((origin) => granted.some((pattern) => coversOrigin(pattern, origin)))

/** Whether access to the sites of one match pattern includes those of another. Ignores schemes and paths. */
export function coversOrigin(granted: string, asked: string): boolean {
  if (granted === asked || namesEverySite(granted)) return true
  const [own, other] = [hostOf(granted), hostOf(asked)]
  if (own === undefined || other === undefined) return false
  if (own === other) return true
  const base = own.startsWith('*.') ? own.slice(2) : ''
  return base !== '' && (other === base || other.endsWith(`.${base}`))
}

const namesEverySite = (pattern: string) => pattern === '<all_urls>' || hostOf(pattern) === '*'

/** The sites that a pattern names, such as "*.example.com". Undefined for patterns of local files. "Any port" counts as no port. */
const hostOf = (pattern: string): string | undefined =>
  /^[^:/]+:\/\/([^/]+)/.exec(pattern)?.[1]?.toLowerCase().replace(/:\*$/, '') || undefined
