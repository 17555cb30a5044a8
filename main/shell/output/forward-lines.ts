import { StringDecoder } from 'node:string_decoder'
import { utf8Prefix } from './utf8-cuts.ts'

/** Progress bars and huge lines of JSON are passed on in pieces of this size. */
export const MAX_PARTIAL_LINE_BYTES = 64 * 1024
/** How long to wait for the rest of a line. A question has no end of line, and neither has a progress bar. */
const PARTIAL_LINE_WAIT_MS = 300

/** Receives text in pieces. The program's output is read no faster than this accepts it. */
export type ShellOutputSink = (text: string) => void | Promise<void>

/** Decodes bytes as they arrive. Holds back an incomplete character until the rest is there. */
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
 * Passes on a program's output in whole lines as it arrives. A password split into two pieces wouldn't be recognized in either, and the
 * program's other output could appear in the middle of a line.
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
