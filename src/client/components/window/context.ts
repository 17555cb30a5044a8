import { createContext, useContext } from 'react'
import type { OpenOptions } from './placement.ts'
import type { WindowTab } from './tab-model/window-tab.ts'

export type AskedItem = { kind: 'file' | 'folder'; path: string }

/** The window's own places, for every screen in it. */
export type WindowContextValue = {
  /** A page of the web, by its address. */
  openPage: (url: string, options?: OpenOptions) => void
  /** A screen of the app, by its address in the window. */
  openScreen: (href: string, options?: OpenOptions) => void
  /** A file or folder of this computer. */
  openPath: (hostPath: string, options?: OpenOptions) => void
  /** Hands words to a chat. Absent, as the next ones, while no chat can take them. */
  ask?: (words: string) => void
  /** Begins a draft about files and folders of this computer. */
  askAbout?: (items: readonly AskedItem[], words?: string) => void
  /** The same about what a tab shows. */
  askAboutView?: (tab: WindowTab) => void
  /** Present where asks can move to a draft. */
  moveAsksToDraft?: (askIds: readonly string[]) => void
}

/** Null outside an app window. */
export const WindowContext = createContext<WindowContextValue | null>(null)

export function useWindow(): WindowContextValue {
  const window = useContext(WindowContext)
  if (!window) throw new Error('useWindow is only for screens of the app window')
  return window
}

/** The part of an open that asks for a place of its own, which a surface with its own way of showing things passes on. */
export function ownPlaceOf({ behind, newTab, newWindow }: OpenOptions): OpenOptions | undefined {
  if (newWindow) return { newWindow: true }
  if (newTab) return { newTab: true, ...(behind !== undefined && { behind }) }
  return undefined
}

export const asksOwnPlace = (options: OpenOptions): boolean => ownPlaceOf(options) !== undefined
