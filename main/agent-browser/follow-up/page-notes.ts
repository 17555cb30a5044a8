import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { z } from 'zod'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { BrowserViewManager } from '../../base/browser-view-manager.ts'
import { currentCall } from '../../base/turns/call-context.ts'
import type { ChatTabs } from '../chat-tabs/contracts.ts'
import type { PageNotes } from '../services.ts'
import { BrowserFollowUp } from './browser-follow-up.ts'
import { liveRegionsArgs, liveRegionsScript, liveRegionText, regionsReading } from './live-regions.ts'
import { readsLiveRegionsFirst } from './page-effect.ts'
import { cutScreenshotNote, pageOpenedTabsNote, tabNewsNote } from './result-notes.ts'

type PageNotesServices = {
  browser: () => Pick<BrowserViewManager, 'sendCommand'>
  tabs: Pick<ChatTabs, 'tabsActedInBy' | 'takePageNews' | 'takePopups' | 'takeTabNews'>
}

/** Longer than any page takes that isn't stuck. */
const READ_BEFORE_TIMEOUT_MS = 1000

/** What agents are told about their pages in addition to the program's own output. */
export function createPageNotes({ browser, tabs }: PageNotesServices): PageNotes {
  /** Asks the page directly: a run of the program would take longer than the click that follows. */
  async function readRegions({ sessionId }: OfSession) {
    const [tab] = tabs.tabsActedInBy(sessionId) as (string | undefined)[]
    if (tab === undefined) return undefined
    const asked = { awaitPromise: true, expression: liveRegionsScript(0), returnByValue: true }
    const answer = await withinTimeout(browser().sendCommand(tab, 'Runtime.evaluate', asked), READ_BEFORE_TIMEOUT_MS, () => undefined)
    return regionsReading((answer as { result?: { value?: unknown } } | undefined)?.result?.value)
  }
  return {
    activeTab,
    liveRegionsArgs,
    liveRegionText,
    followUp: followUpOfCall,
    // Without an earlier reading, all announcements are reported as possibly older.
    readBefore: async (args, of) => (readsLiveRegionsFirst(args) ? readRegions(of).catch(() => undefined) : undefined),
    takePageNews: ({ sessionId }) => tabs.takePageNews(sessionId),
    async endOf(of, { screenshot }) {
      const opened = pageOpenedTabsNote(tabs, of)
      const [news, cut] = await Promise.all([
        tabNewsNote(tabs, of, Date.now()),
        screenshot === undefined ? '' : cutScreenshotNote(screenshot),
      ])
      return `${news}${tabs
        .takePageNews(of.sessionId)
        .map((line) => `${line}\n`)
        .join('')}${opened}${cut}`
    },
  }
}

/** One per `bash` call, created by its first browser command. */
function followUpOfCall(): BrowserFollowUp | undefined {
  const { browserFollowUp: left } = currentCall()
  if (!left) return undefined
  if (!(left.current instanceof BrowserFollowUp)) left.current = new BrowserFollowUp()
  return left.current as BrowserFollowUp
}

const TabListSchema = z.object({
  data: z.object({ tabs: z.array(z.object({ active: z.boolean().optional(), title: z.string().optional(), url: z.string().optional() })) }),
})

/** The page that the program currently drives, from its `tab list --json`. */
function activeTab(tabListJson: string): { title?: string; url?: string } {
  try {
    const { tabs } = TabListSchema.parse(JSON.parse(tabListJson)).data
    const tab = tabs.find(({ active }) => active) ?? tabs.at(0)
    const title = tab?.title?.trim()
    return { ...(title && { title }), ...(tab?.url && { url: tab.url }) }
  } catch {
    return {} // The rest of the note is useful even without the page's title and address.
  }
}
