import type { Guest } from './guests.ts'
import type { AppWindow } from './windows.ts'

/**
 * Browser extensions, which are reloaded at every start. They see nothing of the app: neither its windows nor the pages in them, where none
 * of their content scripts run.
 */
export type Extensions = {
  /** Whether their content scripts run in guests. */
  readonly reachGuests: boolean
  /**
   * Loads a folder with a manifest of version 3, in place of what is loaded of the same extension. Its id comes from the manifest's "key".
   * Rejects with the browser's reason.
   */
  load(folder: string, options?: { granted?: ExtensionAccess; installed?: ExtensionInstalled | null }): Promise<Extension>
  /**
   * Call once the installed extensions have been loaded. Until then, the proxy that one of them had set in the last run stays in force, so
   * that no page loads without it.
   */
  allLoaded(): Promise<void>
  /** Turns an extension off, with the proxy that it has set, and keeps its stored data. */
  unload(id: string): Promise<void>
  /** Removes the extension of a folder, whether it is loaded or not, with all its stored data. */
  remove(folder: string): Promise<void>
  list(): Extension[]
  /** Does what a click on the extension's button does: shows its popup, or sends its worker the click with the guest as the tab. */
  press(id: string, press: ExtensionPress): Promise<void>
  /** Runs an expression in the extension's worker, which is woken if it is asleep, and returns the value. */
  run(id: string, expression: string): Promise<unknown>
  /** Whether the extension's worker is stopped and none of its pages is open. */
  isIdle(id: string): Promise<boolean>
  /** An extension wants to open a tab. If the handler rejects, the extension gets an error. */
  onTab(handler: (ask: { extension: Extension; address: string; isActive: boolean }) => Promise<Guest | undefined>): () => void
  /** A running extension asks for more access. Without a handler the answer is no. */
  onAccess(handler: (ask: { extension: Extension; access: ExtensionAccess }) => Promise<boolean>): () => void
}

export type Extension = {
  id: string
  /** In the person's language. */
  name: string
  version: string
  /** The folder that the extension was loaded from. */
  folder: string
}

export type ExtensionPress = {
  window: AppWindow
  /** The page that the person is looking at. */
  guest?: Guest
  /** The position on the screen below which a popup opens. */
  at: { x: number; y: number }
}

/**
 * What an extension is told as it loads (`runtime.onInstalled`). By default, it is told that the browser was updated, and sets up its menus
 * and alarms again. The browser itself would say "install" at each start, and extensions would show their welcome pages again.
 */
export type ExtensionInstalled = { reason: 'install' } | { reason: 'update'; previousVersion: string }
export type ExtensionAccess = { origins: string[]; permissions: string[] }
