import type { AppTab } from '../../../../shared/kept-tabs.ts'
import { isSiteGroup } from '../../../../shared/tab-groups.ts'
import { siteGroupsOfTabs } from '../../../common/tabs/model/strip-model.ts'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'

type Groups = ReadonlySet<string>
type PutAwaySites = Readonly<Record<string, readonly WindowTab[]>>

type Standing = {
  tabs: readonly WindowTab[]
  /** The site groups that tabs in this window's strip contain, including in their history. */
  open: Groups
  /** The groups that such a tab has contained since the window opened. */
  heldHere: Groups
  /**
   * Returns the groups that another window has or is about to get. The call blocks the window, so use it only when a group has left the
   * strip.
   */
  elsewhere: () => Groups
  /** The strip's closed tabs that can be reopened. */
  closed: readonly AppTab[]
  putAway: PutAwaySites
}

/** Finds the sites that are in no strip any more, and the pages to keep for closed tabs that may be reopened. */
export function leavingSites({ closed, elsewhere, heldHere, open, putAway, tabs }: Standing): {
  leaving: string[]
  putAway: PutAwaySites
} {
  const listed = new Set(tabs.flatMap(({ group }) => (group !== undefined && isSiteGroup(group) ? [group] : [])))
  const left = listed.intersection(heldHere).difference(open)
  const leaving = left.size ? Array.from(left.difference(elsewhere())) : []
  // A closed tab may have moved on from a page, and still has it in its history when it is reopened.
  const reopenable = siteGroupsOfTabs(closed)
  const kept = Object.entries(putAway).filter(([group]) => reopenable.has(group) || open.has(group))
  const added = leaving.filter((group) => reopenable.has(group)).map((group) => [group, tabs.filter((tab) => tab.group === group)] as const)
  const isSame = !added.length && kept.length === Object.keys(putAway).length
  return { leaving, putAway: isSame ? putAway : Object.fromEntries([...kept, ...added]) }
}
