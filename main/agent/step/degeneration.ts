import { deflateRawSync } from 'node:zlib'

/** The most recent text that is judged. */
const JUDGED_CHARS = 8192
const CHECK_EVERY_CHARS = 1024
/** Shorter texts are never judged, because a refrain or a few equal rows are not a loop. */
const WINDOW_CHARS = 4096
/** Compressed, prose shrinks to a third, number tables to a sixth, and one sentence repeated over and over to a fiftieth. */
const DEGENERATE_RATIO = 0.08
const HITS_TO_TRIP = 6
/**
 * Rows that differ only in a number compress as well as a loop does. But in a loop, the newest text has occurred before, letter for letter.
 */
const RECURRING_CHARS = 256
const FENCE_HEAD_MAX_CHARS = 64
const FENCE_MARKER = /^(?:`{3}|~{3})/

/**
 * Detects a reply that is stuck in a loop by how well its newest text compresses. Ignores fenced code, which may repeat itself. Use one
 * instance per reply.
 */
export class StreamDegeneration {
  #window = ''
  #unchecked = 0
  #hits = 0
  #hasTripped = false
  #isFenced = false
  /** The start of the current line, while it could still turn out to be a fence. */
  #head = ''
  #isMarker: boolean | undefined

  /** Takes the next piece of the reply. Returns whether the reply is stuck in a loop, and keeps returning true from then on. */
  push(delta: string): boolean {
    if (this.#hasTripped) return true
    const pieces = delta.match(/[^\n]*\n|[^\n]+$/g) ?? []
    let kept = pieces.map((piece) => this.keptOfLine(piece, piece.endsWith('\n'))).join('')
    while (kept && !this.#hasTripped) {
      const piece = kept.slice(0, CHECK_EVERY_CHARS - this.#unchecked)
      kept = kept.slice(piece.length)
      this.#window = (this.#window + piece).slice(-JUDGED_CHARS)
      this.#unchecked += piece.length
      if (this.#unchecked >= CHECK_EVERY_CHARS) this.#check()
    }
    return this.#hasTripped
  }

  /** Returns the part of the current line's piece that should be judged. */
  keptOfLine(segment: string, endsLine: boolean): string {
    let undecided = segment
    if (this.#isMarker === undefined) {
      this.#head += segment
      const head = this.#head.trimStart()
      if (head.length < 3 && !endsLine && this.#head.length < FENCE_HEAD_MAX_CHARS) return ''
      undecided = this.#head
      this.#isMarker = FENCE_MARKER.test(head)
      if (this.#isMarker) this.#isFenced = !this.#isFenced
    }
    const kept = this.#isMarker || this.#isFenced ? '' : undecided
    if (endsLine) {
      this.#head = ''
      this.#isMarker = undefined
    }
    return kept
  }

  #check() {
    this.#unchecked = 0
    if (this.#window.length < WINDOW_CHARS) return
    const ratio = deflateRawSync(this.#window, { level: 1 }).length / this.#window.length
    const recurs = this.#window.indexOf(this.#window.slice(-RECURRING_CHARS)) < this.#window.length - RECURRING_CHARS
    this.#hits = recurs && ratio <= DEGENERATE_RATIO ? this.#hits + 1 : 0
    this.#hasTripped = this.#hits >= HITS_TO_TRIP
  }
}
