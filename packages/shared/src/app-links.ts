/**
 * The app's own link scheme: `tesselwick://<host>/<name>` names one thing inside the app and
 * `tesselwick://file/<path>` a file or folder. Replies, drafts and other programs write these links.
 */
const APP_SCHEME = 'tesselwick:'
/** Every scheme the app answers to: the released app's and that of development builds. */
export const SCHEMES: ReadonlySet<string> = new Set([APP_SCHEME, 'tesselwick-dev:'])

/** What a link can name, by host, with the prefix of the screen addresses that show it. */
export const HOSTS = {
  app: { kind: 'app', prefix: '/apps' },
  chat: { kind: 'chat', prefix: '/chats' },
  memory: { kind: 'memory', prefix: '/memories' },
  project: { kind: 'project', prefix: '/projects' },
  screen: { kind: 'screen', prefix: '/screens' },
  settings: { kind: 'settings', prefix: '/settings' },
  skill: { kind: 'skill', prefix: '/skills' },
  task: { kind: 'task', prefix: '/tasks' },
} as const
export type AppLinkKind = keyof typeof HOSTS

/** A thing inside the app; `href` is the address of the screen that shows it. */
export type AppLink = { href: string; kind: AppLinkKind; name: string }

/** A name that fits into one segment of an address: ids, slugs and what people call a project or a skill. */
export const NAME = /^(?!\.{1,2}$)(?!\s)[^/\\\p{Cc}]{1,200}(?<!\s)$/u

/** The thing in the app that an address names, or nothing. */
export function tesselwickLinkOf(address: string): AppLink | undefined {
  const parts = partsOf(address)
  if (!parts || /[?#]/.test(parts.rest) || !Object.hasOwn(HOSTS, parts.host)) return undefined
  const [segment, ...more] = parts.rest.split('/').filter(Boolean)
  const name = segment === undefined || more.length ? undefined : decoded(segment)
  if (name === undefined || !NAME.test(name)) return undefined
  const { kind, prefix } = HOSTS[parts.host as AppLinkKind]
  return { href: `${prefix}/${encodeURIComponent(name)}`, kind, name }
}

/** The link that names a thing, always in the released app's scheme: it may leave this computer. */
export function tesselwickAddress(kind: AppLinkKind, name: string): string {
  return `${APP_SCHEME}//${kind}/${encodeURIComponent(name)}`
}

/** The link to what a screen address shows, or nothing for screens that have no name outside a window. */
export function tesselwickUrlOf(href: string): string | undefined {
  const path = href.split(/[?#]/, 1)[0]
  for (const { kind, prefix } of Object.values(HOSTS)) {
    if (!path.startsWith(`${prefix}/`)) continue
    const name = decoded(path.slice(prefix.length + 1))
    return name !== undefined && NAME.test(name) ? tesselwickAddress(kind, name) : undefined
  }
  return undefined
}

/**
 * The path that a file link names: absolute with a leading slash (also before a Windows drive), or
 * from the home folder with `~`. It is outside input: a step up ("..") is still in it for the reader
 * to refuse.
 */
export function filePathOfTesselwickLink(address: string): string | undefined {
  const parts = partsOf(address)
  if (parts?.host !== 'file') return undefined
  // People and models write names such as "C#" and "why?" as they are. File links have no query, and
  // only what holds no further slash can be a place inside a page.
  const written = parts.rest.replace(/#[^/]*$/, '')
  const path = decoded(written) ?? written
  if (!path || path === '/' || path.includes('\0')) return undefined
  return /^\/~(?:\/|$)/.test(path) ? path.slice(1) : path
}

/** Read by hand: the platform's own reading would walk out ".." before anybody can refuse it. */
function partsOf(address: string): { host: string; rest: string } | undefined {
  const match = /^([a-z][a-z\d+.-]*:)\/\/([^/?#]+)(.*)$/is.exec(address.trim())
  if (!match || !SCHEMES.has(match[1].toLowerCase())) return undefined
  return { host: match[2].toLowerCase(), rest: match[3] }
}

function decoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    // A bare "%": no program wrote this. File names may hold one, other names are not told from it.
    return undefined
  }
}
