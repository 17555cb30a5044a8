import { getDefaultStore } from 'jotai'
import { fileOfTabGroup } from '../../../../shared/tab-groups.ts'
import { keptMembersAtom } from '../../base/kept-state.ts'

/** Whether the tabs beside a group's own screen are visible, by group. Like the tabs, this moves with the group to other windows. */
export const paneOpenByGroupAtom = keptMembersAtom<Readonly<Record<string, boolean>>>({
  key: 'pane-open.v1',
  fileOf: fileOfTabGroup,
  join: (members) => Object.fromEntries(members.entries().map(([group, isOpen]) => [group, isOpen === true])),
  split: (panes) => new Map(Object.entries(panes)),
})

export const setPaneOpen = (group: string, isOpen: boolean, store = getDefaultStore()): void =>
  store.set(paneOpenByGroupAtom, (panes) => (panes[group] === isOpen ? panes : { ...panes, [group]: isOpen }))
