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
   * Resolves once the record's line is in the file and in the fold. Lines stand in the order of the
   * calls, however long a record takes to be made ready; one that fails holds up none behind it.
   */
  async append(build: RecordBuilder): Promise<void> {
    await this.#handOver(build)
    await this.#fold.reach(this)
  }

  #handOver(build: RecordBuilder): Promise<void> {
    if (!this.#writer || this.#handingOver) return this.#queue(build)
    // Most records are ready at once. Handed over in one tick, they go into the file in one write.
    const record = build()
    return record instanceof Promise ? this.#queue(() => record) : this.#writer.append(record)
  }

  async #queue(build: RecordBuilder): Promise<void> {
    const before = this.#handingOver
    const handOver = async () => {
      await before
      const writer = await this.#opening
      const record = await build()
      // Wrapped, so that the next record need not wait for this one's line.
      return { line: writer.append(record) }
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
    const { line } = await handed
    await line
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
