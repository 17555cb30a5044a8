import type { SetupState } from '@tesselwick/shared/setup.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { BookmarkBatch, BookmarksSnapshot } from './bookmarks.ts'
import type { FirstPreferences } from './bridge-messages.ts'
import type { DraftBatch, DraftsSnapshot, StagedItem, StageRequest, TrashRequest } from './drafts.ts'
import type { KeptFile, KeptState } from './kept-files.ts'

/**
 * The object `api` of every window's page: what the page needs before its first frame, and a few
 * reports. Everything else goes through remote procedures. Pages outside the desktop shell have no
 * `api` and run on memory alone.
 */
export type Api = {
  bookmarks: OpChannel<BookmarksSnapshot, BookmarkBatch>
  drafts: OpChannel<DraftsSnapshot, DraftBatch> & {
    /** Writes pasted bytes into a draft's folder. */
    stage(request: StageRequest): Promise<StagedItem>
    trash(request: TrashRequest): Promise<void>
  }
  keptState: {
    /** Every kept value as it is now. */
    readonly initial: KeptState
    /** Every other window's value of a key of its own file. */
    otherWindows(key: string): unknown[]
    onChange(listener: (file: KeptFile, key: string, value: unknown) => void): () => void
    /** Without a value, the key goes. */
    set(file: KeptFile, key: string, value: unknown): void
  }
  /** Null when the main process did not take it. */
  captureException(payload: { context?: Record<string, unknown>; error: unknown }): Promise<CapturedException | null>
  /** Whether a code editor of the page has the keyboard: the window's chords then leave it its keys. */
  codeEditorFocus(focused: boolean): void
  /** The path of a file that was dropped, pasted or chosen; empty when there is no file behind it. */
  getFilePath(file: File): Promise<string>
  homeDir: string
  /** As the page was loaded. Missing when they could not be read. */
  initialPreferences?: FirstPreferences
  /** Missing when it could not be read. */
  initialSetupState?: SetupState
  /** The workspace is yet to open: what an earlier version left in it is being brought over. */
  isUpgrading?: boolean
  /**
   * `finish` runs when the app is about to leave, which waits for all that was registered; a failure is ignored. The answered
   * function takes it back.
   */
  onLeaving(finish: () => void | Promise<void>): () => void
  /** Something the person did that only a window sees. The main process stamps the time. */
  recordAction(action: { kind: string; [field: string]: unknown }): void
  /** Read in development builds alone. */
  rendererLog(entry: { level: string; args: unknown[] }): void
  /** The person presses something that they may drag: has these files ready by then. */
  prepareFileDrag(files: string[]): void
  /** Lets the drag that begins now carry files out of the window, by their paths: for a `dragstart` event's `dataTransfer`. */
  startFileDrag(files: string[], carrier: Pick<DataTransfer, 'items' | 'setData'>): void
  /** The name of the system as a process platform, such as "darwin". */
  platform: string
  /** "app" for an app window. */
  windowType?: string
  systemRegion?: string
  /** The session of the chat that the window opened on. */
  sessionUp?: OpenSession
}

export type OpenSession = { chatId: ChatId; sessionId: SessionId }

export type CapturedException = { fingerprint: string; id: string }

/** A store of the main process that the page shows and changes by op batches. */
export type OpChannel<Snapshot, Batch> = {
  /** Settles once the batch is applied and written; fails when it was refused. */
  apply(batch: Batch): Promise<void>
  /** The newest snapshot that has come. */
  readonly initial: Snapshot
  onChange(listener: (snapshot: Snapshot) => void): () => void
}
