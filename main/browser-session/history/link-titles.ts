import { splitLinks } from '@tesselwick/shared/prompt-text/links.ts'
import { logger } from '../../base/logger.ts'
import { BROWSER_USER_AGENT } from '../../agent-tools/web/fetch-page.ts'
import { fetchPageTitle } from '../../files/sites/fetch-page-title.ts'
import { isPublicPage } from '../../base/network/public-addresses.ts'
import type { HistoryStore } from './history-store.ts'

const MAX_LINKS_PER_MESSAGE = 10

type Titles = Pick<HistoryStore, 'setFetchedTitle' | 'titleOf'>

/**
 * Looks up page titles for links that the person wrote as bare addresses. Only the person's own messages are searched: an agent can be
 * tricked into writing an address that contains what it has read, and fetching the title would send that out without a click.
 */
export function createLinkTitles(titles: () => Titles, fetchTitle = (url: string) => fetchPageTitle(url, BROWSER_USER_AGENT)) {
  const asked = new Set<string>()

  async function lookUp(url: string) {
    asked.add(url)
    try {
      const title = await fetchTitle(url)
      if (title) titles().setFetchedTitle(url, title, Date.now())
    } catch (error) {
      // Logs no more of the address, since the rest may be private.
      logger.info('[link-titles] no title for a sent link', error instanceof Error ? error.message : error, URL.parse(url)?.host)
    } finally {
      asked.delete(url)
    }
  }

  /** Returns at once; titles are fetched in the background. */
  return function lookUpSentLinkTitles(text: string): void {
    const bare = splitLinks(text).flatMap((part) => (part.kind === 'link' && part.label === part.written ? [part.href] : []))
    const wanted = Array.from(new Set(bare)).filter((url) => isPublicPage(url) && !asked.has(url) && titles().titleOf(url) === undefined)
    for (const url of wanted.slice(0, MAX_LINKS_PER_MESSAGE)) void lookUp(url)
  }
}
