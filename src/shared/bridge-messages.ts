import type { SetupState } from '@tesselwick/shared/setup.ts'
import type { BookmarksSnapshot } from './bookmarks.ts'
import type { DraftsSnapshot } from './drafts.ts'
import type { KeptState } from './kept-files.ts'

/** The port between a window's bridge and the main process. Also the name of the one request for which the page blocks. */
export const BRIDGE_NAME = 'bridge'

/** The person's preferences for how windows look. */
export type FirstPreferences = { theme: 'system' | 'light' | 'dark'; developerMode: boolean }

/** What a page needs before its first frame. */
export type WindowState = {
  bookmarks?: BookmarksSnapshot
  drafts?: DraftsSnapshot
  keptState?: KeptState
  preferences?: FirstPreferences
  setup?: SetupState
  /** Whether the main process answers everything, because the workspace has started. */
  isWorkspaceOpen?: boolean
  /** The workspace opens after an earlier version's data has been converted. The window then reloads. */
  isUpgrading?: boolean
  /** While setup is visible, the window's page handles the shortcuts itself. */
  isSetupUp?: boolean
  /** Counts the updates that windows were sent. A page with an older state gets the new one once it listens. */
  told: number
}

export type PageMessage = {
  /** Numbers the page's messages, starting with 1. */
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
      /** The last message of the page that the main process had received. It will still apply later ones. */
      heard: number
    }
  | { answers: number; value?: unknown; error?: string }
