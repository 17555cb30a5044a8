import { createHash } from 'node:crypto'
import { utf8Prefix } from '../../output/utf8-cuts.ts'

/** A long output reaches the shell's end cut; its beginning then tells whose it is. */
const COMPARED_START_BYTES = 64 * 1024

/** Remembers what streamed out of a run by its digest alone, to tell whether the shell's final output says more. */
export class StreamedOutput {
  readonly #digest = createHash('sha256')
  readonly #start = createHash('sha256')
  #bytes = 0
  #startIsComplete = false
  #endsWithBreak = false
  #hasStreamed = false

  get hasStreamed(): boolean {
    return this.#hasStreamed
  }

  add(piece: string): void {
    this.#hasStreamed = true
    this.#endsWithBreak = piece.endsWith('\n')
    const text = comparableOutput(piece)
    this.#digest.update(text)
    if (!this.#startIsComplete) {
      const start = utf8Prefix(text, COMPARED_START_BYTES - this.#bytes)
      this.#start.update(start)
      this.#startIsComplete = start.length < text.length
    }
    this.#bytes += Buffer.byteLength(text)
  }

  matches(output: string): boolean {
    if (!this.#hasStreamed || !output) return !this.#hasStreamed && !output
    const final = comparableOutput(withLineBreak(output))
    const streamed = this.#digest.copy()
    if (!this.#endsWithBreak) streamed.update('\n')
    if (streamed.digest('hex') === sha256(final)) return true
    const bytes = Buffer.byteLength(final)
    const mayBeCut = this.#startIsComplete && bytes > COMPARED_START_BYTES && bytes < this.#bytes
    return mayBeCut && this.#start.copy().digest('hex') === sha256(utf8Prefix(final, COMPARED_START_BYTES))
  }
}

export const withLineBreak = (text: string): string => (text.endsWith('\n') ? text : `${text}\n`)

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

/** Of a line that was drawn over and over, commands report the last state alone. */
function comparableOutput(text: string) {
  if (!text.includes('\r')) return text
  const lines = text.split('\n').map((line) => line.replace(/\r$/, ''))
  return lines.map((line) => line.slice(line.lastIndexOf('\r') + 1)).join('\n')
}
