import type { CatalogMark } from '../../../src/shared/apps/categories.ts'
import { catalogIconFor } from '../icons/directory-icons.ts'
import { getAppCatalog } from './directory.ts'
import type { AppCatalogEntry } from './entry.ts'
import { searchDirectory } from './search.ts'

/** The services that windows offer to connect, most used first: all, or those that match the typed words. */
export const catalogMarks = (typed = ''): Promise<CatalogMark[]> => catalogMarksOf(searchDirectory(getAppCatalog(), typed))

/** The apps of a Mac aren't offered on other computers. */
export function catalogMarksOf(entries: readonly AppCatalogEntry[], platform: string = process.platform): Promise<CatalogMark[]> {
  return Promise.all(
    entries
      .filter(({ macApp }) => !macApp || platform === 'darwin')
      .map(async (entry) => {
        const { category, domain, home, name, slug, tagline } = entry
        const icon = await catalogIconFor(entry)
        return { slug, name, domain, tagline, category, ...(home && { home }), ...(icon && { icon }) }
      }),
  )
}
