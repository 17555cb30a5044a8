import { matchScreen, tasksOfHref } from '../../../shared/screen-routes.ts'
import { isGroupScreenHref } from '../../../shared/tab-groups.ts'

/** What a caller may ask of an open. Without any of it, what opens takes the place of what is up. */
export type OpenOptions = {
  /** Pages only: a window of its own. */
  newWindow?: boolean
  /** A tab of its own in the window's strip, unselected when `behind`. */
  newTab?: boolean
  behind?: boolean
  /** The tab group to open into. */
  group?: string
  /** A tab of its own in the group. */
  ownTab?: boolean
  /** Brings the group on screen with the tab. */
  show?: boolean
  /** Selects the tab in its group, without bringing the group on screen. */
  activate?: boolean
  /** Pages only: takes the place of the current entry where the strip tab that is up moves on. */
  replace?: boolean
}

/** Where the window stands as something opens. */
export type Placing = {
  groupOnScreen?: string
  /** The tab up in that group; `isFresh` when it never was anything. */
  up?: { kind: 'page' | 'screen'; isFresh: boolean }
}

type PagePlacement =
  | { kind: 'window-tab'; behind: boolean }
  | { kind: 'group-behind'; activate: boolean; group: string; show: boolean }
  /** The page becomes a site in the strip tab that is up. */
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

/** Chats, memories, skills and a chat's tasks never come here: their callers place them. */
export function screenPlacementOf(href: string, options: OpenOptions, placing: Placing & { isChatOnScreen: boolean }): ScreenPlacement {
  const { activate = false, behind = false, group, newTab, ownTab, show = false } = options
  const { groupOnScreen, isChatOnScreen, up } = placing
  if (newTab) return { kind: 'window-tab', behind }
  // An app may be looked at beside a chat, but whoever opens one goes to it.
  if (matchScreen(href).kind === 'app' || !isGroupScreenHref(href)) return { kind: 'window-navigate' }
  if (group !== undefined && group !== groupOnScreen) return { kind: 'group-behind', group, select: activate || show, show }
  if (!isChatOnScreen) return { kind: 'window-navigate' }
  if (!up) return { kind: 'group-open' }
  return ownTab && !up.isFresh ? { kind: 'group-own-tab' } : { kind: 'group-navigate' }
}

/** Where a chat's tasks, or one of them, open. `upInOwner` is the address of the tab up in that chat's group. */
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
