import type { Node } from '@milkdown/kit/prose/model'
import type { Transaction } from '@milkdown/kit/prose/state'
import type { BodyAnalysis, DiskState } from './disk-state.ts'
import type { SyncEditor } from './sync-editor.ts'

/** A stretch of the document, in its positions. */
export interface DocRange {
  from: number
  to: number
}

export interface MergeResult {
  /** The state that the document is in step with from now on. */
  next: DiskState
  /** What happened, as a short sentence for the person. */
  result: string
  /** How many blocks the person's version was kept of, over the file's. */
  conflicts: number
  /** What the merge changed, in positions of the document as it is now. */
  flashes: DocRange[]
}

/** How the last text to save came about. */
export interface SpliceRecord {
  note: string
  /** Blocks whose source was kept, and blocks that were written. */
  preserved: number
  serialized: number
}

/**
 * Keeps an editor's document and its Markdown file in step. The caller holds the `DiskState` that the document was last in step
 * with and hands it to every call; the sync itself only remembers what it has read.
 *
 * Neither merge nor save while the view is composing: a letter would be doubled. A composition's end is a change, so come back then.
 */
export interface DocSync {
  /** Reads a file. Throws when it cannot be read as Markdown. */
  loadDisk(text: string, version: string): DiskState
  analyzeBody(body: string): BodyAnalysis
  /** The document that a state stands for. The editor must start with this one, so that unchanged blocks are known by identity. */
  documentOf(disk: DiskState): Node
  /** Like `loadDisk`, reading only what differs from a state. */
  patchDisk(disk: DiskState, text: string, version: string): DiskState
  patchBody(disk: DiskState, body: string): BodyAnalysis | undefined
  /** The state after a text made by `splicedBody` over `disk` was written. */
  diskAfterSave(disk: DiskState, text: string, version: string): DiskState
  /**
   * The body to save for the document as it is now: the file's own bytes but for the blocks that the person changed.
   * It equals `disk.body` when there is nothing to save.
   */
  splicedBody(disk: DiskState): string
  lastSplice(): SpliceRecord
  /** Drops the backslashes that a text does not need to be read as the same blocks. */
  minimizeEscapes(markdown: string, blocks: readonly Node[], context: string): string
  /**
   * Brings another program's version into the document as the smallest edits, outside the undo history. `tag` gets each
   * transaction before it is dispatched. Throws when the text cannot be read; the document is then as it was.
   */
  merge(disk: DiskState, text: string, version: string, tag: (transaction: Transaction, flashes: DocRange[]) => void): MergeResult
  /** The first and last line of the file, from 1, that a selection comes from; nothing for what was typed and not saved. */
  sourceLines(doc: Node, disk: DiskState, from: number, to: number, quote: string): { first: number; last: number } | undefined
}

export declare function createDocSync(editor: SyncEditor): DocSync
