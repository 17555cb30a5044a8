import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { memberOfKey, WINDOW_KEPT_FILE, WINDOW_TABS_KEY, type KeptFile } from './kept-files.ts'
import { BROWSER_HREF, matchScreen, NEW_TAB_HREF, screenKindAt, siteHref } from './screen-routes.ts'

/**
 * Tabs that belong together are stored under the key of their owner. That is either a chat's id, or a prefix with a colon, which no chat's
 * id contains, and what follows it.
 */
const DRAFT = 'draft:'
const SITE = 'site:'
const HOST = 'host:'

/** The key for tabs without a group. */
export const NO_GROUP = 'none:'

/**
 * Whether a key belongs to an owner that still exists in this build. A key without a colon belongs to a chat, which may only be missing
 * temporarily.
 */
export const isGroupOfToday = (group: string) =>
  !group.includes(':') || [DRAFT, SITE, HOST, NO_GROUP].some((prefix) => group.startsWith(prefix))

export const draftGroupOf = (draft: string) => `${DRAFT}${draft}`
export const draftOfGroup = (group: string) => ownerOf(DRAFT, group)

/** A site is a group of pages with its own tab in the window's strip. */
export const siteGroupOf = (site: string) => `${SITE}${site}`
export const newSiteGroup = () => siteGroupOf(StoreId.newTabId())
const siteOfGroup = (group: string) => ownerOf(SITE, group)
export const isSiteGroup = (group: string) => siteOfGroup(group) !== undefined

/** Returns the group for pages that are rendered inside a tab, such as the page of an HTML file. */
export const hostGroupOf = (tab: string) => `${HOST}${tab}`
export const ownerOfHostGroup = (group: string) => ownerOf(HOST, group)

export function chatOfGroup(group: string): ChatId | undefined {
  return ChatIdSchema.safeParse(group).data
}

/** Returns the address of a site group's tab in the strip. */
export function pageHrefOf(group: string): string {
  return siteHref(siteOfGroup(group) ?? group)
}

/** Returns the site groups for the addresses of a strip. */
export function siteGroupsOf(hrefs: Iterable<string>): Set<string> {
  const groups = new Set<string>()
  for (const href of hrefs) {
    const screen = matchScreen(href)
    if (screen.kind === 'site') groups.add(siteGroupOf(screen.id))
  }
  return groups
}

/** Returns the address of an empty group tab. */
export const newTabHrefOf = (group: string | undefined) => (group && isSiteGroup(group) ? BROWSER_HREF : NEW_TAB_HREF)

/** Whether a group tab can show an address: everything that can be open next to a chat, and a new tab. */
export function isGroupScreenHref(href: string): boolean {
  return screenKindAt(href)?.kind.besideChats === true
}

/**
 * Returns the file in which a group is stored. Groups follow their owner into any window, except for pages that are rendered inside one
 * window's own tab.
 */
export function fileOfTabGroup(group: string): KeptFile {
  return group === NO_GROUP || ownerOfHostGroup(group) !== undefined ? WINDOW_KEPT_FILE : 'layout'
}

/** Whether a key in a window's own file holds such pages. They are never copied to another window. */
export function isHostedPageKey(key: string): boolean {
  const group = memberOfKey(WINDOW_TABS_KEY, key)
  return group !== undefined && fileOfTabGroup(group) === WINDOW_KEPT_FILE
}

function ownerOf(prefix: string, group: string): string | undefined {
  return group.startsWith(prefix) && group.length > prefix.length ? group.slice(prefix.length) : undefined
}
