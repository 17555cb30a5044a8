import { atom } from 'jotai'
import { LEFT_OUT_KEY } from '../../../../shared/kept-files.ts'
import { fileOfTabGroup } from '../../../../shared/tab-groups.ts'
import { keptMembersAtom } from '../../../common/base/kept-state.ts'
import { paneOpenByGroupAtom } from '../../../common/tabs/openers/group-panes.ts'
import { selectedTabIn, tabsIn } from '../../../common/tabs/model/group-model.ts'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'

const isTexts = (value: unknown): value is string[] => Array.isArray(value) && value.every((each) => typeof each === 'string')

/**
 * The tabs that the person has excluded from a chat although they are open beside it, by chat. They stay excluded wherever they navigate.
 * The main process keeps them from the chat's agents.
 */
export const leftOutAtom = keptMembersAtom<Readonly<Record<string, readonly string[]>>>({
  key: LEFT_OUT_KEY,
  fileOf: fileOfTabGroup,
  join: (members) => Object.fromEntries(members.entries().filter((member): member is [string, string[]] => isTexts(member[1]))),
  split: (groups) => new Map(Object.entries(groups)),
})

export const isLeftOut = (leftOut: readonly string[] | undefined, tab: WindowTab): boolean => leftOut?.includes(tab.id) ?? false

/** Excludes a tab, or includes it again. Forgets tabs that are closed. */
export const setLeftOutAtom = atom(null, (get, set, { group, isOut, tab }: { group: string; isOut: boolean; tab: WindowTab }) => {
  const open = new Set(tabsIn(get(windowTabsAtom), group).map(({ id }) => id))
  set(leftOutAtom, ({ [group]: before = [], ...others }) => {
    const next = [...before.filter((id) => id !== tab.id && open.has(id)), ...(isOut ? [tab.id] : [])]
    return next.length ? { ...others, [group]: next } : others
  })
})

/** The visible tab beside a group's conversation. */
export const shownTabAtom = atom((get) => {
  const [tabs, panes] = [get(windowTabsAtom), get(paneOpenByGroupAtom)]
  return (group: string) => (panes[group] === true ? selectedTabIn(tabs, group) : undefined)
})
