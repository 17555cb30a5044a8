import type { CatalogMark } from '../../../src/shared/apps/categories.ts'
import { catalogIconFor } from '../icons/directory-icons.ts'
import { getAppCatalog } from './directory.ts'
import type { AppCatalogEntry } from './entry.ts'
import { searchDirectory } from './search.ts'

/** The directory for windows: all services, most used first, or those that match the typed words. */
export const catalogMarks = (typed = ''): Promise<CatalogMark[]> => catalogMarksOf(searchDirectory(getAppCatalog(), typed))

export function catalogMarksOf(entries: readonly AppCatalogEntry[]): Promise<CatalogMark[]> {
  return Promise.all(
    entries.map(async (entry) => {
      const { category, domain, home, name, slug, tagline } = entry
      const icon = await catalogIconFor(entry)
      return { slug, name, domain, tagline, category, ...(home && { home }), ...(icon && { icon }) }
    }),
  )
}
