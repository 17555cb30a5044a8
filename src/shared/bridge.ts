import type { SetupState } from '@tesselwick/shared/setup.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { BookmarkBatch, BookmarksSnapshot } from './bookmarks.ts'
import type { FirstPreferences } from './bridge-messages.ts'
import type { DraftBatch, DraftsSnapshot, StagedItem, StageRequest, TrashRequest } from './drafts.ts'
import type { KeptFile, KeptState } from './kept-files.ts'

/**
 * The object `api` in every window's page. It has what the page needs before its first frame, and a few reports. Everything else goes
 * through remote procedures. Pages outside the desktop shell have no `api`, and keep everything in memory.
 */
export type Api = {
  bookmarks: OpChannel<BookmarksSnapshot, BookmarkBatch>
  drafts: OpChannel<DraftsSnapshot, DraftBatch> & {
    /** Writes pasted data to a draft's folder. */
    stage(request: StageRequest): Promise<StagedItem>
    trash(request: TrashRequest): Promise<void>
  }
  keptState: {
    /** The current stored values. */
    readonly initial: KeptState
    /** The values that were stored when the page was loaded. */
    readonly atStart: KeptState
    /** Returns the values that all other windows have stored under a key in their own files. */
    otherWindows(key: string): unknown[]
    onChange(listener: (file: KeptFile, key: string, value: unknown) => void): () => void
    /** Without a value, removes the key. */
    set(file: KeptFile, key: string, value: unknown): void
  }
  /** Returns null if the main process didn't accept the error. */
  captureException(payload: { context?: Record<string, unknown>; error: unknown }): Promise<CapturedException | null>
  /** Whether a code editor on the page has the focus. The window's shortcuts then don't take its keys. */
  codeEditorFocus(focused: boolean): void
  /** Returns the path of a file that the person dropped, pasted or chose. Empty if the file isn't on disk. */
  getFilePath(file: File): Promise<string>
  homeDir: string
  /** The preferences when the page loaded. Missing if they couldn't be read. */
  initialPreferences?: FirstPreferences
  /** Missing if the state couldn't be read. */
  initialSetupState?: SetupState
  /** The workspace isn't open yet, since an earlier version's data is being converted. */
  isUpgrading?: boolean
  /** Whether the workspace was open when the page loaded. */
  isWorkspaceOpen: boolean
  /**
   * Calls `listener` if the workspace opens after the page has loaded. Until then, the main process refuses most calls. Returns a function that
   * removes `listener`.
   */
  onWorkspaceOpened(listener: () => void): () => void
  /**
   * Calls `finish` when the app is about to quit. The app waits for all of these functions, and ignores errors. Returns a function that
   * removes `finish`.
   */
  onLeaving(finish: () => void | Promise<void>): () => void
  /** Calls `listener` for each file or folder that the app or an agent has moved, before the window's stores hold the new path. */
  onFileMoved(listener: (moved: { from: string; to: string }) => void): () => void
  /** Records an action of the person that only a window knows about. The main process adds the time. */
  recordAction(action: { kind: string; [field: string]: unknown }): void
  /** Only used in development builds. */
  rendererLog(entry: { level: string; args: unknown[] }): void
  /** Call this when the person presses something that they may drag, so that the files are ready by then. */
  prepareFileDrag(files: string[]): void
  /** Lets the drag that is starting carry files out of the window. Pass the `dataTransfer` of the `dragstart` event. */
  startFileDrag(files: string[], carrier: Pick<DataTransfer, 'items' | 'setData'>): void
  /** The name of the platform as in `process.platform`, such as "darwin". */
  platform: string
  /** "app" for an app window. */
  windowType?: string
  systemRegion?: string
  /** The session of the chat with which the window opened. */
  sessionUp?: OpenSession
}

export type OpenSession = { chatId: ChatId; sessionId: SessionId }

export type CapturedException = { fingerprint: string; id: string }

/** A store of the main process that the page shows, and changes with batches of ops. */
export type OpChannel<Snapshot, Batch> = {
  /** Settles once the batch has been applied and written. Rejects if it was refused. */
  apply(batch: Batch): Promise<void>
  /** The latest snapshot that has arrived. */
  readonly initial: Snapshot
  onChange(listener: (snapshot: Snapshot) => void): () => void
}
