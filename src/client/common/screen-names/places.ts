import { APPS_HREF, BROWSER_HREF, chatHref, folderHref, INBOX_HREF } from '../../../shared/screen-routes.ts'

/** The window's places, as its rail lists them. */
const PLACES = ['chat', 'files', 'browser', 'apps'] as const
export type Place = (typeof PLACES)[number]

/** The address that opens a place. Files opens at its start, Chat at the last chat, and Browser at the last page. */
export function placeHrefOf(
  place: Place,
  { filesStart, lastChat, lastPage }: { filesStart: string; lastChat?: string; lastPage?: string },
): string {
  switch (place) {
    case 'chat':
      return lastChat === undefined ? INBOX_HREF : chatHref(lastChat)
    case 'files':
      return filesStart
    case 'browser':
      return lastPage ?? BROWSER_HREF
    case 'apps':
      return APPS_HREF
  }
}

/** A row in the sidebar of Files. */
export type ComputerPlace = { kind: string; path: string }

/** The person's changes to the sidebar: pinned and unpinned paths, and the order of all. */
export type SidebarPlaces = { pinned: readonly string[]; unpinned: readonly string[]; order: readonly string[] }

/** The rows under "Pinned" in the sidebar: the remaining defaults and what the person pinned, in the person's order. */
export function pinnedPlaces<Row extends { path: string }>(
  defaults: readonly Row[],
  { pinned, unpinned, order }: SidebarPlaces,
  placeOf: (path: string) => Row,
): Row[] {
  const known = new Set(defaults.map(({ path }) => path))
  const rows = [...defaults.filter(({ path }) => !unpinned.includes(path)), ...pinned.filter((path) => !known.has(path)).map(placeOf)]
  const rank = ({ path }: Row) => (order.includes(path) ? order.indexOf(path) : order.length)
  return rows.toSorted((a, b) => rank(a) - rank(b))
}

/**
 * The folder in which Files opens. It skips folders of applications, which come first in the sidebar of a new Mac, because nobody wants to
 * start there.
 */
export function firstPinnedFolder(defaults: readonly ComputerPlace[], places: SidebarPlaces): ComputerPlace | undefined {
  const home = defaults.find(({ kind }) => kind === 'home')?.path
  const applications = [
    '/Applications',
    '/System/Applications',
    ...(home === undefined ? [] : [`${home.replace(/\/+$/, '')}/Applications`]),
  ]
  const rows = pinnedPlaces(
    defaults.filter(({ kind }) => kind !== 'output'),
    places,
    (path) => ({ kind: 'folder', path }),
  )
  return rows.find(({ path }) => !applications.includes(path))
}

/** The address that a click on Files opens. Uses the home folder until the sidebar has loaded. */
export function filesStartHref(places?: readonly ComputerPlace[], sidebar?: SidebarPlaces, homeDir?: string): string {
  const first = places && sidebar && firstPinnedFolder(places, sidebar)
  return folderHref(!first || first.path === homeDir ? '~' : first.path)
}
