import type { OfSession } from '../../base/turns/turn-hook.ts'
import { programTabId } from '../tab-ids.ts'
import type { BridgeServices } from './services.ts'
import { isLocalAddress, mayReadLocalAddress } from './target-session/addresses.ts'
import { CLOSED_PAGE } from './target-session/withheld.ts'

/** A page tab as the bridge holds it; its title and address are those of the time when it was listed. */
export type ProxyTab = { tabId: string; title: string; url: string }

export const BLANK = 'about:blank'

export const contextIdOf = ({ chatId }: OfSession): string => `context-${chatId}`

/** The page tabs of a chat, as one session of it is shown them. */
export function createChatTargets({ browser, layoutOf, tabs }: BridgeServices, of: OfSession) {
  const lastAct = ({ tabId }: ProxyTab) => tabs.lastActOf(tabId, of.sessionId) ?? -1

  /** Where the tab's page is now; a page that has been nowhere yet may say where it was made. */
  function addressOf({ tabId, url }: Pick<ProxyTab, 'tabId' | 'url'>): string {
    const address = browser().getTargetUrl(tabId) || url
    return !address || address.startsWith(BLANK) ? BLANK : address
  }

  return {
    addressOf,
    /** The tab that the session used last comes first. Where no window answers, those of `known` stand in whose page is there. */
    async list(known: ReadonlyMap<string, ProxyTab>): Promise<ProxyTab[]> {
      const listed = await tabs.chatPageTabs(of.chatId)
      const found =
        listed?.map(({ targetId, title, url }) => ({ tabId: targetId, title, url })) ??
        Array.from(known.values()).filter(({ tabId }) => browser().getTargetMeta(tabId))
      return found.map((tab) => ({ ...tab, url: addressOf(tab) })).toSorted((one, other) => lastAct(other) - lastAct(one))
    },
    /** What DevTools tells of them. */
    async infosOf(shown: readonly ProxyTab[], isAttached: (tabId: string) => boolean) {
      const live = new Map((await browser().listTargets()).map((target) => [target.id, target]))
      const layout = shown.some((tab) => isLocalAddress(addressOf(tab))) ? await layoutOf(of) : undefined
      const pageOf = (tab: ProxyTab) => {
        const url = addressOf(tab)
        const isClosed = isLocalAddress(url) && !(layout && mayReadLocalAddress(layout, url))
        return isClosed ? CLOSED_PAGE : { title: live.get(tab.tabId)?.title ?? tab.title, url }
      }
      return shown.map((tab) => ({
        targetId: programTabId(tab.tabId),
        type: 'page',
        ...pageOf(tab),
        attached: isAttached(tab.tabId),
        canAccessOpener: false,
        browserContextId: contextIdOf(of),
      }))
    },
  }
}
