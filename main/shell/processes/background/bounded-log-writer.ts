import { createWriteStream, type WriteStream } from 'node:fs'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { ChunkWindow } from '../../output/chunk-window.ts'
import { utf8Prefix } from '../../output/utf8-cuts.ts'

const MISSING_KEPT_BYTES = 16 * 1024

/** Writes a process's output to a file, up to a limit. Adds a line at the end that says how much is missing. */
export class BoundedLogWriter {
  readonly #stream: WriteStream
  readonly #maxContentBytes: number
  #contentBytes = 0
  #omittedBytes = 0
  #hasEnded = false
  #error: Error | undefined
  readonly #missing = new ChunkWindow(MISSING_KEPT_BYTES)
  /** Resolves once the file is closed, for whatever reason. */
  readonly closed: Promise<void>

  constructor(descriptor: number, maxContentBytes: number) {
    this.#maxContentBytes = maxContentBytes
    this.#stream = createWriteStream('', { fd: descriptor })
    this.#stream.on('error', (error) => {
      this.#error ??= error
    })
    this.closed = new Promise((resolve) => {
      this.#stream.once('close', resolve)
    })
  }

  get omittedBytes(): number {
    return this.#omittedBytes
  }

  /** The end of the text that the file didn't take, because it or the disk is full. Empty if nothing is missing. */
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
    if (this.#error) return this.#missing.write(text)
    const fits = utf8Prefix(text, this.#maxContentBytes - this.#contentBytes)
    const missing = text.slice(fits.length)
    const omitted = Buffer.byteLength(missing)
    this.#omittedBytes += omitted
    // After a cut nothing follows, however short: it would read as if nothing were missing before it.
    this.#contentBytes = omitted ? this.#maxContentBytes : this.#contentBytes + Buffer.byteLength(fits)
    const failure = await new Promise<unknown>((resolve) => (fits ? this.#stream.write(fits, resolve) : resolve(undefined)))
    this.#missing.write(failure ? text : missing)
  }

  close(): void {
    if (this.#hasEnded) return
    this.#hasEnded = true
    if (this.#omittedBytes) {
      this.#stream.end(`\n[${this.#omittedBytes} bytes omitted because this background log reached its size limit]\n`)
    } else this.#stream.end()
  }
}
