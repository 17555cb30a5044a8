import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ReactNode } from 'react'
import type { Place } from './places.ts'

type ShownApp = { title?: string; name?: string; icon?: string; site?: string }
/** A disk or a cloud folder on this computer. */
export type Volume = { name: string; path: string }

/** Names for the things that addresses only identify by id. */
export type ScreenNames = {
  appsBySlug?: Readonly<Record<string, ShownApp>>
  chatTitles?: Readonly<Record<string, string>>
  taskTitles?: Readonly<Record<string, string>>
  /** The titles in files themselves, by path. */
  fileTitles?: Readonly<Record<string, string>>
  volumes?: readonly Volume[]
}

/** What the row above a screen's tab shows as its location. */
export type ScreenLocation =
  | { kind: 'app'; name: string; icon?: string; site?: string }
  | { kind: 'apps' | 'newTab' }
  | { kind: 'chat'; title: string }
  | { kind: 'task'; title: string; chat?: ChatId }
  | { kind: 'file'; name: string; path: string }
  | { kind: 'folder'; path: string }
  | { kind: 'screen'; screen: 'activity' | 'extensions' }

/** What a window must know about a kind of screen. The part that it shares with the main process is in `src/shared/screens`. */
export type WindowScreen<Shown> = {
  /** The title and icon of its tab, in the strip and next to a chat. */
  title: (screen: Shown, names: ScreenNames) => string
  icon: (screen: Shown) => ReactNode
  /** The place in the rail to which the screen belongs. Undefined for screens of the whole window. */
  place?: Place
  /** Without this, the row above the tab shows the same as for a new tab. */
  location?: (screen: Shown, names: ScreenNames) => ScreenLocation
  /** Only reachable in developer mode. */
  forDevelopers?: true
}
