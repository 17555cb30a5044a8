import { ChunkWindow } from './chunk-window.ts'
import { utf8Prefix } from './utf8-cuts.ts'

const defaultMarker = (omittedBytes: number) => `\n[... ${omittedBytes} bytes omitted ...]\n`

/** Keeps the beginning and end of a text of any length, and drops the middle. */
export class BoundedText {
  readonly #headBytes: number
  readonly #head: ChunkWindow
  readonly #tail: ChunkWindow
  #headIsComplete = false

  constructor(headBytes: number, tailBytes: number) {
    this.#headBytes = headBytes
    this.#head = new ChunkWindow(headBytes)
    this.#tail = new ChunkWindow(tailBytes)
  }

  get omittedBytes(): number {
    return this.#tail.omittedBytes
  }

  get retainedBytes(): number {
    return this.#head.bytes + this.#tail.bytes
  }

  write(text: string): void {
    let rest = text
    if (!this.#headIsComplete) {
      const fits = utf8Prefix(text, this.#headBytes - this.#head.bytes)
      this.#head.write(fits)
      rest = text.slice(fits.length)
      // The beginning is complete from now on: later text must not come before what is in the end.
      if (rest) this.#headIsComplete = true
    }
    this.#tail.write(rest)
  }

  toString(marker: (omittedBytes: number) => string = defaultMarker): string {
    return this.#head.peek() + (this.omittedBytes ? marker(this.omittedBytes) : '') + this.#tail.peek()
  }
}

const OUTPUT_HEAD_BYTES = 10_000
const OUTPUT_TAIL_BYTES = 20_000

/** Shortens an output for the model to its beginning, where a command says what it does, and its end. */
export function boundedOutput(text: string): { text: string; omittedBytes: number } {
  const bounded = new BoundedText(OUTPUT_HEAD_BYTES, OUTPUT_TAIL_BYTES)
  bounded.write(text)
  return { text: bounded.toString(), omittedBytes: bounded.omittedBytes }
}
