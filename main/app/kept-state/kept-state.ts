import { readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import {
  APP_TABS_KEY,
  CLOSED_SITES_KEY,
  isKeptFile,
  memberKey,
  memberOfKey,
  WINDOW_KEPT_FILE,
  WINDOW_KEPT_KEYS,
  WINDOW_TABS_KEY,
  type KeptFile,
  type KeptState,
  type KeptValues,
  type SharedKeptFile,
} from '../../../src/shared/kept-files.ts'
import { KeptTabGroupSchema, NO_TABS, TabsModelSchema, type TabsModel } from '../../../src/shared/kept-tabs.ts'
import { siteGroupsOf } from '../../../src/shared/tab-groups.ts'
import type { Places } from '../../base/files/moves/move-trail.ts'
import { movedPath } from '../../base/files/moves/moved-path.ts'
import { logger as appLogger } from '../../base/logger.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import { workspaceMachineDir } from '../workspaces/run.ts'
import { createKeptStateStore, isWindowId, type KeptStateStore } from './kept-state-store.ts'
import { movedValues } from './rewrite-addresses.ts'

/** Returns the folder in which this computer keeps the state of the workspace's windows. */
export const workspaceWindowDir = (): string => path.join(workspaceMachineDir(), WORKSPACE_MACHINE_ENTRIES.window)

/** The folder with one file per app window, named by the window's id. */
const WINDOWS_FOLDER = 'windows'
/** The id of the only window in earlier builds, and of the first window in a new workspace. */
export const FIRST_WINDOW_ID = 'app'

/** Returns every file in which a machine folder keeps windows' state. */
export function keptFilesIn(machineDir: string): string[] {
  const folder = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.window)
  return [folder, path.join(folder, WINDOWS_FOLDER)].flatMap((each) => {
    try {
      const names = readdirSync(each).filter((name) => name.endsWith('.json'))
      return names.map((name) => path.join(each, name))
    } catch {
      // No window has stored anything yet.
      return []
    }
  })
}

