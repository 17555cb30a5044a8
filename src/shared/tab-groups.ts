import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { memberOfKey, WINDOW_KEPT_FILE, WINDOW_TABS_KEY, type KeptFile } from './kept-files.ts'
import { BROWSER_HREF, matchScreen, NEW_TAB_HREF, screenKindAt, siteHref } from './screen-routes.ts'

/**
 * Tabs that belong together are kept under the key of their owner: a chat's own id, or a prefix with a
 * colon, which no chat's id holds, and what follows it.
 */
const DRAFT = 'draft:'
const SITE = 'site:'
const HOST = 'host:'

/** Keeps the tabs that have no group. */
export const NO_GROUP = 'none:'

/** Earlier builds had further kinds of owners. A key without a colon is a chat's, which may only be missing for now. */
export const isGroupOfToday = (group: string) =>
  !group.includes(':') || [DRAFT, SITE, HOST, NO_GROUP].some((prefix) => group.startsWith(prefix))

export const draftGroupOf = (draft: string) => `${DRAFT}${draft}`
export const draftOfGroup = (group: string) => ownerOf(DRAFT, group)

/** A site is a group of pages that stands in a window's strip by itself. */
export const siteGroupOf = (site: string) => `${SITE}${site}`
export const newSiteGroup = () => siteGroupOf(StoreId.newTabId())
const siteOfGroup = (group: string) => ownerOf(SITE, group)
export const isSiteGroup = (group: string) => siteOfGroup(group) !== undefined

/** The group of the pages that are drawn inside a tab, such as the page of an HTML file. */
export const hostGroupOf = (tab: string) => `${HOST}${tab}`
export const ownerOfHostGroup = (group: string) => ownerOf(HOST, group)

export function chatOfGroup(group: string): ChatId | undefined {
  return ChatIdSchema.safeParse(group).data
}

/** The address in the strip of a site's group. */
export function pageHrefOf(group: string): string {
  return siteHref(siteOfGroup(group) ?? group)
}

/** The site groups that addresses of the strip stand on. */
export function siteGroupsOf(hrefs: Iterable<string>): Set<string> {
  const groups = new Set<string>()
  for (const href of hrefs) {
    const screen = matchScreen(href)
    if (screen.kind === 'site') groups.add(siteGroupOf(screen.id))
  }
  return groups
}

/** Where a group tab stands before it is anything. */
export const newTabHrefOf = (group: string | undefined) => (group && isSiteGroup(group) ? BROWSER_HREF : NEW_TAB_HREF)

/** Whether a group tab may stand at an address: what a chat gathers beside its words, and a new tab. */
export function isGroupScreenHref(href: string): boolean {
  return screenKindAt(href)?.kind.besideChats === true
}

/** Groups follow their owner into any window, but for pages drawn inside one window's own surface. */
export function fileOfTabGroup(group: string): KeptFile {
  return group === NO_GROUP || ownerOfHostGroup(group) !== undefined ? WINDOW_KEPT_FILE : 'layout'
}

/** Whether a key of a window's own file holds such pages: they are never copied to another window. */
export function isHostedPageKey(key: string): boolean {
  const group = memberOfKey(WINDOW_TABS_KEY, key)
  return group !== undefined && fileOfTabGroup(group) === WINDOW_KEPT_FILE
}

function ownerOf(prefix: string, group: string): string | undefined {
  return group.startsWith(prefix) && group.length > prefix.length ? group.slice(prefix.length) : undefined
}
