import { getDomain } from 'tldts'
import { isNamelessHost } from './nameless-host.ts'

/** The maximum length of a label made from a page's title. */
export const MAX_TITLE_LENGTH = 80
const SEPARATOR = String.raw`\s*(?:[|·•—–:]|\s-)\s*`

/**
 * The label that replaces a link's bare address. Undefined if the page's title says no more than the site's name, and for servers on this
 * computer: they often have the same title, and only their addresses with the ports tell them apart.
 */
export function titleLabel(pageTitle: string, href: string): string | undefined {
  if (isNamelessHost(URL.parse(href)?.hostname ?? '')) return undefined
  const names = siteNamesOf(href)
  const title = pageTitle.trim()
  if (!title || isSiteName(title, names)) return undefined
  const label = withoutSiteName(title, names)
  const characters = [...new Intl.Segmenter().segment(label)].map(({ segment }) => segment)
  if (characters.length <= MAX_TITLE_LENGTH) return label
  const cut = characters.slice(0, MAX_TITLE_LENGTH).join('')
  const space = cut.lastIndexOf(' ')
  return `${(space > cut.length / 2 ? cut.slice(0, space) : cut).trimEnd()}…`
}

/** The names that a site may use for itself: its host, its domain, and the domain without its ending. */
function siteNamesOf(href: string): string[] {
  const host = URL.parse(href)?.hostname.replace(/^www\./, '')
  if (!host) return []
  const domain = getDomain(host) ?? host
  return [...new Set([host, domain, domain.split('.')[0]])]
}

const plain = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')
const isSiteName = (text: string, names: string[]): boolean => names.some((name) => plain(name) === plain(text))

function withoutSiteName(title: string, names: string[]): string {
  const last = new RegExp(`^(.+)${SEPARATOR}(.+?)$`, 'u').exec(title)
  if (last && isSiteName(last[2], names)) return last[1].trim()
  const first = new RegExp(`^(.+?)${SEPARATOR}(.+)$`, 'u').exec(title)
  return first && isSiteName(first[1], names) ? first[2].trim() : title
}
