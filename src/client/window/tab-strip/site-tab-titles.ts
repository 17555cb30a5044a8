/** Separators between a site's name and a page's title. If two would remove the same amount, the first one counts. */
const SEPARATORS = [': ', ' - ', ' – ', ' — ', ' | ', ' · ', ' • ', ' » ', ' / ', ' :: ']

type End = 'start' | 'end'
type SiteTab = { key: string; url?: string; title: string }

/**
 * Shortens the titles of a site's tabs by what they all begin or end with, because the tab's icon already identifies the site. Returns only
 * the shortened titles, by the tab's key.
 */
export function siteTabTitles(tabs: readonly SiteTab[]): Map<string, string> {
  const shortened = new Map<string, string>()
  for (const [site, siteTabs] of Map.groupBy(tabs, ({ url }) => siteOf(url))) {
    const titles = Array.from(new Set(siteTabs.filter((tab) => !isAddress(tab)).map(({ title }) => title)))
    if (site === undefined || titles.length < 2) continue
    const [start, end] = [sharedPart(titles, 'start'), sharedPart(titles, 'end')]
    for (const { key, title } of siteTabs) {
      const from = start && title.startsWith(start) ? start.length : 0
      const to = end && title.endsWith(end) ? title.length - end.length : title.length
      const rest = title.slice(from, to).trim()
      if (rest && rest !== title) shortened.set(key, rest)
    }
  }
  return shortened
}

/** Tabs with the titles that a strip shows. */
export function withSiteTitles<Tab extends SiteTab>(tabs: readonly Tab[]): Tab[] {
  const shortened = siteTabTitles(tabs)
  return tabs.map((tab) => ({ ...tab, title: shortened.get(tab.key) ?? tab.title }))
}

/** The part that all titles share at one end. It ends with a separator, and is never a whole title. */
function sharedPart(titles: readonly string[], end: End): string {
  const [first = '', ...others] = titles
  const at = (title: string, index: number) => title.charAt(end === 'start' ? index : title.length - 1 - index)
  let common = 0
  while (common < first.length && others.every((title) => common < title.length && at(title, common) === at(first, common))) common++
  const run = end === 'start' ? first.slice(0, common) : first.slice(first.length - common)
  let longest = ''
  for (const separator of SEPARATORS) {
    const place = end === 'start' ? run.lastIndexOf(separator) : run.indexOf(separator)
    if (place < 0) continue
    const cut = end === 'start' ? run.slice(0, place + separator.length) : run.slice(place)
    if (cut.length > longest.length) longest = cut
  }
  return longest.length < Math.min(...titles.map(({ length }) => length)) ? longest : ''
}

const siteOf = (url: string | undefined) => (url && URL.parse(url)?.hostname.replace(/^www\./, '')) || undefined

/** Whether a page has no title and goes by its address. */
const isAddress = ({ title, url = '' }: SiteTab) =>
  [title, `https://${title}`, `http://${title}`].some((one) => URL.parse(one)?.href === URL.parse(url)?.href)
