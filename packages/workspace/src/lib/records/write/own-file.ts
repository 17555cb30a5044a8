import path from 'node:path'
import type { NewRecord } from '../format/chat-records.ts'
import type { FollowedFold } from './followed-fold.ts'
import type { ChatRecordWriter } from './open-log.ts'

export type RecordBuilder = () => NewRecord | Promise<NewRecord>
type Given = {
  /** The fold that has each line before it is acknowledged. */
  fold: Pick<FollowedFold, 'reach' | 'take'>
  open: (onWrite: (bytes: Buffer, offset: number) => void) => Promise<ChatRecordWriter>
  onFailure: () => void
}

/** A record file that this process writes, from the moment at which it is to be opened. */
export class OwnFile {
  /** Known once the file is open: opening a log may begin another. */
  name: string | undefined
  /** How far this process has written it. */
  end = 0
  readonly #fold: Given['fold']
  readonly #opening: Promise<ChatRecordWriter>
  #writer: ChatRecordWriter | undefined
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
      this.#fold.take(this, bytes, offset)
    })
    this.name = path.basename(writer.path)
    // A new log's header is in the fold before anything that comes after it.
    await this.#fold.reach(this)
    this.#writer = writer
    return writer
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
   * Appends records in one write, and tells of each once its line is in the file and in the fold. Lines
   * stand in the order of the calls, however long a record takes to be made ready; one that fails holds
   * up no other. Rejects when the file can't be opened.
   */
  async append(builds: readonly RecordBuilder[]): Promise<PromiseSettledResult<void>[]> {
    const outcomes = await Promise.allSettled(await this.#handOver(builds))
    await this.#fold.reach(this)
    return outcomes
  }

  /** Answers a promise of each line. */
  async #handOver(builds: readonly RecordBuilder[]): Promise<Promise<void>[]> {
    if (!this.#writer || this.#handingOver) return this.#queue(builds)
    // Most records are ready at once, and need not wait.
    const records = builds.map((build) => build())
    if (records.some((record) => record instanceof Promise)) return this.#queue(records.map((record) => () => record))
    const writer = this.#writer
    return records.map((record) => writer.append(record as NewRecord))
  }

  #queue(builds: readonly RecordBuilder[]): Promise<Promise<void>[]> {
    const before = this.#handingOver
    const handOver = async () => {
      await before
      const writer = await this.#opening
      const records = await Promise.allSettled(builds.map(async (build) => build()))
      return records.map((record) => (record.status === 'fulfilled' ? writer.append(record.value) : Promise.reject(record.reason)))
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

  /** Makes all that was appended safe on the disk. */
  async commit(): Promise<void> {
    const writer = await this.#opening
    await writer.commit()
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
