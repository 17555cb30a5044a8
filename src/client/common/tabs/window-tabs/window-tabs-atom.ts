import { WINDOW_TABS_KEY } from '../../../../shared/kept-files.ts'
import { fileOfTabGroup, isGroupOfToday } from '../../../../shared/tab-groups.ts'
import { keptMembersAtom, type createKeptState } from '../../base/kept-state.ts'
import { joinTabGroups, normalizeWindowTabs, splitTabGroups, type KeptGroup } from '../model/kept-groups.ts'
import { NO_WINDOW_TABS, type WindowTabs } from '../model/group-model.ts'

/**
 * The tabs of all groups, with each group saved separately. A group that this window hasn't changed is never written, even if it is in an
 * earlier build's format, because that could undo another window's change. Groups of a kind that no longer exists are removed with the next
 * change.
 */
export function createWindowTabsAtom(membersAtom: ReturnType<typeof createKeptState>['keptMembersAtom']) {
  type Read = { kept: ReadonlyMap<string, unknown>; state: WindowTabs; groups: ReadonlyMap<string, KeptGroup> }
  let read: Read = { kept: new Map(), state: NO_WINDOW_TABS, groups: new Map() }

  function join(members: ReadonlyMap<string, unknown>): WindowTabs {
    const kept = new Map(members.entries().filter(([group]) => isGroupOfToday(group)))
    const isRead = kept.size === read.kept.size && kept.entries().every(([group, member]) => read.kept.get(group) === member)
    if (isRead) return read.state
    const state = normalizeWindowTabs(joinTabGroups(kept))
    read = { kept, state, groups: splitTabGroups(state) }
    return state
  }
  function split(state: WindowTabs): ReadonlyMap<string, unknown> {
    const members = new Map<string, unknown>(splitTabGroups(state))
    for (const [group, kept] of read.kept) {
      if (isSameGroup(read.groups.get(group), members.get(group) as KeptGroup | undefined)) members.set(group, kept)
    }
    return members
  }
  return membersAtom<WindowTabs>({ key: WINDOW_TABS_KEY, fileOf: fileOfTabGroup, join, split })
}

export const windowTabsAtom = createWindowTabsAtom(keptMembersAtom)

/** Tabs are immutable, so an unchanged one is still the same object. */
function isSameGroup(one: KeptGroup | undefined, other: KeptGroup | undefined): boolean {
  if (!one || !other) return one === other
  return one.active === other.active && one.tabs.length === other.tabs.length && one.tabs.every((tab, index) => tab === other.tabs[index])
}
