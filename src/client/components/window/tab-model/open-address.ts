import { tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { screenKindAt } from '../../../../shared/screen-routes.ts'

/** An address in the form at which a tab stands, or nothing for one that a tab cannot open. */
export function openLinkAddress(address: string): string | undefined {
  const href = tesselwickLinkOf(address)?.href ?? address
  // "//host/path" would read as an address of another place.
  if (!/^\/(?!\/)/.test(href)) return undefined
  // Some links name what no tab shows: they open Settings, a project's details, a folder.
  const found = screenKindAt(href)
  if (!found || found.kind.read(found.at).kind === 'unknown') return undefined
  return href.replace(/#.*$/s, '')
}
