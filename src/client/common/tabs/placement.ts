import { matchScreen, tasksOfHref } from '../../../shared/screen-routes.ts'
import { isGroupScreenHref } from '../../../shared/tab-groups.ts'

/** How to open something. Without any option, it replaces what is on screen. */
export type OpenOptions = {
  /** Opens a new window. Only for pages. */
  newWindow?: boolean
  /** Opens a new strip tab, which isn't selected if `behind` is set. */
  newTab?: boolean
  behind?: boolean
  group?: string
  /** Opens a new tab in the group. */
  ownTab?: boolean
  /** Shows the group as well as the tab. */
  show?: boolean
  /** Selects the tab in its group, without showing the group. */
  activate?: boolean
  /** If the selected strip tab opens the page, replaces its current history entry. Only for pages. */
  replace?: boolean
}

/** What the window shows at the moment when something is opened. */
export type Placing = {
  groupOnScreen?: string
  /** The selected tab in that group. `isFresh` says that it has never shown anything. */
  up?: { kind: 'page' | 'screen'; isFresh: boolean }
}

type PagePlacement =
  | { kind: 'window-tab'; behind: boolean }
  | { kind: 'group-behind'; activate: boolean; group: string; show: boolean }
  /** The selected strip tab becomes a site with this page. */
  | { kind: 'window-site'; replace: boolean }
  | { kind: 'navigate-up' }
  | { kind: 'own-tab' }
  | { kind: 'new-page'; replacesUp: boolean }

type ScreenPlacement =
  | { kind: 'window-tab'; behind: boolean }
  | { kind: 'window-navigate' }
  | { kind: 'group-behind'; group: string; select: boolean; show: boolean }
  | { kind: 'group-open' }
  | { kind: 'group-own-tab' }
  | { kind: 'group-navigate' }

type TasksPlacement = { kind: 'in-place' } | { kind: 'in-chat'; navigatesWindow: boolean }

export function pagePlacementOf(options: OpenOptions, { groupOnScreen, up }: Placing): PagePlacement {
  const { activate = false, behind = false, group, newTab, ownTab, replace = false, show = false } = options
  if (newTab) return { kind: 'window-tab', behind }
  if (group !== undefined && group !== groupOnScreen) return { kind: 'group-behind', activate, group, show }
  if (groupOnScreen === undefined) return { kind: 'window-site', replace }
  if (!ownTab && up?.kind === 'page') return { kind: 'navigate-up' }
  if (ownTab && !up?.isFresh) return { kind: 'own-tab' }
  return { kind: 'new-page', replacesUp: up !== undefined }
}

/** Decides where a screen opens. Chats, memories, skills and tasks are handled by the callers instead. */
export function screenPlacementOf(href: string, options: OpenOptions, placing: Placing & { isChatOnScreen: boolean }): ScreenPlacement {
  const { activate = false, behind = false, group, newTab, ownTab, show = false } = options
  const { groupOnScreen, isChatOnScreen, up } = placing
  if (newTab) return { kind: 'window-tab', behind }
  // An app can be shown beside a chat, but opening one always leads to its own screen.
  if (matchScreen(href).kind === 'app' || !isGroupScreenHref(href)) return { kind: 'window-navigate' }
  if (group !== undefined && group !== groupOnScreen) return { kind: 'group-behind', group, select: activate || show, show }
  if (!isChatOnScreen) return { kind: 'window-navigate' }
  if (!up) return { kind: 'group-open' }
  return ownTab && !up.isFresh ? { kind: 'group-own-tab' } : { kind: 'group-navigate' }
}

/** Decides where a chat's task, or its list of tasks, opens. `upInOwner` is the address of the selected tab in the chat's group. */
export function tasksPlacementOf(
  owner: string,
  { newTab = false, ownTab = false }: OpenOptions,
  { groupOnScreen, upInOwner }: { groupOnScreen?: string; upInOwner?: string },
): TasksPlacement {
  const isOnScreen = owner === groupOnScreen
  const isAtTasks = upInOwner !== undefined && tasksOfHref(upInOwner) !== undefined
  if (!newTab && !ownTab && isOnScreen && isAtTasks) return { kind: 'in-place' }
  return { kind: 'in-chat', navigatesWindow: newTab || !isOnScreen }
}
