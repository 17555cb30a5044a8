import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import { keepLatest } from '../../src/shared/keep-latest.ts'
import { presses, type Press } from './presses.ts'

// A page that an agent opened or works in can't read any file that the agent's chat may not read. This continues after the agent has left,
// until the person navigates the tab elsewhere.

/** Whether a chat may read a file. Takes the file's real path. */
export type ChatReach = (hostPath: string) => boolean

type Tab = {
  mayRead?: ChatReach | undefined
  /** Whether an agent is connected to the page. */
  isWorkedIn: boolean
  /** Where the person last navigated the tab, and which rules that ended. */
  led?: { address: string; left: ChatReach | undefined }
  /** The address that is about to be restored. */
  restoring?: string
  /** The person only previews the page. */
  isPreview?: boolean
}

/** Normalizes an address, so that equivalent ones are equal. */
const plain = (address: string) => (URL.parse(address)?.href ?? address).replace(/#.*/s, '')

const MOST_TABS = 5000
/** How long a window takes at most to load a page that an agent, or its page, asked it to open. */
const OPENED_WITHIN_MS = 30_000

/** The rules for all tabs of this process. A tab keeps its rules while it has no page, or gets a new one. */
export const pageRules = createPageRules()

function createPageRules(now: () => number = Date.now) {
  const tabs = new Map<BrowserTargetId, Tab>()
  const announced = new Map<string, { mayRead: ChatReach; until: number }>()
  /** The loads that don't count as visits, with the last press before each. */
  const uncounted = new Map<BrowserTargetId, { address: string; press: Press | undefined }>()

  /** A restored page was opened before. One that is opened now and still doesn't count as a visit is a preview. */
  function isPreview(id: BrowserTargetId, address: string): boolean {
    const before = uncounted.get(id)
    uncounted.delete(id)
    const press = presses.latest(id)
    return before?.address === address && before.press !== press && press?.by === 'person' && press.isOpening === true
  }
  function tabOf(id: BrowserTargetId): Tab {
    const tab = tabs.get(id) ?? { isWorkedIn: false }
    keepLatest(tabs, id, tab, MOST_TABS)
    return tab
  }
  function takeAnnounced(address: string): ChatReach | undefined {
    const file = hostPathOfFileUrl(address) ?? ''
    const found = announced.get(file)
    announced.delete(file)
    return found && found.until > now() ? found.mayRead : undefined
  }

  return {
    /** Call when an agent opens the tab or starts to work in it. */
    hold(id: BrowserTargetId, mayRead: ChatReach, { isWorkedIn = true } = {}): void {
      Object.assign(tabOf(id), { mayRead, isWorkedIn })
    },
    /** Call when no agent is connected to the tab any more. */
    letGo(id: BrowserTargetId): void {
      const tab = tabs.get(id)
      if (tab) tab.isWorkedIn = false
    },
    /** Call when an agent, or its page, has a window open a file in a tab whose id isn't known yet. */
    announce(file: string, mayRead: ChatReach): void {
      announced.set(file, { mayRead, until: now() + OPENED_WITHIN_MS })
    },
    /** Call before a load of that address that restores an earlier page, so that it doesn't count as navigation by the person. */
    restore(id: BrowserTargetId, address: string): void {
      keepLatest(uncounted, id, { address, press: presses.latest(id) }, MOST_TABS)
      const tab = tabs.get(id)
      if (tab) tab.restoring = address
    },
    /** Call when the person, or the app on their behalf, navigates the tab to an address. */
    lead(id: BrowserTargetId, address: string): void {
      const tab = tabOf(id)
      tab.isPreview = isPreview(id, address)
      const mayRead = takeAnnounced(address)
      if (mayRead) return void Object.assign(tab, { mayRead, led: undefined })
      if (tab.restoring !== address) tab.led = { address: plain(address), left: tab.isWorkedIn ? undefined : tab.mayRead }
      delete tab.restoring
    },
    isLedTo: (id: BrowserTargetId, address: string): boolean => tabs.get(id)?.led?.address === plain(address),
    of: (id: BrowserTargetId): Readonly<Tab> => tabs.get(id) ?? { isWorkedIn: false },
    /** The rules for whatever the tab loads by itself now. Undefined if its page is known to be the person's. */
    inForce(id: BrowserTargetId): ChatReach | undefined {
      const { isWorkedIn, led, mayRead } = tabs.get(id) ?? {}
      return isWorkedIn || mayRead !== led?.left ? mayRead : undefined
    },
  }
}
