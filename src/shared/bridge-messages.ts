import type { SetupState } from '@tesselwick/shared/setup.ts'
import type { BookmarksSnapshot } from './bookmarks.ts'
import type { DraftsSnapshot } from './drafts.ts'
import type { KeptState } from './kept-files.ts'

/** The port on which a window's bridge and the main process talk, and the one ask that the page stands still for. */
export const BRIDGE_NAME = 'bridge'

/** What the person chose about how windows are drawn. */
export type FirstPreferences = { theme: 'system' | 'light' | 'dark'; developerMode: boolean }

/** What a page needs before its first frame. */
export type WindowState = {
  bookmarks?: BookmarksSnapshot
  drafts?: DraftsSnapshot
  keptState?: KeptState
  preferences?: FirstPreferences
  setup?: SetupState
  /** The workspace opens once what an earlier version left in it was brought over. The window is loaded anew then. */
  isUpgrading?: boolean
  /** While it is, the window's chords are left to its page. */
  isSetupUp?: boolean
  /** Counts what windows were told. A page whose state is older gets it anew once it listens. */
  told: number
}

export type PageMessage = {
  /** Counts the page's messages from 1. */
  seq: number
  name: string
  value?: unknown
  /** Whether the page waits for an answer. */
  asks?: boolean
}

export type MainMessage =
  | {
      name: string
      value?: unknown
      /** The last of the page's messages that the main process had taken: it will still apply those after it. */
      heard: number
    }
  | { answers: number; value?: unknown; error?: string }
