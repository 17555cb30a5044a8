import type { Manifest } from '../manifest.ts'

/** What an extension may reach: Chrome's match patterns for sites, and names of permissions. */
export type Access = { origins: string[]; permissions: string[] }

export const NO_ACCESS: Readonly<Access> = { origins: [], permissions: [] }

/** What a manifest asks for from the start. */
export const accessOf = (manifest: Pick<Manifest, 'host_permissions' | 'content_scripts' | 'permissions'>): Access => ({
  origins: unique(manifest.host_permissions, ...manifest.content_scripts.map(({ matches }) => matches)),
  permissions: manifest.permissions,
})

export const joinAccess = (one: Access, other: Access): Access => ({
  origins: unique(one.origins, other.origins),
  permissions: unique(one.permissions, other.permissions),
})

const unique = (...lists: readonly string[][]) => Array.from(new Set(lists.flat()))

const EVERY_SITE = 'Read and change what you see on every website'
const BROWSING_HISTORY = 'See which pages you visit'
const DOWNLOADS = 'Manage your downloads'

/** What a person reads of each permission, in this order. What only lets an extension run (storage, alarms, scripting) has no row. */
const PERMISSION_LINES: readonly (readonly [permission: string, line: string])[] = [
  ['debugger', EVERY_SITE],
  ['pageCapture', EVERY_SITE],
  ['proxy', EVERY_SITE],
  ['tabCapture', EVERY_SITE],
  ['webAuthenticationProxy', EVERY_SITE],
  ['debugger', 'Take control of pages with the developer tools'],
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

/** The lines that a person reads before agreeing to an access. */
export function permissionLines({ origins, permissions }: Access): string[] {
  const sites = origins.map(hostOf).filter((host) => host !== undefined)
  return unique(
    origins.some(namesEverySite) ? [EVERY_SITE] : sites.map((site) => `Read and change what you see on ${site}`),
    PERMISSION_LINES.filter(([permission]) => permissions.includes(permission)).map(([, line]) => line),
  )
}

/** The lines of what an access adds to one that the person has agreed to. */
export function newAccessLines(granted: Access, asked: Access): string[] {
  return permissionLines({
    origins: asked.origins.filter((origin) => !coversOrigins(granted.origins, [origin])),
    permissions: asked.permissions.filter((permission) => !granted.permissions.includes(permission)),
  })
}

export const coversOrigins = (granted: readonly string[], asked: readonly string[]): boolean =>
  asked.every((origin) => granted.some((pattern) => coversOrigin(pattern, origin)))

/** Whether who may reach the sites of one match pattern may reach those of another. Schemes and paths are not compared. */
export function coversOrigin(granted: string, asked: string): boolean {
  if (granted === asked || namesEverySite(granted)) return true
  const [own, other] = [hostOf(granted), hostOf(asked)]
  if (own === undefined || other === undefined) return false
  if (own === other) return true
  const base = own.startsWith('*.') ? own.slice(2) : ''
  return base !== '' && (other === base || other.endsWith(`.${base}`))
}

const namesEverySite = (pattern: string) => pattern === '<all_urls>' || hostOf(pattern) === '*'

/** The sites that a pattern names: "*.example.com". Nothing for one of local files. Any port is the same as none. */
const hostOf = (pattern: string): string | undefined =>
  /^[^:/]+:\/\/([^/]+)/.exec(pattern)?.[1]?.toLowerCase().replace(/:\*$/, '') || undefined
