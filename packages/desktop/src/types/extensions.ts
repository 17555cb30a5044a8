import type { Guest } from './guests.ts'
import type { AppWindow } from './windows.ts'

/**
 * Browser extensions, loaded anew at every start. Of the app they see nothing: neither its windows nor the pages in them, and no content
 * script of theirs runs there.
 */
export type Extensions = {
  /** Whether their content scripts run in guests. */
  readonly reachGuests: boolean
  /** Loads a folder with a manifest of version 3; its id comes from the manifest's "key". Rejects with the browser's reason. */
  load(folder: string, options?: { granted?: ExtensionAccess; installed?: ExtensionInstalled | null }): Promise<Extension>
  /** Stops an extension. What it has stored stays. */
  unload(id: string): Promise<void>
  /** Takes out the extension of a folder, loaded or not, with everything that it has stored. */
  remove(folder: string): Promise<void>
  list(): Extension[]
  /** What a click on the extension's button does: shows its popup, or tells its worker with the guest as the tab. */
  press(id: string, press: ExtensionPress): Promise<void>
  /** Runs an expression in the extension's own surroundings, its worker asleep or not, and answers its value. */
  run(id: string, expression: string): Promise<unknown>
  /** Whether its worker is stopped and none of its pages is open. */
  isIdle(id: string): Promise<boolean>
  /** An extension wants to open a tab. Rejecting tells it so. */
  onTab(handler: (ask: { extension: Extension; address: string; isActive: boolean }) => Promise<Guest | undefined>): () => void
  /** A running extension asks for more access; without a handler the answer is no. */
  onAccess(handler: (ask: { extension: Extension; access: ExtensionAccess }) => Promise<boolean>): () => void
}

export type Extension = {
  id: string
  /** In the person's language. */
  name: string
  version: string
  /** The folder that it was loaded from. */
  folder: string
}

export type ExtensionPress = {
  window: AppWindow
  /** The page that the person looks at. */
  guest?: Guest
  /** Below which place of the screen a popup opens. */
  at: { x: number; y: number }
}

/**
 * What an extension is told as it loads (`runtime.onInstalled`); without it, that the browser has changed, which has it set up its menus
 * and alarms. By itself the browser would say "install" at each start, and extensions would show their welcome pages again.
 */
export type ExtensionInstalled = { reason: 'install' } | { reason: 'update'; previousVersion: string }
export type ExtensionAccess = { origins: string[]; permissions: string[] }
