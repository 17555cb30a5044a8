import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ReactNode } from 'react'
import type { Place } from '../../components/window/tab-model/places.ts'

type ShownApp = { title?: string; name?: string; icon?: string; site?: string }
/** A disk or a cloud folder of the computer. */
export type Volume = { name: string; path: string }

/** What the window knows by name, for the screens that its addresses name by id. */
export type ScreenNames = {
  appsBySlug?: Readonly<Record<string, ShownApp>>
  chatTitles?: Readonly<Record<string, string>>
  taskTitles?: Readonly<Record<string, string>>
  /** Titles that files give themselves, by path. */
  fileTitles?: Readonly<Record<string, string>>
  volumes?: readonly Volume[]
}

/** Where a screen tab stands, in the terms of the row above it. */
export type ScreenLocation =
  | { kind: 'app'; name: string; icon?: string; site?: string }
  | { kind: 'apps' | 'newTab' }
  | { kind: 'chat'; title: string }
  | { kind: 'task'; title: string; chat?: ChatId }
  | { kind: 'file'; name: string; path: string }
  | { kind: 'folder'; path: string }
  | { kind: 'screen'; screen: 'activity' | 'extensions' }

/** All that a window must know of one kind of screen; what it shares with the main process is in `src/shared/screens`. */
export type WindowScreen<Shown> = {
  /** Its tab's name and mark, in the strip and beside a chat. */
  title: (screen: Shown, names: ScreenNames) => string
  icon: (screen: Shown) => ReactNode
  /** The place in the rail that it belongs to; none for what belongs to the whole window. */
  place?: Place
  /** Without one, the row above it says what it says of a new tab. */
  location?: (screen: Shown, names: ScreenNames) => ScreenLocation
  /** Draws it below that row. `late` keeps its code out of the window's start. Chats and sites are drawn by their tab itself. */
  Screen?: (props: object) => ReactNode
  /** Nothing leads to it outside developer mode. */
  forDevelopers?: true
}
