import type { AppWindow, Bounds } from '@tesselwick/desktop/types/windows.ts'
import { nameAtStake, type AtStake } from '../../../../src/shared/at-stake-words.ts'
import { APP_TABS_KEY, COMPOSE_KEY } from '../../../../src/shared/kept-files.ts'
import { neighborAt, type AppTab, type TabsModel } from '../../../../src/shared/kept-tabs.ts'
import type { CarryEnd } from '../../../../src/shared/tab-carry.ts'
import { isHostedPageKey, siteGroupsOf } from '../../../../src/shared/tab-groups.ts'
import type { createKeptState } from '../../kept-state/kept-state.ts'
import { mergeFloats } from '../merge-strips.ts'
import type { OpenAppWindow } from '../open-app-windows.ts'
import type { WindowPages } from '../window-pages.ts'
import type { Carry } from './carry.ts'
import { drawnHolding, drawnWithTab } from './drawn.ts'
import { keepEdits, withEdits } from './keep-edits.ts'
import { keptPages } from './kept-pages.ts'

/** How long a window may take to accept a tab. */
const TAKE_TAB_WAIT_MS = 2000

type Kept = Record<string, unknown>
export type HandOffGuests = (from: AppWindow, to: AppWindow, isMeant?: (targetId: string) => boolean) => Promise<void> | void

export type ReleaseServices = {
  /** Returns the windows that can be reached, the front one first. */
  windows: () => readonly OpenAppWindow[]
  pages: Pick<WindowPages, 'ask' | 'send'>
  keptState: Pick<
    ReturnType<typeof createKeptState>,
    'flushKeptState' | 'getWindowKeptState' | 'keptTabsOf' | 'setWindowKeptState' | 'tellWindowKeptState' | 'windowKeptKeys'
  >
  /** Opens a new window with these values in its own file. Returns undefined while windows may not open. */
  openWindow: (kept: Kept, bounds: Bounds | undefined) => Promise<AppWindow | undefined>
  /**
   * Lets a window's page finish what it postponed. Call it before reading the window's state for the last time, because it may still
   * change.
   */
  finish: (window: OpenAppWindow) => Promise<void>
  /** Moves the live pages of one window, or those that are meant, to another one, which loads them anew with their history. */
  handOffGuests?: HandOffGuests
  /** Closes a window that has nothing left to restore. */
  closeEmptied: (window: OpenAppWindow) => Promise<void>
}

/**
 * Handles dropping a dragged tab. A tab that moves to another window is redrawn there, as after a launch. Live guests can't be redrawn, so
 * their window may move with them, and its other tabs are redrawn elsewhere. `keptPages` decides that.
 */
