import { HOSTS } from '@tesselwick/shared/app-links.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'

/**
 * The addresses at which tabs stand: a path, and a search part with what the screen shows and how.
 * A segment that begins with a dollar sign is a parameter.
 */
export const SCREEN_ROUTES = {
  newTab: '/new-tab',
  browser: '/browser',
  computer: '/files',
  apps: '/apps',
  app: '/apps/$slug',
  inbox: '/chats',
  chat: '/chats/$id',
  site: '/sites/$id',
  task: '/tasks/$sessionId',
  activity: '/activity',
  releaseNotes: '/release-notes',
  extensions: '/extensions',
  /** This address and every one below it. */
  debug: '/debug',
} as const

/** What links inside the app name and no screen of its own shows. */
export const LINK_ADDRESSES = {
  memory: `${HOSTS.memory.prefix}/$name`,
  namedScreen: `${HOSTS.screen.prefix}/$name`,
  project: `${HOSTS.project.prefix}/$name`,
  setting: `${HOSTS.settings.prefix}/$name`,
  skill: `${HOSTS.skill.prefix}/$name`,
} as const

export type Screen =
  | { kind: 'newTab' | 'browser' | 'apps' | 'activity' | 'releaseNotes' | 'extensions' | 'unknown' }
  | { kind: 'computer'; root: string; path: string; file?: string; tree?: string; version?: string }
  | { kind: 'app'; slug: string }
  | { kind: 'inbox'; draft?: string }
  | { kind: 'chat'; chat: ChatId }
  | { kind: 'chatOfSession'; session: SessionId }
  | { kind: 'chatLink'; segment: string }
  | { kind: 'site'; id: string }
  | { kind: 'task'; task: SessionId; chat?: ChatId }
  | { kind: 'debug'; pathname: string }
  | { kind: keyof typeof LINK_ADDRESSES; name: string }

/** The screen that an address names. */
export function matchScreen(href: string): Screen {
  const address = readHref(href)
  if (!address) return { kind: 'unknown' }
  const { pathname, search } = address
  const at = (template: string) => matchPath(template, pathname)

  for (const kind of ['newTab', 'browser', 'apps', 'activity', 'releaseNotes', 'extensions'] as const) {
    if (at(SCREEN_ROUTES[kind])) return { kind }
  }
  if (at(SCREEN_ROUTES.computer)) {
    const given = (key: 'file' | 'tree' | 'version') => (search.has(key) ? { [key]: search.get(key)! } : {})
    const folder = { root: search.get('root') ?? '~', path: search.get('path') ?? '' }
    return { kind: 'computer', ...folder, ...given('file'), ...given('tree'), ...given('version') }
  }
  const app = at(SCREEN_ROUTES.app)
  if (app) return { kind: 'app', slug: app.slug }
  if (at(SCREEN_ROUTES.inbox)) {
    const draft = search.get('draft')
    return { kind: 'inbox', ...(draft ? { draft } : {}) }
  }
  const chat = at(SCREEN_ROUTES.chat)
  if (chat) return chatScreenOf(chat.id)
  const site = at(SCREEN_ROUTES.site)
  if (site) return { kind: 'site', id: site.id }
  const task = at(SCREEN_ROUTES.task)
  if (task) {
    const session = StoreId.SessionSchema.safeParse(task.sessionId)
    const owner = ChatIdSchema.safeParse(search.get('chat'))
    return session.success ? { kind: 'task', task: session.data, ...(owner.success ? { chat: owner.data } : {}) } : { kind: 'unknown' }
  }
  if (matchPath(SCREEN_ROUTES.debug, pathname, { under: true })) return { kind: 'debug', pathname }
  for (const [kind, template] of Object.entries(LINK_ADDRESSES)) {
    const link = at(template)
    if (link) return { kind: kind as keyof typeof LINK_ADDRESSES, name: link.name }
  }
  return { kind: 'unknown' }
}

function chatScreenOf(segment: string): Screen {
  const chat = ChatIdSchema.safeParse(segment)
  if (chat.success) return { kind: 'chat', chat: chat.data }
  const session = StoreId.SessionSchema.safeParse(segment)
  return session.success ? { kind: 'chatOfSession', session: session.data } : { kind: 'chatLink', segment }
}

