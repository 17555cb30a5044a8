/** The minimum length of a final output from which something was left out: several megabytes, at up to three bytes per character. */
const SHORTEST_CUT_LENGTH = 1024 * 1024

/** Remembers the streamed output of a run as a checksum only. That is enough to find what the shell's final output adds to it. */
export class StreamedOutput {
  readonly #lines = new LineSum()
  #length = 0
  #endsWithBreak = true

  add(piece: string): void {
    for (let at = 0; at < piece.length;) at = this.#lines.readLine(piece, at)
    this.#length += piece.length
    this.#endsWithBreak = piece.endsWith('\n')
  }

  /** The part of the final output after everything streamed; undefined if the final output differs from that. */
  goesOnWith(output: string): string | undefined {
    if (!this.#length) return output
    if (output.length >= SHORTEST_CUT_LENGTH && output.length < this.#length) return ''
    this.#lines.endLine()
    const final = new LineSum()
    let at = 0
    while (at < output.length && final.count < this.#lines.count) at = final.readLine(output, at)
    if (at === output.length) final.endLine()
    if (!output || final.count !== this.#lines.count || final.sum !== this.#lines.sum) return undefined
    const more = output.slice(at).replace(/^\n+/, '')
    return more && !this.#endsWithBreak ? `\n${more}` : more
  }
}

const LINE_BREAK = 10
const CARRIAGE_RETURN = 13
const NO_HASH = 0x811c9dc5

/**
 * A checksum of lines that doesn't depend on their order. A program's two outputs are streamed as they are written, but come one after the
 * other in the final output. Of a redrawn line, only the last state counts. Empty lines are ignored.
 */
class LineSum {
  count = 0
  sum = 0
  #hash = NO_HASH
  #isReturned = false

  /** Reads up to the end of a line or of the text. Returns that position. */
  readLine(text: string, from: number): number {
    let hash = this.#hash
    let isReturned = this.#isReturned
    let at = from
    while (at < text.length) {
      const code = text.charCodeAt(at++)
      if (code === LINE_BREAK) {
        this.#hash = hash
        this.endLine()
        return at
      }
      if (code === CARRIAGE_RETURN) isReturned = true
      else {
        hash = Math.imul((isReturned ? NO_HASH : hash) ^ code, 0x01000193)
        isReturned = false
      }
    }
    this.#hash = hash
    this.#isReturned = isReturned
    return at
  }

  endLine(): void {
    if (this.#hash !== NO_HASH) {
      this.count++
      this.sum = (this.sum + this.#hash) | 0
    }
    this.#hash = NO_HASH
    this.#isReturned = false
  }
}
