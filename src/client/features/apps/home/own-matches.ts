import type { CatalogMark } from '../../../../shared/apps/categories.ts'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'

/** The workspace's apps that match all typed words, except those whose service the directory has already found. */
export function ownMatches(typed: string, apps: readonly ListedApp[], found: readonly CatalogMark[]): ListedApp[] {
  const words = typed.toLowerCase().split(/\s+/).filter(Boolean)
  const services = new Set(found.map(({ slug }) => slug))
  return apps.filter(({ account = '', name, service, site = '', slug }) => {
    if (service !== undefined && services.has(service)) return false
    const told = [slug, name, account, URL.parse(site)?.host].join(' ').toLowerCase()
    return words.every((word) => told.includes(word))
  })
}
