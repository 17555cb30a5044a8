import { ChunkWindow } from '../../output/chunk-window.ts'

/** Output that the agent has not read yet: the newest of it, and how much fell out before it. */
export class BackgroundOutputBuffer {
  readonly #pending: ChunkWindow
  #totalBytes = 0

  constructor(capBytes: number) {
    this.#pending = new ChunkWindow(capBytes)
  }

  /** All that was written since the start, read or not. */
  get totalBytes(): number {
    return this.#totalBytes
  }

  write(text: string): void {
    this.#totalBytes += Buffer.byteLength(text)
    this.#pending.write(text)
  }

  drain(): { text: string; omittedBytes: number } {
    return this.#pending.take()
  }

  hasPending(): boolean {
    return this.#pending.bytes > 0 || this.#pending.omittedBytes > 0
  }

  omittedBytesSoFar(): number {
    return this.#pending.omittedBytes
  }

  /** The pending text, which stays to be read. */
  snapshot(): string {
    return this.#pending.peek()
  }
}
