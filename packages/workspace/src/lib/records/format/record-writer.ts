import { hash } from 'node:crypto'
import { constants, fstatSync, lstatSync } from 'node:fs'
import { open, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { codeOf, NO_FOLLOW, NO_WAIT } from '../../files/own-file.ts'
import { syncDirectory } from '../../files/write-once.ts'

/** How records stand in one file, and which may come next. */
export type RecordFormat<Kind> = {
  /** The record as a line with this number, without its line feed. */
  line: (record: Kind, seq: number) => string
  /** Why the record cannot come after the one numbered `lastSeq`, or nothing. */
  misplaced: (record: Kind, lastSeq: number) => string | undefined
  /** Why the record can't be written to this kind of file at all, or nothing. `line` spares making its line again. */
  refusal: (record: Kind, line?: string) => string | undefined
}

/** A log as its device left it: the last number in it, its length, and a digest of its end. */
export type FileCursor = { lastSeq: number; size: number; tailHash: string }

export type WriterCallbacks = {
  /** The bytes written, and where in the file they begin. */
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

/** An idle file is closed, so that other programs may move it, and opened again for the next write. */
const CLOSE_AFTER_MS = 2000
const LINE_FEED = 10

/**
 * Appends records to one file, in the order in which they are handed over. It never changes a byte
 * that the file holds already. When the file is no longer the one it was (a sync service put another
 * in its place), every append fails and the file has to be opened anew.
 */
export class RecordWriter<Kind> {
  readonly path: string
  readonly #format: RecordFormat<Kind>
  readonly #callbacks: WriterCallbacks
  #lastSeq: number
  #size: number
  /** The end of the file, as much as its digest covers. */
  #tail: Buffer
  #waiting: Waiting<Kind>[] = []
  /** Ends with the writes and flushes asked for so far; never rejects. */
  #work: Promise<void> = Promise.resolve()
  #file: { handle: FileHandle; ino: number; dev: number } | undefined
  /** Whether the file's name may not be safe on the disk yet. */
  #isNew: boolean
  /** How much of the file is known to be safe on the disk. */
  #flushed = -1
  /** Why nothing more can be written here. */
  #lost: unknown
  #idle: NodeJS.Timeout | undefined
  #flush: Promise<void> | undefined

  /**
   * `bytes` are what the file holds now, or with a `size` only the end of it. `lastSeq` is -1 for an empty file, and counts
   * a last line that lacks only its line feed (`seqToFollow`). With `movesLater`, whoever moves the file to its place sees to it that
   * its name there is safe.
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

  /** Whether the file has to be opened anew before anything more is written, as it is found now. */
  get isLost(): boolean {
    if (!this.#lost && this.#size) this.#checkFile(this.#size)
    return this.#lost !== undefined
  }

  /** How long the file is, as far as it was written. */
  get size(): number {
    return this.#size
  }

  /** Resolves once the record's line is in the file. */
  append(record: Kind): Promise<void> {
    return new Promise((done, failed) => {
      // Whatever arrives until the writer gets to it goes into the file in one write.
      if (this.#waiting.push({ record, done, failed }) > 1) return
      void this.#queue(() => this.#writeWaiting())
      // A flush that was asked for before comes before this write, and doesn't cover it.
      this.#flush = undefined
    })
  }

  /** Resolves once all that was appended before is safe on the disk. Asked for again before it began, one flush serves both. */
  commit(): Promise<void> {
    const flush = this.#flush ?? this.#queue(() => this.#flushNow())
    this.#flush = flush
    return flush
  }

  /** Lets go of the file once what was asked for is done; a later append opens it again. */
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
      // A callback's fault. Those that were answered already stay so.
      for (const { failed } of batch) failed(error)
    }
  }

  async #writeBatch(batch: Waiting<Kind>[]) {
    // A write cut short left half a line: it ends there, so that this record begins one of its own.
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
      // The disk filled up within these lines. Half a line uses up its number: ended by the next append, it may read as whole.
      if (start < this.#size && written > 0) this.#lastSeq = written
      failed(failure)
    }
  }

  /** Writes as much as the disk takes, and answers what stopped it, if anything did. */
  async #write(bytes: Buffer): Promise<unknown> {
    const offset = this.#size
    let written = 0
    let failure: unknown
    try {
      const { handle } = await this.#opened()
      while (written < bytes.length) written += (await handle.write(bytes, written)).bytesWritten
    } catch (error) {
      failure = error
    }
    const replaced = written ? this.#checkFile(offset + written) : undefined
    failure ??= replaced
    // What went into a file that is no longer there is lost, however much it was.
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
      // The system forgets what it could not flush, and the next flush would succeed without it.
      throw (this.#lost = error)
    }
    const replaced = this.#checkFile(this.#size)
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
    // Only a file that held nothing may be made: one that has gone would come back without its beginning.
    const flags = constants.O_WRONLY | constants.O_APPEND | NO_FOLLOW | NO_WAIT | (this.#size ? 0 : constants.O_CREAT)
    const handle = await open(this.path, flags).catch((error: unknown) => {
      throw codeOf(error) === 'ENOENT' && this.#size ? this.#gone() : error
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
   * Answers why nothing more can go into the file when it is not the one that was written to, or was cut
   * short. Asked after each write and flush, so that none is answered that went into a file which another has
   * replaced, or behind half a line. The look takes microseconds; made on another thread, it would cost
   * as much as the write.
   */
  #checkFile(leastSize: number): Error | undefined {
    const open = this.#file
    try {
      const { ino, dev, size } = lstatSync(this.path)
      if (!open && size === leastSize) return undefined
      // While it is open, a write may be under way, of which some systems tell only who asks for the open file.
      if (ino === open?.ino && dev === open.dev && fstatSync(open.handle.fd).size >= leastSize) return undefined
    } catch {
      // Gone, or its folder is no longer to be reached: either way it can't be vouched for.
    }
    return this.#gone()
  }

  #gone() {
    return (this.#lost = new Error(`${this.path} is no longer the file that was written to`))
  }

  async #letGo() {
    clearTimeout(this.#idle)
    const file = this.#file
    this.#file = undefined
    await file?.handle.close()
  }
}

/** How much of a file's end its digest covers. */
export const TAIL_BYTES = 1024

/** The digest of a file's end, as a cursor keeps it, from at least as many of its last bytes. */
export const tailHashOf = (end: Uint8Array) => hash('sha256', end.subarray(-TAIL_BYTES))
