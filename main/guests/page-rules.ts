import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'

// A page that an agent opened, or works in, reads no file that the agent's chat may not read. That stays so when the agent has gone,
// until the person leads the tab elsewhere.

/** Whether a chat may read a file, by the place where that really lies. */
export type ChatReach = (hostPath: string) => boolean

type Tab = {
  mayRead?: ChatReach | undefined
  /** An agent's connection has the page. */
  isWorkedIn: boolean
  /** Where the person last led it, and whose rules were left behind there. */
  led?: { address: string; left: ChatReach | undefined }
  /** What is about to be brought back there. */
  restoring?: string
}

/** One spelling for all that a browser takes for the same. */
const plain = (address: string) => (URL.parse(address)?.href ?? address).replace(/#.*/s, '')

const MOST_TABS = 5000
/** A window has loaded by then what an agent or its page had it open. */
const OPENED_WITHIN_MS = 30_000

/** For the pages of one process. A tab keeps its rules also while it has no page, or another one. */
export const pageRules = createPageRules()

function createPageRules(now: () => number = Date.now) {
  const tabs = new Map<BrowserTargetId, Tab>()
  const announced = new Map<string, { mayRead: ChatReach; until: number }>()

  function tabOf(id: BrowserTargetId): Tab {
    const tab = tabs.get(id) ?? { isWorkedIn: false }
    tabs.delete(id)
    tabs.set(id, tab)
    const [oldest] = tabs.keys()
    if (tabs.size > MOST_TABS && oldest !== undefined) tabs.delete(oldest)
    return tab
  }
  function takeAnnounced(address: string): ChatReach | undefined {
    const file = hostPathOfFileUrl(address) ?? ''
    const found = announced.get(file)
    announced.delete(file)
    return found && found.until > now() ? found.mayRead : undefined
  }

  return {
    /** An agent opens the tab, or comes to work in it. */
    hold(id: BrowserTargetId, mayRead: ChatReach, { isWorkedIn = true } = {}): void {
      Object.assign(tabOf(id), { mayRead, isWorkedIn })
    },
    /** No agent is connected to it any more. */
    letGo(id: BrowserTargetId): void {
      const tab = tabs.get(id)
      if (tab) tab.isWorkedIn = false
    },
    /** An agent, or its page, has a window open a file in a tab that nobody knows yet. */
    announce(file: string, mayRead: ChatReach): void {
      announced.set(file, { mayRead, until: now() + OPENED_WITHIN_MS })
    },
    /** The next load of that address brings back what was there: nobody leads the tab anywhere. */
    restore(id: BrowserTargetId, address: string): void {
      const tab = tabs.get(id)
      if (tab) tab.restoring = address
    },
    /** The person, or the app for them, leads the tab to an address. */
    lead(id: BrowserTargetId, address: string): void {
      const tab = tabOf(id)
      const mayRead = takeAnnounced(address)
      if (mayRead) return void Object.assign(tab, { mayRead, led: undefined })
      if (tab.restoring !== address) tab.led = { address: plain(address), left: tab.isWorkedIn ? undefined : tab.mayRead }
      delete tab.restoring
    },
    isLedTo: (id: BrowserTargetId, address: string): boolean => tabs.get(id)?.led?.address === plain(address),
    of: (id: BrowserTargetId): Readonly<Tab> => tabs.get(id) ?? { isWorkedIn: false },
    /** What binds whatever the tab loads by itself now, unless its page is known to be the person's. */
    inForce(id: BrowserTargetId): ChatReach | undefined {
      const { isWorkedIn, led, mayRead } = tabs.get(id) ?? {}
      return isWorkedIn || mayRead !== led?.left ? mayRead : undefined
    },
  }
}
