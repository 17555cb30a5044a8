/** So many characters at least has a final output of which something was left out: megabytes, at up to three bytes each. */
const SHORTEST_CUT_LENGTH = 1024 * 1024

/** Remembers what streamed out of a run by a sum alone, to tell what the shell's final output says beyond it. */
export class StreamedOutput {
  readonly #lines = new LineSum()
  #length = 0
  #endsWithBreak = true

  add(piece: string): void {
    for (let at = 0; at < piece.length;) at = this.#lines.readLine(piece, at)
    this.#length += piece.length
    this.#endsWithBreak = piece.endsWith('\n')
  }

  /** What comes in the final output after all that streamed; nothing where the shell made something else of that. */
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
 * Sums up lines in whatever order they come: a program's two outputs stream as they are written, and stand one after
 * the other at the end. Of a line that was drawn over and over, the last state alone counts, and empty lines don't.
 */
class LineSum {
  count = 0
  sum = 0
  #hash = NO_HASH
  #isReturned = false

  /** Reads up to the end of a line or of the text, and answers where that is. */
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
