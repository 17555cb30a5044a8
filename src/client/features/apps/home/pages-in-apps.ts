import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import type { HistoryPage } from '../../../../shared/browser/history.ts'

export type PageInApp = { app: ListedApp; page: HistoryPage }

/** The pages that belong to the workspace's apps, in their given order. Returns at most `most`. */
export function pagesInApps(pages: readonly HistoryPage[], apps: readonly ListedApp[], most: number): PageInApp[] {
  const places = apps.flatMap((app) =>
    [app.home, app.site].flatMap((address) => placeOf(address) ?? []).map((place) => ({ ...place, app })),
  )
  const found: PageInApp[] = []
  for (const page of pages) {
    const at = placeOf(page.url)
    // Several apps can share a site. The page belongs to the one with the longest matching address.
    const [nearest] = at ? places.filter((place) => isWithin(at, place)).toSorted((one, other) => lengthOf(other) - lengthOf(one)) : []
    if (nearest && found.push({ app: nearest.app, page }) === most) break
  }
  return found
}

type Place = { host: string; path: string }

function placeOf(address: string | undefined): Place | undefined {
  const url = address === undefined ? null : URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol)) return undefined
  return { host: url.host.replace(/^www\./, ''), path: url.pathname.replace(/\/$/, '') }
}

const isWithin = (page: Place, { host, path }: Place) =>
  (page.host === host || page.host.endsWith(`.${host}`)) && (!path || page.path === path || page.path.startsWith(`${path}/`))
const lengthOf = ({ host, path }: Place) => host.length + path.length