export function createRelease({ closeEmptied, finish, handOffGuests, keptState, openWindow, pages, windows }: ReleaseServices) {
  const ownKeys = (id: string) => keptState.windowKeptKeys(id).filter((key) => key !== APP_TABS_KEY && !isHostedPageKey(key))
  const keptOf = (id: string): Kept => Object.fromEntries(ownKeys(id).map((key) => [key, keptState.getWindowKeptState(id, key)]))
  const tell = (to: OpenAppWindow, kept: Kept) => {
    for (const [key, value] of Object.entries(kept)) keptState.tellWindowKeptState(to.id, to.window, key, value)
  }
  const isUsed = ({ moving }: Carry) => moving.pages.length + moving.hostedPages.length > 0
  const isMoving =
    ({ moving }: Carry) =>
    (targetId: string) =>
      moving.pages.includes(targetId) || moving.hostedPages.includes(targetId)
  function sayStays({ from }: Carry, held: readonly AtStake[]): CarryEnd {
    pages.send(from.window, { type: 'asks', asks: [{ type: 'stayed', what: 'tab', holding: nameAtStake(held) }] })
    return 'none'
  }

  /** Gives the tab a window of its own. Without a `place`, the desktop chooses one. */
  async function standAlone(carry: Carry, place: Bounds | undefined): Promise<CarryEnd> {
    const { from, isOnlyTab, moving, state } = carry
    if (isOnlyTab) {
      if (place) await moveTo(from.window, place, state === 'maximized')
      await from.window.focus()
      return 'none'
    }
    const kept = await keptPages(carry, { prefersTab: place !== undefined && state !== 'fullscreen' && isUsed(carry) })
    if (typeof kept === 'object') return sayStays(carry, kept.stays)
    if (kept === 'tab') {
      if (!(await leaveOthersBehind(carry))) return 'none'
      tell(from, { [COMPOSE_KEY]: undefined, [APP_TABS_KEY]: stripOf([withoutView(moving.tab)], moving.tab.id) })
      if (place && state !== 'fullscreen') await moveTo(from.window, place, state === 'maximized')
      await from.window.focus()
      return 'keepsTab'
    }
    const opened = await openWindow({ [APP_TABS_KEY]: stripOf([withEdits(moving.tab, moving.editedPages)], moving.tab.id) }, place)
    if (!opened) return 'none'
    // Better to have the tab in two windows for a moment than in none.
    await Promise.all([handOffGuests?.(from.window, opened, isMoving(carry)), drawnHolding(opened, [moving.tab])])
    return 'losesTab'
  }

  /** Opens a window for the remaining tabs, in place of the window that leaves with the dragged tab. */
  async function leaveOthersBehind(carry: Carry): Promise<boolean> {
    const { from, moving, origin, state } = carry
    const isOthers = (targetId: string) => !isMoving(carry)(targetId)
    const kept = keptState.keptTabsOf(from.id)
    const { recentlyClosed, selectedId, tabs } = kept
    const index = tabs.findIndex(({ id }) => id === moving.tab.id)
    const others = tabs.filter(({ id }) => id !== moving.tab.id)
    const up = selectedId === moving.tab.id ? (neighborAt(kept, index)?.id ?? null) : selectedId
    const opened = await openWindow(
      {
        ...keptOf(from.id),
        [APP_TABS_KEY]: { recentlyClosed, selectedId: up, tabs: others.map((tab) => withEdits(tab, moving.editedPages)) },
      },
      origin,
    )
    if (!opened) return false
    await Promise.all([handOffGuests?.(from.window, opened, isOthers), drawnHolding(opened, others)])
    if (state === 'maximized') await opened.setState(state)
    return true
  }

  /** Adds the tab to another window's strip, at the end if no position is known. */
  async function land(carry: Carry, into: OpenAppWindow, landsAt?: number): Promise<CarryEnd> {
    const { from, isOnlyTab, moving } = carry
    // If nothing would be lost, redraw the window that has fewer live guests.
    const hasPages = siteGroupsOf(keptState.keptTabsOf(into.id).tabs.map(({ pathname }) => pathname)).size > 0
    const kept = await keptPages(carry, { into, prefersTab: isUsed(carry) && !hasPages })
    if (typeof kept === 'object') return sayStays(carry, kept.stays)
    if (kept === 'tab') return takeStrip(carry, into, landsAt)

    if (isOnlyTab) await finish(from)
    const closed = isOnlyTab ? keptState.keptTabsOf(from.id).recentlyClosed : []
    const index = landsAt === undefined ? {} : { index: landsAt }
    const isTaken = await pages.ask(
      into.window,
      { type: 'takeTab', tab: withEdits(moving.tab, moving.editedPages), closed, ...index },
      TAKE_TAB_WAIT_MS,
    )
    if (isTaken !== true) return 'none'
    await Promise.all([
      handOffGuests?.(from.window, into.window, isOnlyTab ? undefined : isMoving(carry)),
      drawnWithTab(into.window, moving.tab),
    ])
    await into.window.focus()
    if (!isOnlyTab) return 'losesTab'
    const [floats, own] = [into, from].map(({ id }) => keptState.getWindowKeptState(id, COMPOSE_KEY))
    if (own !== undefined) tell(into, { [COMPOSE_KEY]: mergeFloats(floats, own) })
    await closeInto(from, into)
    return 'closes'
  }

  /** Lets the dragged tab's window take over the other window's tabs and position. */
  async function takeStrip(carry: Carry, other: OpenAppWindow, landsAt?: number): Promise<CarryEnd> {
    const { from, isOnlyTab, moving } = carry
    const own = keptState.keptTabsOf(from.id)
    const floats = keptState.getWindowKeptState(from.id, COMPOSE_KEY)
    if (!isOnlyTab && !(await leaveOthersBehind(carry))) return 'none'

    await finish(other)
    await keepEdits(other, { keptState, pages })
    const taken = keptState.keptTabsOf(other.id)
    const tabs = taken.tabs.filter(({ id }) => id !== moving.tab.id)
    const kept = keptOf(other.id)
    for (const key of ownKeys(from.id)) kept[key] ??= undefined
    if (isOnlyTab) kept[COMPOSE_KEY] = mergeFloats(floats, kept[COMPOSE_KEY])
    const [bounds, state] = await Promise.all([other.window.bounds(), other.window.state()])
    tell(from, {
      ...kept,
      [APP_TABS_KEY]: {
        tabs: tabs.toSpliced(landsAt ?? tabs.length, 0, withoutView(moving.tab)),
        selectedId: moving.tab.id,
        recentlyClosed: [...(isOnlyTab ? own.recentlyClosed : []), ...taken.recentlyClosed],
      } satisfies TabsModel,
    })
    await handOffGuests?.(other.window, from.window)
    await moveTo(from.window, bounds, carry.state === 'maximized')
    if (state === 'maximized' || state === 'fullscreen') await from.window.setState(state)
    await from.window.focus()
    await closeInto(other, from)
    return 'takesStrip'
  }

  /** Saves what the window held before closing it, because its own file is deleted too. */
  async function closeInto(emptied: OpenAppWindow, into: OpenAppWindow): Promise<void> {
    if (keptState.flushKeptState() && windows().includes(into)) await closeEmptied(emptied)
  }

  return { standAlone, land }
}

const stripOf = (tabs: AppTab[], selectedId: string): TabsModel => ({ tabs, selectedId, recentlyClosed: [] })

/** Removes the view state from a tab that isn't redrawn. */
function withoutView({ arrivingView: _view, ...tab }: AppTab): AppTab {
  return tab
}

async function moveTo(window: AppWindow, bounds: Bounds, isMaximized: boolean): Promise<void> {
  if (isMaximized) await window.setState('normal')
  await window.setBounds(bounds)
}
