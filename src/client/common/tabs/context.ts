import { createContext, useContext } from 'react'
import type { OpenOptions } from './placement.ts'
import type { WindowTab } from './model/window-tab.ts'

export type AskedItem = { kind: 'file' | 'folder'; path: string }

/** The ways to open something in the window, available to every screen in it. */
export type WindowContextValue = {
  openPage: (url: string, options?: OpenOptions) => void
  /** Opens a screen of the app by its address. */
  openScreen: (href: string, options?: OpenOptions) => void
  openPath: (hostPath: string, options?: OpenOptions) => void
  /** Passes text to a chat. This and the following are undefined while no chat can take it. */
  ask?: (words: string) => void
  /** Starts a draft about files and folders on this computer. */
  askAbout?: (items: readonly AskedItem[], words?: string) => void
  /** Starts a draft about what a tab shows. */
  askAboutView?: (tab: WindowTab) => void
  moveAsksToDraft?: (askIds: readonly string[]) => void
}

/** Null outside an app window. */
export const WindowContext = createContext<WindowContextValue | null>(null)

export function useWindow(): WindowContextValue {
  const window = useContext(WindowContext)
  if (!window) throw new Error('useWindow is only for screens of the app window')
  return window
}

/** The options that ask for a separate tab or window. A surface with its own way of opening things passes these on. */
export function ownPlaceOf({ behind, newTab, newWindow }: OpenOptions): OpenOptions | undefined {
  if (newWindow) return { newWindow: true }
  if (newTab) return { newTab: true, ...(behind !== undefined && { behind }) }
  return undefined
}

export const asksOwnPlace = (options: OpenOptions): boolean => ownPlaceOf(options) !== undefined
