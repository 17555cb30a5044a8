import fs from 'node:fs'
import { promisify } from 'node:util'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { ChunkWindow } from '../../output/chunk-window.ts'
import { characterStart } from '../../output/utf8-cuts.ts'

const MISSING_KEPT_BYTES = 16 * 1024
const LONGEST_CHARACTER = 4
/** The end that is kept begins with a whole line, unless that would cost more than this. */
const LONGEST_LINE = 16 * 1024

const [close, read, truncate, write] = [promisify(fs.close), promisify(fs.read), promisify(fs.ftruncate), promisify(fs.write)]

/**
 * Writes a process's output to a file, up to a limit. Of a longer output the file has the beginning and always the end, with a line between
 * them that says how much is missing.
 */
export class BoundedLogWriter {
  readonly #descriptor: number
  readonly #maxContentBytes: number
  /** Where the beginning ends that is kept, once something is missing. */
  #headEnd: number | undefined
  #size = 0
  #givenBytes = 0
  #omittedBytes = 0
  #hasEnded = false
  #error: Error | undefined
  #turn = Promise.resolve()
  readonly #missing = new ChunkWindow(MISSING_KEPT_BYTES)
  readonly #closed = Promise.withResolvers<void>()
  /** Resolves once the file is closed, for whatever reason. */
  readonly closed: Promise<void> = this.#closed.promise

  /** The file must be empty, and open for reading, too. */
  constructor(descriptor: number, maxContentBytes: number) {
    this.#descriptor = descriptor
    this.#maxContentBytes = maxContentBytes
  }

  get omittedBytes(): number {
    return this.#omittedBytes
  }

  /** The end of the text that the file didn't take, because the disk is full. Empty if nothing is missing. */
  get endOfMissing(): string {
    return this.#missing.peek()
  }

  get errorMessage(): string | undefined {
    if (!this.#error) return undefined
    const code = codeOf(this.#error)
    return `Could not write the background process log${code ? ` (${code})` : ''}.`
  }

  /** Settles once the text is written. Never rejects: errors such as a full disk are in `errorMessage`. */
  async write(text: string): Promise<void> {
    if (!text || this.#hasEnded) return
    await (this.#turn = this.#turn.then(() => this.#append(text)))
  }

  close(): void {
    if (this.#hasEnded) return
    this.#hasEnded = true
    void this.#turn.then(() => close(this.#descriptor).catch(() => {})).then(this.#closed.resolve)
  }

  async #append(text: string): Promise<void> {
    try {
      if (!this.#error) {
        const bytes = Buffer.from(text)
        await this.#put(bytes)
        this.#givenBytes += bytes.length
        if (this.#size > this.#maxContentBytes) await this.#shorten()
        return
      }
    } catch (error) {
      this.#error = error as Error
    }
    this.#missing.write(text)
  }

  async #put(bytes: Uint8Array): Promise<void> {
    for (let done = 0; done < bytes.length;) {
      const { bytesWritten } = await write(this.#descriptor, bytes, done, bytes.length - done, this.#size)
      done += bytesWritten
      this.#size += bytesWritten
    }
  }

  /** Keeps the first half and the last quarter, so that each byte is moved only once or twice however much follows. */
  async #shorten(): Promise<void> {
    const half = Math.floor(this.#maxContentBytes / 2)
    this.#headEnd ??= half + characterStart(await this.#bytesFrom(half, LONGEST_CHARACTER), 0)
    const end = await this.#bytesFrom(this.#size - Math.floor(half / 2), Math.floor(half / 2))
    const line = end.subarray(0, LONGEST_LINE).indexOf('\n') + 1
    const kept = end.subarray(line || characterStart(end, 0))
    this.#omittedBytes = this.#givenBytes - this.#headEnd - kept.length
    this.#size = this.#headEnd
    await this.#put(Buffer.from(`\n[${this.#omittedBytes} bytes omitted because this background log reached its size limit]\n`))
    await this.#put(kept)
    await truncate(this.#descriptor, this.#size)
  }

  async #bytesFrom(position: number, length: number): Promise<Buffer> {
    const { buffer, bytesRead } = await read(this.#descriptor, Buffer.alloc(length), 0, length, position)
    return buffer.subarray(0, bytesRead)
  }
}
