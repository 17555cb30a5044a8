import { tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { matchScreen, readHref } from '../../../../shared/screen-routes.ts'

/** What links name but no tab shows: they open Settings, a project's details, a folder. */
const NOT_A_TAB: ReadonlySet<string> = new Set(['memory', 'namedScreen', 'project', 'setting', 'skill', 'unknown'])

/** An address in the form at which a tab stands, or nothing for one that a tab cannot open. */
export function openLinkAddress(address: string): string | undefined {
  const href = tesselwickLinkOf(address)?.href ?? address
  // "//host/path" would read as an address of another place.
  if (!/^\/(?!\/)/.test(href)) return undefined
  const read = readHref(href)
  if (!read || NOT_A_TAB.has(matchScreen(href).kind)) return undefined
  return href.replace(/#.*$/s, '')
}
