import type { AgentActivityReading } from '../../../../shared/browser/chat-tabs.ts'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { groupOfAskingPage } from '../../tabs/model/group-model.ts'
import type { PageTab, WindowTab } from '../../tabs/model/window-tab.ts'

const NOWHERE: ReadonlySet<BrowserTargetId> = new Set()

/** The pages that agents have used since `since` and haven't left for another. Returns the same set object whenever there is none. */
export function inUse(
  targetIds: readonly BrowserTargetId[],
  readings: readonly (AgentActivityReading | undefined)[],
  since: number,
): ReadonlySet<BrowserTargetId> {
  const used = targetIds.filter((_, index) => readings[index]?.inUse && (readings[index].lastAt ?? -1) >= since)
  return used.length ? new Set(used) : NOWHERE
}

/** The pages in a chat's tabs, including those drawn by tabs at HTML files. */
export const pagesBeside = (chat: string, tabs: readonly WindowTab[]): PageTab[] =>
  tabs.filter((tab): tab is PageTab => tab.kind === 'page' && groupOfAskingPage(tab.id, tabs) === chat)

/** The tab with the latest time, or the first of several with the same time. */
export function latestTab<Tab>(tabs: readonly Tab[], lastAt: readonly (number | undefined)[]): Tab | undefined {
  const latest = Math.max(...lastAt.map((at) => at ?? -Infinity))
  return latest === -Infinity ? undefined : tabs[lastAt.indexOf(latest)]
}
