import { StringDecoder } from 'node:string_decoder'
import { utf8Prefix } from './utf8-cuts.ts'

/** A progress bar or one huge line of JSON still streams, in pieces of this size. */
export const MAX_PARTIAL_LINE_BYTES = 64 * 1024
/** How long the start of a line waits for the rest of it. A question has none, nor has a bar that is drawn over and over. */
const PARTIAL_LINE_WAIT_MS = 300

/** Takes text piece by piece; the program is read no faster than that. */
export type ShellOutputSink = (text: string) => void | Promise<void>

/** Makes text of bytes as they arrive, and holds a character back until the whole of it is there. */
export class DisplayDecoder {
  readonly #decoder = new StringDecoder('utf8')

  write(bytes: Uint8Array): string {
    return this.#decoder.write(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength))
  }

  end(): string {
    return this.#decoder.end()
  }
}

/**
 * Hands one output of a program on as it comes, in whole lines: a password that arrives in two pieces would be recognised in neither,
 * and what the program writes to its other output would stand in the middle of a line.
 */
export class LineForwarder {
  readonly #sink: ShellOutputSink
  readonly #decoder = new DisplayDecoder()
  #partialLine = ''
  #timer: NodeJS.Timeout | undefined

  constructor(sink: ShellOutputSink) {
    this.#sink = sink
  }

  write(bytes: Uint8Array): Promise<void> {
    return this.#take(this.#decoder.write(bytes))
  }

  async end(): Promise<void> {
    await this.#take(this.#decoder.end())
    await this.#sendPartialLine()
  }

  async #take(text: string) {
    const end = text.lastIndexOf('\n') + 1
    const lines = end > 0 ? this.#partialLine + text.slice(0, end) : ''
    this.#partialLine = end > 0 ? text.slice(end) : this.#partialLine + text
    if (lines) {
      this.#stopTimer()
      await this.#sink(lines)
    }
    while (Buffer.byteLength(this.#partialLine) > MAX_PARTIAL_LINE_BYTES) {
      const part = utf8Prefix(this.#partialLine, MAX_PARTIAL_LINE_BYTES)
      this.#partialLine = this.#partialLine.slice(part.length)
      await this.#sink(part)
    }
    if (this.#partialLine) this.#timer ??= setTimeout(() => void this.#sendPartialLine(), PARTIAL_LINE_WAIT_MS)
  }

  async #sendPartialLine() {
    this.#stopTimer()
    const text = this.#partialLine
    this.#partialLine = ''
    if (text) await this.#sink(text)
  }

  #stopTimer() {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
