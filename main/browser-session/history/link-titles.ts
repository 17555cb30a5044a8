import { splitLinks } from '@tesselwick/shared/prompt-text/links.ts'
import { logger } from '../../base/logger.ts'
import { BROWSER_USER_AGENT } from '../../agent-tools/web/fetch-page.ts'
import { fetchPageTitle } from '../../files/sites/fetch-page-title.ts'
import { isPublicPage } from '../../files/sites/public-addresses.ts'
import type { HistoryStore } from './history-store.ts'

const MAX_LINKS_PER_MESSAGE = 10

type Titles = Pick<HistoryStore, 'setFetchedTitle' | 'titleOf'>

/**
 * Has a link that the person wrote as its bare address go by its page's title. Only their own words are looked through: an agent can be
 * led to write an address that carries off what it has read, and asking for its title would send that out without a click.
 */
export function createLinkTitles(titles: () => Titles, fetchTitle = (url: string) => fetchPageTitle(url, BROWSER_USER_AGENT)) {
  const asked = new Set<string>()

  async function lookUp(url: string) {
    asked.add(url)
    try {
      const title = await fetchTitle(url)
      if (title) titles().setFetchedTitle(url, title, Date.now())
    } catch (error) {
      // The rest of the address may hold what is nobody's business.
      logger.info('[link-titles] no title for a sent link', error instanceof Error ? error.message : error, URL.parse(url)?.host)
    } finally {
      asked.delete(url)
    }
  }

  /** Answers at once. */
  return function lookUpSentLinkTitles(text: string): void {
    const bare = splitLinks(text).flatMap((part) => (part.kind === 'link' && part.label === part.written ? [part.href] : []))
    const wanted = Array.from(new Set(bare)).filter((url) => isPublicPage(url) && !asked.has(url) && titles().titleOf(url) === undefined)
    for (const url of wanted.slice(0, MAX_LINKS_PER_MESSAGE)) void lookUp(url)
  }
}
