import { atom } from 'jotai'
import { fileOfTabGroup } from '../../../../shared/tab-groups.ts'
import { keptMembersAtom } from '../../../lib/kept-state.ts'
import { paneOpenByGroupAtom } from '../openers/group-panes.ts'
import { selectedTabIn, tabsIn } from '../tab-model/group-model.ts'
import type { WindowTab } from '../tab-model/window-tab.ts'
import { windowTabsAtom } from '../use-window-tabs/window-tabs-atom.ts'
import { targetKeyOf } from './context-item.ts'

const isTexts = (value: unknown): value is string[] => Array.isArray(value) && value.every((each) => typeof each === 'string')

/**
 * What the person has excluded from a chat's messages although it is open beside the chat. Maps each chat to the keys of what its tabs
 * show.
 */
export const leftOutAtom = keptMembersAtom<Readonly<Record<string, readonly string[]>>>({
  key: 'left-out.v1',
  fileOf: fileOfTabGroup,
  join: (members) => Object.fromEntries(members.entries().filter((member): member is [string, string[]] => isTexts(member[1]))),
  split: (groups) => new Map(Object.entries(groups)),
})

export const isLeftOut = (leftOut: readonly string[] | undefined, tab: WindowTab): boolean => leftOut?.includes(targetKeyOf(tab)) ?? false

/** Excludes what a tab shows, or includes it again. Forgets what no tab shows any more. */
export const setLeftOutAtom = atom(null, (get, set, { group, isOut, tab }: { group: string; isOut: boolean; tab: WindowTab }) => {
  const shown = new Set(tabsIn(get(windowTabsAtom), group).map((each) => targetKeyOf(each)))
  const key = targetKeyOf(tab)
  set(leftOutAtom, ({ [group]: before = [], ...others }) => {
    const next = [...before.filter((each) => each !== key && shown.has(each)), ...(isOut ? [key] : [])]
    return next.length ? { ...others, [group]: next } : others
  })
})

/** The visible tab beside a group's conversation. */
export const shownTabAtom = atom((get) => {
  const [tabs, panes] = [get(windowTabsAtom), get(paneOpenByGroupAtom)]
  return (group: string) => (panes[group] === true ? selectedTabIn(tabs, group) : undefined)
})
