import path from 'node:path'
import type { NewRecord } from '../format/record-schemas.ts'
import type { FollowedFold } from './followed-fold.ts'
import type { ChatRecordWriter } from './open-log.ts'

export type RecordBuilder = () => NewRecord | Promise<NewRecord>
type Given = {
  /** The fold that has each line before it is acknowledged. */
  fold: Pick<FollowedFold, 'goOn' | 'reach' | 'take'>
  open: (onWrite: (bytes: Buffer, offset: number) => void) => Promise<ChatRecordWriter>
  onFailure: () => void
}

/** A record file that this process writes, from the moment at which it is to be opened. */
export class OwnRecordFile {
  /** Known once the file is open: opening a log may begin another. */
  name: string | undefined
  /** How far this process has written it. */
  end = 0
  readonly #fold: Given['fold']
  readonly #opening: Promise<ChatRecordWriter>
  #writer: ChatRecordWriter | undefined
  /** What the fold has not been handed yet. */
  readonly #written: { bytes: Buffer; offset: number }[] = []
  /** Ends once every record asked for so far is with the writer; nothing while there is none to wait for. */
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
      // By then the disk is at work on the flush, for which the fold need not wait.
      setImmediate(() => this.#takeWritten())
    })
    this.name = path.basename(writer.path)
    this.#fold.goOn(this.name, writer.size)
    // A new log's header is in the fold before anything that comes after it.
    await this.#folded()
    this.#writer = writer
    return writer
  }

  #takeWritten() {
    for (const { bytes, offset } of this.#written.splice(0)) this.#fold.take(this, bytes, offset)
  }

  /** Resolves once the fold has all that was written. */
  #folded(): Promise<void> {
    this.#takeWritten()
    return this.#fold.reach(this)
  }

  /** Resolves once the file is there to be written to. */
  async opened(): Promise<void> {
    await this.#opening
  }

  /** Whether a sync service has taken the file away or replaced it, so that it has to be opened anew. */
  get isLost(): boolean {
    return this.#writer?.isLost ?? false
  }

  /**
   * Appends records in one write, and tells of each once its line is in the file and in the fold, and with
   * `flush` safe on the disk. Lines stand in the order of the calls, however long a record takes to be
   * made ready; one that fails holds up no other. Rejects when the file can't be opened or flushed.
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
    // Most records are ready at once, and need not wait.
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

  /** Lets go of the file. One that a sync service took away can't be flushed any more. */
  async close({ flush }: { flush: boolean }): Promise<void> {
    // One that never opened holds nothing, and whoever wrote to it was told.
    const writer = await this.#opening.catch(() => undefined)
    try {
      if (flush && !writer?.isLost) await writer?.commit()
    } finally {
      await writer?.close()
    }
  }
}

/** A promise of each line, and one of the flush that covers them. */
type HandedOver = { lines: Promise<void>[]; flushed: Promise<void> | undefined }

/** The flush is asked for together with the lines, and so begins as soon as they are written. */
function handedOver(writer: ChatRecordWriter, lines: Promise<void>[], flush: boolean): HandedOver {
  const flushed = flush ? writer.commit() : undefined
  // Where no line was written, nobody waits for it.
  flushed?.catch(() => {})
  return { lines, flushed }
}