/** The decoded parameters of a path at a template, or nothing; `under` accepts what lies below it too. */
export function matchPath(template: string, pathname: string, { under = false } = {}): Record<string, string> | undefined {
  const wanted = template.split('/').filter(Boolean)
  const given = pathname.split('/').filter(Boolean)
  if (under ? given.length < wanted.length : given.length !== wanted.length) return undefined
  const parameters: Record<string, string> = {}
  for (const [index, segment] of wanted.entries()) {
    if (segment.startsWith('$')) parameters[segment.slice(1)] = decodedSegment(given[index])
    else if (segment !== given[index]) return undefined
  }
  return parameters
}

/** The address of a template with its parameters filled in. */
export function pathOf(template: string, parameters: Record<string, string> = {}): string {
  return template.replace(/\$(\w+)/g, (_, name: string) => encodeURIComponent(parameters[name] ?? ''))
}

export const INBOX_HREF = SCREEN_ROUTES.inbox
export const APPS_HREF = SCREEN_ROUTES.apps
export const BROWSER_HREF = SCREEN_ROUTES.browser
export const NEW_TAB_HREF = SCREEN_ROUTES.newTab

/** A folder in Files, with the entry of that name selected. */
export const folderHref = (root: string, select?: string) => withSearch(SCREEN_ROUTES.computer, { root, select })
/** A file, with the folder shown beside it. */
export const fileHref = (file: string, tree?: string) => withSearch(SCREEN_ROUTES.computer, { file, tree })
/** A file with a kept copy of it drawn over it. */
export const versionHref = (file: string, version: string) => withSearch(SCREEN_ROUTES.computer, { file, version })
export const chatHref = (chat: string) => pathOf(SCREEN_ROUTES.chat, { id: chat })
export const draftHref = (draft: string) => withSearch(SCREEN_ROUTES.inbox, { draft })
export const appHref = (slug: string) => pathOf(SCREEN_ROUTES.app, { slug })
export const siteHref = (id: string) => pathOf(SCREEN_ROUTES.site, { id })
export const skillHref = (name: string) => pathOf(LINK_ADDRESSES.skill, { name })
export const taskHref = (session: string, chat?: string) => withSearch(pathOf(SCREEN_ROUTES.task, { sessionId: session }), { chat })
/** All tasks of a chat. */
export const tasksHref = (chat: string) => withSearch(HOSTS.task.prefix, { chat })

/** The chat whose tasks an address shows and, where it shows one of them, that task. */
export function tasksOfHref(href: string): { chat?: ChatId; task?: SessionId } | undefined {
  const screen = matchScreen(href)
  if (screen.kind === 'task') return { task: screen.task, ...(screen.chat ? { chat: screen.chat } : {}) }
  const address = readHref(href)
  const chat = address && matchPath(HOSTS.task.prefix, address.pathname) && ChatIdSchema.safeParse(address.search.get('chat'))
  return chat?.success ? { chat: chat.data } : undefined
}

/** The chat that an address shows. */
export function chatOfHref(href: string): ChatId | undefined {
  const screen = matchScreen(href)
  return screen.kind === 'chat' ? screen.chat : undefined
}

/** Whether two addresses stand at the same place, however each is encoded and ordered. */
export function sameHref(left: string, right: string): boolean {
  if (left === right) return true
  const [one, other] = [left, right].map((href) => {
    const address = readHref(href)
    if (!address) return undefined
    const entries = Array.from(address.search, (entry) => JSON.stringify(entry)).toSorted()
    return JSON.stringify([address.segments, entries])
  })
  return one !== undefined && one === other
}

/** An address in its parts, read against a fixed origin; nothing for one that does not parse. */
export function readHref(href: string): { pathname: string; segments: string[]; search: URLSearchParams } | undefined {
  const url = URL.parse(href, 'https://window')
  if (!url) return undefined
  const segments = url.pathname.split('/').filter(Boolean).map(decodedSegment)
  return { pathname: url.pathname, segments, search: url.searchParams }
}

function decodedSegment(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    // Written by hand, with a bare "%": it stands for itself.
    return segment
  }
}

function withSearch(path: string, values: Record<string, string | undefined>): string {
  const search = new URLSearchParams(Object.entries(values).filter((entry): entry is [string, string] => entry[1] !== undefined))
  return search.size ? `${path}?${search}` : path
}
