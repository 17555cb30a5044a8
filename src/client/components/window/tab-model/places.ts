import { APPS_HREF, BROWSER_HREF, chatHref, folderHref, INBOX_HREF } from '../../../../shared/screen-routes.ts'

/** The window's places, as its rail lists them. */
const PLACES = ['chat', 'files', 'browser', 'apps'] as const
export type Place = (typeof PLACES)[number]

/** Where a place opens: Files at its start, Chat at the chat shown last. */
export function placeHrefOf(place: Place, { filesStart, lastChat }: { filesStart: string; lastChat?: string }): string {
  switch (place) {
    case 'chat':
      return lastChat === undefined ? INBOX_HREF : chatHref(lastChat)
    case 'files':
      return filesStart
    case 'browser':
      return BROWSER_HREF
    case 'apps':
      return APPS_HREF
  }
}

/** A row of the sidebar of Files. */
export type ComputerPlace = { kind: string; path: string }

/** What the person changed about the sidebar: paths in the order pinned, and in the order arranged. */
export type SidebarPlaces = { pinned: readonly string[]; unpinned: readonly string[]; order: readonly string[] }

/** The rows of the sidebar's "Pinned": the defaults that were not taken off, then what was pinned, as arranged. */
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
 * The folder at which Files opens. Folders of applications are passed over: a stock Mac's sidebar lists
 * them first, and nobody wants to start there.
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

/** Where a press on Files leads. It never waits for what has not been read. */
export function filesStartHref(places?: readonly ComputerPlace[], sidebar?: SidebarPlaces, homeDir?: string): string {
  const first = places && sidebar && firstPinnedFolder(places, sidebar)
  return folderHref(!first || first.path === homeDir ? '~' : first.path)
}
