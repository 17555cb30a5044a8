import path from 'node:path'
import type { NewRecord } from '../format/record-schemas.ts'
import { isReplaced } from '../format/record-writer.ts'
import type { FollowedFold } from './followed-fold.ts'
import type { ChatRecordWriter } from './open-log.ts'

export type RecordBuilder = () => NewRecord | Promise<NewRecord>
type Given = {
  /** The fold. It must include a line before the write is confirmed. */
  fold: Pick<FollowedFold, 'goOn' | 'reach' | 'take'>
  open: (onWrite: (bytes: Buffer, offset: number) => void) => Promise<ChatRecordWriter>
  onFailure: () => void
}

/** A record file that this process writes. Exists as soon as opening begins. */
export class OwnRecordFile {
  /** Set once the file is open, because opening a log may create a new one. */
  name: string | undefined
  /** The offset up to which this process has written. */
  end = 0
  readonly #fold: Given['fold']
  readonly #opening: Promise<ChatRecordWriter>
  #writer: ChatRecordWriter | undefined
  /** Written bytes that the fold doesn't have yet. */
  readonly #written: { bytes: Buffer; offset: number }[] = []
  /** Resolves once the writer has all records that were appended so far. Undefined if nothing is waiting. */
  #handingOver: Promise<void> | undefined

  constructor({ fold, onFailure, open }: Given) {
    this.#fold = fold
    this.#opening = this.#open(open)
    this.#opening.catch(onFailure)
  }

  async #open(open: Given['open']) {
    const writer = await open((bytes, offset) => {
      this.end = Math.max(this.end, offset + bytes.length)
      this.#written.push({ bytes, offset })
      // Wait a moment, so that the disk can already start the flush.
      setImmediate(() => this.#takeWritten())
    })
    this.name = path.basename(writer.path)
    this.#fold.goOn(this.name, writer.size)
    // The fold must have a new log's header before any other record.
    await this.#folded()
    this.#writer = writer
    return writer
  }

  #takeWritten() {
    for (const { bytes, offset } of this.#written.splice(0)) this.#fold.take(this, bytes, offset)
  }

  /** Resolves once the fold includes everything that was written. */
  #folded(): Promise<void> {
    this.#takeWritten()
    return this.#fold.reach(this)
  }

  /** Resolves once the file can be written to. */
  async opened(): Promise<void> {
    await this.#opening
  }

  /** Whether a write has found that a sync service removed or replaced the file, so that it must be opened again. */
  get isLost(): boolean {
    return this.#writer?.isLost ?? false
  }

  /**
   * Appends records in one write, in the order of the calls, even if some take longer to prepare. Resolves once the fold includes them and,
   * with `flush`, they are safe on disk. Returns one result per record, because one failure doesn't affect the others. Rejects if the file
   * can't be opened or flushed.
   */
  async append(builds: readonly RecordBuilder[], { flush = false } = {}): Promise<PromiseSettledResult<void>[]> {
    const { flushed, lines } = await this.#handOver(builds, flush)
    const outcomes = await Promise.allSettled(lines)
    if (outcomes.some(({ status }) => status === 'fulfilled')) await flushed
    await this.#folded()
    return outcomes
  }

  async #handOver(builds: readonly RecordBuilder[], flush: boolean): Promise<HandedOver> {
    if (!this.#writer || this.#handingOver) return this.#queue(builds, flush)
    // Most records are ready immediately and needn't wait.
    const records = builds.map((build) => build())
    if (records.some((record) => record instanceof Promise))
      return this.#queue(
        records.map((record) => () => record),
        flush,
      )
    const writer = this.#writer
    return handedOver(
      writer,
      records.map((record) => writer.append(record as NewRecord)),
      flush,
    )
  }

  #queue(builds: readonly RecordBuilder[], flush: boolean): Promise<HandedOver> {
    const before = this.#handingOver
    const handOver = async () => {
      await before
      const writer = await this.#opening
      const records = await Promise.allSettled(builds.map(async (build) => build()))
      const lines = records.map((record) => (record.status === 'fulfilled' ? writer.append(record.value) : Promise.reject(record.reason)))
      return handedOver(writer, lines, flush)
    }
    const handed = handOver()
    const ended = handed.then(
      () => {},
      () => {},
    )
    this.#handingOver = ended
    void ended.then(() => {
      if (this.#handingOver === ended) this.#handingOver = undefined
    })
    return handed
  }

  /** Closes the file. It can't be flushed if a sync service has taken it away. */
  async close({ flush }: { flush: boolean }): Promise<void> {
    // If the file never opened, it has no records, and callers have already got the error.
    const writer = await this.#opening.catch(() => undefined)
    try {
      if (flush && !writer?.isLost) await writer?.commit()
    } catch (error) {
      if (!isReplaced(error)) throw error
    } finally {
      await writer?.close()
    }
  }
}

/** A promise of each line, and one of the flush that covers them. */
type HandedOver = { lines: Promise<void>[]; flushed: Promise<void> | undefined }

/** Requests the flush together with the lines, so that it begins as soon as they are written. */
function handedOver(writer: ChatRecordWriter, lines: Promise<void>[], flush: boolean): HandedOver {
  const flushed = flush ? writer.commit() : undefined
  // If no line was written, nobody awaits the flush.
  flushed?.catch(() => {})
  return { lines, flushed }
}
