import type { OfSession } from '../../base/turns/turn-hook.ts'
import { programTabId } from '../tab-ids.ts'
import type { BridgeServices } from './services.ts'
import { isLocalAddress, mayReadLocalAddress } from './target-session/addresses.ts'
import { CLOSED_PAGE } from './target-session/withheld.ts'

/** A page tab as the bridge holds it. Its title and address are as of the last listing. */
export type ProxyTab = { tabId: string; title: string; url: string }

export const BLANK = 'about:blank'

export const contextIdOf = ({ chatId }: OfSession): string => `context-${chatId}`

/** A chat's page tabs, as one of its sessions sees them. */
export function createChatTargets({ browser, layoutOf, tabs }: BridgeServices, of: OfSession) {
  const lastAct = ({ tabId }: ProxyTab) => tabs.lastActOf(tabId, of.sessionId) ?? -1

  /** The page's current address. A page that hasn't loaded anything yet may report the address it was created at. */
  function addressOf({ tabId, url }: Pick<ProxyTab, 'tabId' | 'url'>): string {
    const address = browser().getTargetUrl(tabId) || url
    return !address || address.startsWith(BLANK) ? BLANK : address
  }

  return {
    addressOf,
    /** Lists the tab that the session used last first. If no window answers, lists the tabs in `known` that still have a page. */
    async list(known: ReadonlyMap<string, ProxyTab>): Promise<ProxyTab[]> {
      const listed = await tabs.chatPageTabs(of.chatId)
      const found =
        listed?.map(({ targetId, title, url }) => ({ tabId: targetId, title, url })) ??
        Array.from(known.values()).filter(({ tabId }) => browser().getTargetMeta(tabId))
      return found.map((tab) => ({ ...tab, url: addressOf(tab) })).toSorted((one, other) => lastAct(other) - lastAct(one))
    },
    /** Describes the tabs as DevTools does. */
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
