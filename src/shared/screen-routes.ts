import { HOSTS } from '@tesselwick/shared/app-links.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { matchPath, pathOf, readHref } from './screens/address.ts'
import type { AddressAt, ScreenKind } from './screens/screen-kind.ts'
import { SCREENS, type ScreenName, type ShownScreen } from './screens/screens.ts'

export { pathOf, readHref } from './screens/address.ts'
export { appHref, APPS_HREF } from './screens/apps.ts'
export { BROWSER_HREF, siteHref } from './screens/browser.ts'
export { chatHref, draftHref, INBOX_HREF } from './screens/chat.ts'
export { fileHref, folderHref, versionHref } from './screens/files.ts'
export { taskHref, tasksHref } from './screens/task.ts'

/** The addresses of screens: a path, and search parameters for what the screen shows and how. */
export const SCREEN_ROUTES = Object.fromEntries(Object.entries(SCREENS).map(([name, { path }]) => [name, path])) as {
  readonly [Name in ScreenName]: (typeof SCREENS)[Name]['path']
}
export const NEW_TAB_HREF = SCREEN_ROUTES.newTab

/** Targets of links in the app that have no screen of their own. */
export const LINK_ADDRESSES = {
  memory: `${HOSTS.memory.prefix}/$name`,
  namedScreen: `${HOSTS.screen.prefix}/$name`,
  project: `${HOSTS.project.prefix}/$name`,
  setting: `${HOSTS.settings.prefix}/$name`,
  skill: `${HOSTS.skill.prefix}/$name`,
} as const
export const skillHref = (name: string) => pathOf(LINK_ADDRESSES.skill, { name })

export type Screen = ShownScreen | { kind: 'unknown' } | { kind: keyof typeof LINK_ADDRESSES; name: string }

/** Returns the kind of screen at an address, and the address's parameters. */
export function screenKindAt(href: string): { kind: ScreenKind<ShownScreen>; at: AddressAt; name: ScreenName } | undefined {
  const address = readHref(href)
  if (!address) return undefined
  const { pathname, search } = address
  for (const [name, kind] of Object.entries(SCREENS) as [ScreenName, ScreenKind<ShownScreen>][]) {
    const parameters = matchPath(kind.path, pathname, { under: kind.under })
    if (parameters) return { kind, at: { parameters, pathname, search }, name }
  }
  return undefined
}

export function matchScreen(href: string): Screen {
  const found = screenKindAt(href)
  if (found) return found.kind.read(found.at)
  const address = readHref(href)
  if (!address) return { kind: 'unknown' }
  for (const [kind, template] of Object.entries(LINK_ADDRESSES)) {
    const link = matchPath(template, address.pathname)
    if (link) return { kind: kind as keyof typeof LINK_ADDRESSES, name: link.name }
  }
  return { kind: 'unknown' }
}

/** Returns the chat whose tasks an address shows and, if it shows a single one, that task. */
export function tasksOfHref(href: string): { chat?: ChatId; task?: SessionId } | undefined {
  const screen = matchScreen(href)
  if (screen.kind === 'task') return { task: screen.task, ...(screen.chat ? { chat: screen.chat } : {}) }
  return screen.kind === 'tasks' ? { chat: screen.chat } : undefined
}

export function chatOfHref(href: string): ChatId | undefined {
  const screen = matchScreen(href)
  return screen.kind === 'chat' ? screen.chat : undefined
}

/** Whether two addresses lead to the same place, however they are encoded and ordered. */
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
