import { readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import {
  APP_TABS_KEY,
  isKeptFile,
  memberKey,
  memberOfKey,
  WINDOW_KEPT_FILE,
  WINDOW_KEPT_KEYS,
  WINDOW_TABS_KEY,
  type KeptState,
  type SharedKeptFile,
} from '../../../src/shared/kept-files.ts'
import { KeptTabGroupSchema, NO_TABS, TabsModelSchema, type TabsModel } from '../../../src/shared/kept-tabs.ts'
import { logger as appLogger } from '../../base/logger.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import { workspaceMachineDir } from '../workspaces/run.ts'
import { createKeptStateStore, isWindowId, type KeptStateStore } from './kept-state-store.ts'

/** Where this computer keeps the state of a workspace's windows. */
export const workspaceWindowDir = (): string => path.join(workspaceMachineDir(), WORKSPACE_MACHINE_ENTRIES.window)

/** Each app window's own file lies here, named by the window's id. */
const WINDOWS_FOLDER = 'windows'
/** The one window of earlier builds, and the first of a workspace that never had one. */
export const FIRST_WINDOW_ID = 'app'

/** Every file in which a machine folder keeps the state of windows. */
export function keptFilesIn(machineDir: string): string[] {
  const folder = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.window)
  return [folder, path.join(folder, WINDOWS_FOLDER)].flatMap((each) => {
    try {
      const names = readdirSync(each).filter((name) => name.endsWith('.json'))
      return names.map((name) => path.join(each, name))
    } catch {
      // No window has kept anything yet.
      return []
    }
  })
}

/** What windows keep across launches: two files that all share, and one of each app window. */
export function createKeptState({ dir, logger }: { dir: () => string; logger: Pick<Logger, 'error' | 'warn'> }) {
  const shared = createKeptStateStore({ dirOf: dir, logger })
  const windowStores = new Map<string, KeptStateStore>()
  const windowsDir = () => path.join(dir(), WINDOWS_FOLDER)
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

  /** Earlier builds kept the window's own values in "layout". They go from there only once they are in the window's file. */
  function takeFromLayout(store: KeptStateStore) {
    const keys = Array.from(WINDOW_KEPT_KEYS).filter((key) => shared.get('layout', key) !== undefined)
    if (!keys.length) return
    for (const key of keys) if (store.get(WINDOW_KEPT_FILE, key) === undefined) store.set(WINDOW_KEPT_FILE, key, shared.get('layout', key))
    if (store.flush()) for (const key of keys) shared.set('layout', key, undefined)
  }

  const getWindowKeptState = (windowId: string, key: string) => windowStoreOf(windowId).get(WINDOW_KEPT_FILE, key)
  /** Also for a window that is not there yet. */
  const setWindowKeptState = (windowId: string, key: string, value: unknown) => windowStoreOf(windowId).set(WINDOW_KEPT_FILE, key, value)

  function knownWindowIds(): Set<string> {
    let names: string[] = []
    try {
      names = readdirSync(windowsDir())
    } catch {
      // No window has kept anything yet.
    }
    const ids = names
      .filter((name) => name.endsWith('.json'))
      .map((name) => name.slice(0, -'.json'.length))
      .filter(isWindowId)
    return new Set([...ids, ...windowStores.keys()])
  }

  /** Every other window's value of a key of its own, also of windows that closed and can come back. */
  function otherWindowsValues(key: string, leaveOut: string | undefined): unknown[] {
    const others = Array.from(knownWindowIds()).filter((id) => id !== leaveOut)
    return others.map((id) => getWindowKeptState(id, key)).filter((value) => value !== undefined)
  }

  function stateOf(windowId: string | undefined): KeptState {
    return { ...shared.snapshot(), ...(windowId === undefined ? {} : windowStoreOf(windowId).snapshot()) }
  }

  /** Shared by all windows. */
  const getKeptState = (file: SharedKeptFile, key: string): unknown => shared.get(file, key)
  /** For the start, before any window has loaded: windows are not told. */
  const setKeptState = (file: SharedKeptFile, key: string, value: unknown): void => shared.set(file, key, value)
  const windowKeptKeys = (windowId: string): string[] => Object.keys(windowStoreOf(windowId).snapshot()[WINDOW_KEPT_FILE] ?? {})

  /** Changes a value of a window's own file, and has its page take that in as if it had written it. */
  function tellWindowKeptState(windowId: string, window: AppWindow, key: string, value: unknown): void {
    setWindowKeptState(windowId, key, value)
    bridge?.tell('kept-state', { file: WINDOW_KEPT_FILE, key, value }, (to) => to.window.id === window.id)
  }

  /** The window's strip as it is kept. */
  const keptTabsOf = (windowId: string): TabsModel => TabsModelSchema.safeParse(getWindowKeptState(windowId, APP_TABS_KEY)).data ?? NO_TABS

  /** The tab group that holds a tab, or nothing for tabs that are not kept or are drawn inside one window. */
  function keptTabGroupOf(tabId: string): string | undefined {
    for (const [key, value] of Object.entries(shared.snapshot().layout ?? {})) {
      const group = memberOfKey(WINDOW_TABS_KEY, key)
      const kept = group === undefined ? undefined : KeptTabGroupSchema.safeParse(value).data
      if (kept?.tabs.some(({ id }) => id === tabId)) return group
    }
    return undefined
  }

  /** For an owner that is known to be gone for good; no window keeps its tabs any more. */
  function forgetTabGroup(group: string): void {
    const change = { file: 'layout', key: memberKey(WINDOW_TABS_KEY, group), value: undefined } as const
    shared.set(change.file, change.key, change.value)
    bridge?.tell('kept-state', change)
  }

  /** For a window that will never come back. */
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

  /** To be called before the app ends: writes what changed a moment ago. */
  const flushKeptState = (): boolean => [shared, ...windowStores.values()].map((store) => store.flush()).every(Boolean)

  /** For an upgrade that rewrites the files, while windows may have read them already. */
  const releaseKeptState = (): void => [shared, ...windowStores.values()].forEach((store) => store.release())

  /** Registers with the bridge, once, before there is any window. */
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
        // The last words of a page that was loaded again may come after the new one has read its state.
        windows.tell('kept-state', { file, key, value }, (to) => to !== from && to.appWindowId === appWindowId)
        return
      }
      shared.set(file, key, value)
      windows.tell('kept-state', { file, key, value }, (to) => to !== from)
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
    forgetTabGroup,
    forgetWindowKeptState,
    keptTabGroupOf,
    flushKeptState,
    releaseKeptState,
    serveKeptState,
  }
}

/** The kept state of the workspace that this process runs. */
export const keptState = createKeptState({ dir: workspaceWindowDir, logger: appLogger.scope('kept-state') })