/** The state that windows keep across launches: two files shared by all windows, and one for each window. */
export function createKeptState({ dir, logger }: { dir: () => string; logger: Pick<Logger, 'error' | 'warn'> }) {
  const shared = createKeptStateStore({ dirOf: dir, logger })
  const windowStores = new Map<string, KeptStateStore>()
  const windowsDir = () => path.join(dir(), WINDOWS_FOLDER)
  const sharedListeners = new Set<(file: SharedKeptFile, key: string) => void>()
  let bridge: WindowBridge | undefined

  function windowStoreOf(windowId: string): KeptStateStore {
    const known = windowStores.get(windowId)
    if (known) return known
    if (!isWindowId(windowId)) throw new Error(`${JSON.stringify(windowId)} is no window's id`)
    const store = createKeptStateStore({ dirOf: windowsDir, keptFiles: [WINDOW_KEPT_FILE], nameOf: () => `${windowId}.json`, logger })
    windowStores.set(windowId, store)
    if (windowId === FIRST_WINDOW_ID) takeFromLayout(store)
    return store
  }

  /**
   * Moves a window's own values out of "layout", where earlier builds kept them. They are removed there only once they are in the window's
   * file.
   */
  function takeFromLayout(store: KeptStateStore) {
    const keys = Array.from(WINDOW_KEPT_KEYS).filter((key) => shared.get('layout', key) !== undefined)
    if (!keys.length) return
    for (const key of keys) if (store.get(WINDOW_KEPT_FILE, key) === undefined) store.set(WINDOW_KEPT_FILE, key, shared.get('layout', key))
    if (store.flush()) for (const key of keys) shared.set('layout', key, undefined)
  }

  const getWindowKeptState = (windowId: string, key: string) => windowStoreOf(windowId).get(WINDOW_KEPT_FILE, key)
  /** Also works for a window that doesn't exist yet. */
  const setWindowKeptState = (windowId: string, key: string, value: unknown) => windowStoreOf(windowId).set(WINDOW_KEPT_FILE, key, value)

  function knownWindowIds(): Set<string> {
    let names: string[] = []
    try {
      names = readdirSync(windowsDir())
    } catch {
      // No window has stored anything yet.
    }
    const ids = names
      .filter((name) => name.endsWith('.json'))
      .map((name) => name.slice(0, -'.json'.length))
      .filter(isWindowId)
    return new Set([...ids, ...windowStores.keys()])
  }

  /** Returns the values that all other windows have under a key of their own, including closed windows that can come back. */
  function otherWindowsValues(key: string, leaveOut: string | undefined): unknown[] {
    const others = Array.from(knownWindowIds()).filter((id) => id !== leaveOut)
    return others.map((id) => getWindowKeptState(id, key)).filter((value) => value !== undefined)
  }

  function stateOf(windowId: string | undefined): KeptState {
    return { ...shared.snapshot(), ...(windowId === undefined ? {} : windowStoreOf(windowId).snapshot()) }
  }

  /** Shared by all windows. */
  const getKeptState = (file: SharedKeptFile, key: string): unknown => shared.get(file, key)
  /** For use before any window has loaded, because windows aren't told of the change. */
  const setKeptState = (file: SharedKeptFile, key: string, value: unknown): void => shared.set(file, key, value)
  /** Calls the listener when a window has changed a shared value, until the returned function is called. */
  function onSharedChange(listener: (file: SharedKeptFile, key: string) => void): () => void {
    sharedListeners.add(listener)
    return () => void sharedListeners.delete(listener)
  }
  const windowKeptKeys = (windowId: string): string[] => Object.keys(windowStoreOf(windowId).snapshot()[WINDOW_KEPT_FILE] ?? {})

  /** Changes a value in a window's own file and tells its page, which treats the change as its own. */
  function tellWindowKeptState(windowId: string, window: AppWindow, key: string, value: unknown): void {
    setWindowKeptState(windowId, key, value)
    bridge?.tell('kept-state', { file: WINDOW_KEPT_FILE, key, value }, (to) => to.window.id === window.id)
  }

  /** Returns the tabs in a window's strip, as they were last stored. */
  const keptTabsOf = (windowId: string): TabsModel => TabsModelSchema.safeParse(getWindowKeptState(windowId, APP_TABS_KEY)).data ?? NO_TABS

  /** Returns the tab group that contains a tab. Returns nothing for tabs that aren't stored or exist only inside one window. */
  function keptTabGroupOf(tabId: string): string | undefined {
    for (const [key, value] of Object.entries(shared.snapshot().layout ?? {})) {
      const group = memberOfKey(WINDOW_TABS_KEY, key)
      const kept = group === undefined ? undefined : KeptTabGroupSchema.safeParse(value).data
      if (kept?.tabs.some(({ id }) => id === tabId)) return group
    }
    return undefined
  }

  /** Returns everything that all windows keep under a key with members, such as the comments on files. */
  const membersOf = (key: string): unknown[] =>
    Object.entries(shared.snapshot().layout ?? {}).flatMap(([ofKey, value]) => (memberOfKey(key, ofKey) === undefined ? [] : [value]))

  /** Updates the paths in all windows' state after something has moved, also for closed windows that can come back. */
  function followMove(move: Places): void {
    const where = (place: string) => movedPath(place, move)
    const follow = (store: KeptStateStore, isTold?: (to: { appWindowId: string | undefined }) => boolean) => {
      for (const [file, values] of Object.entries(store.snapshot()) as [KeptFile, KeptValues][]) {
        for (const [key, value] of Object.entries(movedValues(values, where))) {
          if (value === values[key]) continue
          store.set(file, key, value)
          bridge?.tell('kept-state', { file, key, value }, isTold)
        }
      }
    }
    follow(shared)
    for (const windowId of knownWindowIds()) follow(windowStoreOf(windowId), ({ appWindowId }) => appWindowId === windowId)
  }

  /** Forgets the tabs of a group whose owner is gone for good. */
  function forgetTabGroup(group: string): void {
    const change = { file: 'layout', key: memberKey(WINDOW_TABS_KEY, group), value: undefined } as const
    shared.set(change.file, change.key, change.value)
    bridge?.tell('kept-state', change)
  }

  /** Forgets the pages of tabs that were closed since that time, in all windows. */
  function forgetClosedSites({ since = 0 }: { since?: number }): void {
    for (const windowId of knownWindowIds()) {
      const kept = getWindowKeptState(windowId, CLOSED_SITES_KEY)
      if (!isRecord(kept)) continue
      const closed = keptTabsOf(windowId).recentlyClosed.filter(({ closedAt }) => closedAt >= since)
      const gone = siteGroupsOf(closed.flatMap(({ history, pathname }) => [pathname, ...(history?.entries ?? [])]))
      const value = Object.fromEntries(Object.entries(kept).filter(([group]) => !gone.has(group)))
      setWindowKeptState(windowId, CLOSED_SITES_KEY, value)
      bridge?.tell('kept-state', { file: WINDOW_KEPT_FILE, key: CLOSED_SITES_KEY, value }, (to) => to.appWindowId === windowId)
    }
  }

  /** Forgets the state of a window that will never come back. */
  function forgetWindowKeptState(windowId: string): void {
    windowStores.get(windowId)?.discard()
    windowStores.delete(windowId)
    const file = path.join(windowsDir(), `${windowId}.json`)
    try {
      rmSync(file, { force: true })
    } catch (error) {
      logger.warn(`Could not remove kept state in ${file}`, error)
    }
  }

  /** Writes recent changes. Call it before the app ends. */
  const flushKeptState = (): boolean => [shared, ...windowStores.values()].map((store) => store.flush()).every(Boolean)

  /** Whether members of this key, such as comments on files, exist only in memory, because the disk didn't accept them. */
  function hasUnsavedMembers(ofKey: string): boolean {
    shared.flush()
    return shared.unsavedKeys('layout').some((key) => memberOfKey(ofKey, key) !== undefined && shared.get('layout', key) !== undefined)
  }

  /** Used before an upgrade rewrites the files, which windows may already have read. */
  const releaseKeptState = (): void => [shared, ...windowStores.values()].forEach((store) => store.release())

  /** Registers with the bridge. Call it once, before there is any window. */
  function serveKeptState(windows: WindowBridge): void {
    bridge = windows
    windows.provide('keptState', stateOf)
    windows.answerSync('other-windows', (key, { appWindowId }) => (typeof key === 'string' ? otherWindowsValues(key, appWindowId) : []))
    windows.hear('kept-state', (change, from) => {
      const { appWindowId } = from
      const { file, key, value } = (change ?? {}) as { file?: unknown; key?: unknown; value?: unknown }
      if (!isKeptFile(file) || typeof key !== 'string') return
      if (file === WINDOW_KEPT_FILE) {
        if (appWindowId === undefined) return
        setWindowKeptState(appWindowId, key, value)
        // When a page is reloaded, the old page's last changes may arrive after the new one has read its state.
        windows.tell('kept-state', { file, key, value }, (to) => to !== from && to.appWindowId === appWindowId)
        return
      }
      shared.set(file, key, value)
      windows.tell('kept-state', { file, key, value }, (to) => to !== from)
      for (const listener of sharedListeners) listener(file, key)
    })
  }

  return {
    getKeptState,
    setKeptState,
    windowStoreOf,
    getWindowKeptState,
    setWindowKeptState,
    tellWindowKeptState,
    windowKeptKeys,
    keptTabsOf,
    otherWindowsValues,
    followMove,
    forgetClosedSites,
    forgetTabGroup,
    forgetWindowKeptState,
    keptTabGroupOf,
    membersOf,
    onSharedChange,
    flushKeptState,
    hasUnsavedMembers,
    releaseKeptState,
    serveKeptState,
  }
}

/** The kept state of the workspace that this process runs. */
export const keptState = createKeptState({ dir: workspaceWindowDir, logger: appLogger.scope('kept-state') })
