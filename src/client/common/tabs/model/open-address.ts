import { tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { screenKindAt } from '../../../../shared/screen-routes.ts'

/** Converts an address to the form that tabs use. Returns undefined if no tab can open it. */
export function openLinkAddress(address: string): string | undefined {
  const href = tesselwickLinkOf(address)?.href ?? address
  // "//host/path" would be read as an address on another host.
  if (!/^\/(?!\/)/.test(href)) return undefined
  // Some links name things that no tab shows, such as a setting, a project's details or a skill's folder.
  const found = screenKindAt(href)
  if (!found || found.kind.read(found.at).kind === 'unknown') return undefined
  return href.replace(/#.*$/s, '')
}
