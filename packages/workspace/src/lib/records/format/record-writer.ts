import { hash } from 'node:crypto'
import { constants } from 'node:fs'
import { lstat, open, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { codeOf, NO_FOLLOW, NO_WAIT, withCode } from '../../files/own-file.ts'
import { withReserve } from '../../files/reserve.ts'
import { syncDirectory } from '../../files/write-once.ts'

/** How records are written to a file, and in which order they may follow each other. */
export type RecordFormat<Kind> = {
  /** Makes the line for a record with this number, without the line feed. */
  line: (record: Kind, seq: number) => string
  /** Why the record can't follow the one with number `lastSeq`. Undefined if it can. */
  misplaced: (record: Kind, lastSeq: number) => string | undefined
  /** Why this kind of file can't contain the record. Undefined if it can. Pass `line` if the record's line has already been made. */
  refusal: (record: Kind, line?: string) => string | undefined
}

/** The state in which a device left its log: the number of the last record, the size, and a hash of the end. */
export type FileCursor = { lastSeq: number; size: number; tailHash: string }

export type WriterCallbacks = {
  /** Called with the bytes that were written and their offset in the file. */
  onWrite?: (bytes: Buffer, offset: number) => void
  onCommit?: (cursor: FileCursor) => void
}

type Given<Kind> = WriterCallbacks & {
  path: string
  format: RecordFormat<Kind>
  bytes: Uint8Array
  size?: number
  lastSeq: number
  movesLater?: boolean
}
type Waiting<Kind> = { record: Kind; done: () => void; failed: (error: unknown) => void }

/** A file that isn't in use is closed, so that other programs can move it. The next write opens it again. */
const CLOSE_AFTER_MS = 2000
const LINE_FEED = 10
/** Opening fails with these if the file was moved, replaced by something else or made read-only. */
const GONE = new Set(['ENOENT', 'ENOTDIR', 'ELOOP', 'EISDIR', 'ENXIO', 'EACCES', 'EPERM'])

/** Whether an append or a flush failed because the file was replaced, cut off or made read-only. A new writer can take the records. */
export const isReplaced = (error: unknown): boolean => codeOf(error) === 'ESTALE'

/**
 * Appends records to one file, in the order of the calls. Never changes existing bytes. If the file has been replaced, for example by a
 * sync service, all appends fail, and a new writer is needed.
 */
export class RecordWriter<Kind> {
  readonly path: string
  readonly #format: RecordFormat<Kind>
  readonly #callbacks: WriterCallbacks
  #lastSeq: number
  #size: number
  /** The last bytes of the file, as many as its hash covers. */
  #tail: Buffer
  #waiting: Waiting<Kind>[] = []
  /** Resolves once all writes and flushes requested so far are done. Never rejects. */
  #work: Promise<void> = Promise.resolve()
  #file: { handle: FileHandle; ino: number; dev: number } | undefined
  /** Whether a power loss could still remove the file's name from its folder. */
  #isNew: boolean
  /** How many bytes of the file are known to be safe on disk. */
  #flushed = -1
  /** Why nothing more can be written here. */
  #lost: unknown
  #idle: NodeJS.Timeout | undefined
  #flush: Promise<void> | undefined

  /**
   * `bytes` is the current content of the file or, with `size`, only its end. `lastSeq` is -1 for an empty file. If the last line lacks
   * only its line feed, its number counts too (see `highestSeqIn`). With `movesLater`, the caller moves the file into place and must make
   * sure that its new name is safe on disk.
   */
  constructor(given: Given<Kind>) {
    this.path = given.path
    this.#format = given.format
    this.#lastSeq = given.lastSeq
    this.#size = given.size ?? given.bytes.length
    this.#isNew = this.#size === 0 && !given.movesLater
    this.#tail = Buffer.from(given.bytes.slice(-TAIL_BYTES))
    this.#callbacks = { onWrite: given.onWrite, onCommit: given.onCommit }
  }

  /** Whether a write or flush has found that the file can't be used any more, so that it must be opened again. */
  get isLost(): boolean {
    return this.#lost !== undefined
  }

  /** The size of the file, according to what has been written. */
  get size(): number {
    return this.#size
  }

  /** Resolves once the record's line is in the file. */
  append(record: Kind): Promise<void> {
    return new Promise((done, failed) => {
      // Records that arrive before the next write are written together.
      if (this.#waiting.push({ record, done, failed }) > 1) return
      void this.#queue(() => this.#writeWaiting())
      // A flush that was requested earlier doesn't include this record.
      this.#flush = undefined
    })
  }

  /** Resolves once everything appended so far is safe on disk. Calls made before the flush begins share it. */
  commit(): Promise<void> {
    const flush = this.#flush ?? this.#queue(() => this.#flushNow())
    this.#flush = flush
    return flush
  }

  /** Closes the file once all pending work is done. A later append opens it again. */
  close(): Promise<void> {
    return this.#queue(() => this.#letGo())
  }

  #queue(step: () => Promise<void>): Promise<void> {
    const done = this.#work.then(step)
    this.#work = done.catch(() => {})
    return done
  }

  async #writeWaiting() {
    const batch = this.#waiting
    this.#waiting = []
    try {
      await this.#writeBatch(batch)
    } catch (error) {
      // A callback threw. Appends that have already been resolved aren't affected.
      for (const { failed } of batch) failed(error)
    }
  }

  async #writeBatch(batch: Waiting<Kind>[]) {
    // If an interrupted write left half a line, end it, so that the next record gets a line of its own.
    const pieces: Buffer[] = this.#size > 0 && this.#tail.at(-1) !== LINE_FEED ? [Buffer.from('\n')] : []
    let end = this.#size + (pieces[0]?.length ?? 0)
    let seq = this.#lastSeq
    const placed: (Waiting<Kind> & { start: number; end: number; seq: number })[] = []
    for (const { record, done, failed } of batch) {
      try {
        const line = this.#format.line(record, seq + 1)
        const problem = this.#format.misplaced(record, seq) ?? this.#format.refusal(record, line)
        if (problem) throw new Error(problem)
        const piece = Buffer.from(`${line}\n`)
        pieces.push(piece)
        placed.push({ record, done, failed, start: end, end: (end += piece.length), seq: ++seq })
      } catch (error) {
        failed(error)
      }
    }
    if (!placed.length) return
    const failure = await this.#write(pieces.length === 1 ? pieces[0] : Buffer.concat(pieces))
    for (const { done, failed, start, end: lineEnd, seq: written } of placed) {
      if (lineEnd <= this.#size) {
        this.#lastSeq = written
        done()
        continue
      }
      // The disk became full while these lines were written. Half a line uses up its number, because it may be complete once the next
      // append ends it.
      if (start < this.#size && written > 0) this.#lastSeq = written
      failed(failure)
    }
  }

  /** Writes as much as fits on the disk. Returns the error if it couldn't write everything. */
  async #write(bytes: Buffer): Promise<unknown> {
    const offset = this.#size
    let written = 0
    let failure: unknown
    try {
      const { handle } = await this.#opened()
      const gone = await this.#checkFile(offset)
      if (gone) throw gone
      while (written < bytes.length) written += (await withReserve(this.path, () => handle.write(bytes, written))).bytesWritten
    } catch (error) {
      failure = error
    }
    const replaced = written ? await this.#checkFile(offset + written) : undefined
    failure ??= replaced
    // If the file has been replaced, whatever was written to it is lost.
    if (this.#lost || !written) return failure
    const part = bytes.subarray(0, written)
    this.#size += written
    this.#tail =
      part.length >= TAIL_BYTES ? Buffer.from(part.subarray(-TAIL_BYTES)) : Buffer.concat([this.#tail, part]).subarray(-TAIL_BYTES)
    this.#callbacks.onWrite?.(part, offset)
    return failure
  }

  async #flushNow() {
    this.#flush = undefined
    if (this.#flushed === this.#size) return
    const { handle } = await this.#opened()
    try {
      await handle.sync()
    } catch (error) {
      // After a failed flush, the system discards the data, and the next flush would succeed without it. So stop using the file.
      throw (this.#lost = error)
    }
    const replaced = await this.#checkFile(this.#size)
    if (replaced) throw replaced
    if (this.#isNew) await syncDirectory(path.dirname(this.path))
    this.#isNew = false
    this.#flushed = this.#size
    this.#callbacks.onCommit?.({ lastSeq: this.#lastSeq, size: this.#size, tailHash: tailHashOf(this.#tail) })
  }

  async #opened() {
    if (this.#lost) throw this.#lost
    if (this.#file) {
      this.#idle?.refresh()
      return this.#file
    }
    // Only create the file if it should be empty. A file that has disappeared would otherwise return without its beginning.
    const flags = constants.O_WRONLY | constants.O_APPEND | NO_FOLLOW | NO_WAIT | (this.#size ? 0 : constants.O_CREAT)
    const handle = await withReserve(this.path, () => open(this.path, flags)).catch((error: unknown) => {
      throw this.#size && GONE.has(codeOf(error) ?? '') ? this.#gone() : error
    })
    try {
      const { ino, dev, size } = await handle.stat()
      if (size !== this.#size) throw this.#gone()
      this.#idle = setTimeout(() => void this.close(), CLOSE_AFTER_MS).unref()
      this.#file = { handle, ino, dev }
      return this.#file
    } catch (error) {
      await handle.close()
      throw error
    }
  }

  /**
   * Returns an error if the file has been replaced or cut off. Called before each write, so that nothing is added to a file that has moved
   * away, and after each write and flush, so that no record is reported as saved when it went to a replaced file or followed half a line.
   * Not synchronous, although that would be faster: a network disk can take a write and then give no answer to this.
   */
  async #checkFile(leastSize: number): Promise<Error | undefined> {
    const open = this.#file
    try {
      const { ino, dev, size } = await lstat(this.path)
      const isSame = ino === open?.ino && dev === open.dev
      // Some systems only report the new size for the open file.
      if (isSame && (size >= leastSize || (await open.handle.stat()).size >= leastSize)) return undefined
    } catch {
      // The file is gone or can't be reached, so it can't be trusted either way.
    }
    return this.#gone()
  }

  #gone() {
    return (this.#lost = withCode('ESTALE', `${this.path} is no longer the file that was written to`))
  }

  async #letGo() {
    clearTimeout(this.#idle)
    const file = this.#file
    this.#file = undefined
    await file?.handle.close()
  }
}

/** How many bytes at the end of a file its hash covers. */
export const TAIL_BYTES = 1024

/** The hash of a file's end, as in a `FileCursor`. `end` must have at least `TAIL_BYTES` bytes, unless the file is shorter. */
export const tailHashOf = (end: Uint8Array) => hash('sha256', end.subarray(-TAIL_BYTES))
