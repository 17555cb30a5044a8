import { characterStart } from './utf8-cuts.ts'

const FIRST_ROOM_BYTES = 4096

/**
 * Keeps the newest text, up to `capBytes` of UTF-8, and counts the bytes dropped from the front. Stores bytes, so that a million tiny
 * pieces take no more memory than one long one.
 */
export class ChunkWindow {
  readonly #capBytes: number
  #room = Buffer.alloc(0)
  #start = 0
  #end = 0
  #omittedBytes = 0

  constructor(capBytes: number) {
    this.#capBytes = capBytes
  }

  get bytes(): number {
    return this.#end - this.#start
  }

  /** The bytes dropped from the front since the last `take`. */
  get omittedBytes(): number {
    return this.#omittedBytes
  }

  write(text: string): void {
    if (!text) return
    let added = Buffer.from(text)
    const overflow = this.bytes + added.length - this.#capBytes
    if (overflow > 0) {
      const fromHeld = Math.min(overflow, this.bytes)
      this.#drop(fromHeld)
      if (overflow > fromHeld) {
        const start = characterStart(added, overflow - fromHeld)
        this.#omittedBytes += start
        added = added.subarray(start)
      }
    }
    this.#makeRoom(added.length)
    this.#end += added.copy(this.#room, this.#end)
  }

  /** Returns the text and keeps it. */
  peek(): string {
    return this.#room.toString('utf8', this.#start, this.#end)
  }

  /** Returns the text and the number of bytes dropped before it, and resets both. */
  take(): { text: string; omittedBytes: number } {
    const taken = { text: this.peek(), omittedBytes: this.#omittedBytes }
    this.#room = Buffer.alloc(0)
    this.#start = this.#end = this.#omittedBytes = 0
    return taken
  }

  #drop(bytes: number) {
    const start = characterStart(this.#room, this.#start + bytes, this.#end)
    this.#omittedBytes += start - this.#start
    this.#start = start
  }

  /** Uses at most twice the cap. The bytes are moved to the front only once per cap's worth of new text. */
  #makeRoom(bytes: number) {
    if (this.#end + bytes <= this.#room.length) return
    const held = this.#room.subarray(this.#start, this.#end)
    const needed = held.length + bytes
    const size = Math.min(Math.max(needed * 2, FIRST_ROOM_BYTES), this.#capBytes * 2)
    const room = this.#room.length >= size ? this.#room : Buffer.allocUnsafeSlow(size)
    held.copy(room)
    this.#room = room
    this.#start = 0
    this.#end = held.length
  }
}
