import type { NamedApp } from '../../../../features/apps/apps-by-slug.ts'

/** The maximum number of apps in the search results. */
export const MAX_FOUND = 12

export const queryOf = (typed: string): string => typed.trim().toLowerCase()

export const findApps = <App extends Pick<NamedApp, 'name' | 'slug'>>(all: readonly App[], query: string): readonly App[] =>
  query === '' ? [] : all.filter(({ name, slug }) => name.toLowerCase().includes(query) || slug.includes(query))

/** The line above the search results, depending on how many apps were found. */
export function foundLine({ found, query, total }: { found: number; query: string; total: number }): string {
  if (!query) return `Look up any of the ${total} apps in the catalog.`
  if (!found) return 'No app matches that.'
  if (found > MAX_FOUND) return `${found} apps match, so here are the first ${MAX_FOUND}.`
  return found === 1 ? 'One app matches.' : `${found} apps match.`
}
