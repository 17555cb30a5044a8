/**
 * A queue with a single reader. The reader gets the values in order, waits when there is none, and finishes once the queue was ended and is
 * empty.
 */
export class Pushable<Value> implements AsyncIterable<Value> {
  private readonly values: Value[] = []
  private isEnded = false
  private wake: (() => void) | undefined

  push(value: Value): void {
    if (this.isEnded) return
    this.values.push(value)
    this.wake?.()
  }

  end(): void {
    this.isEnded = true
    this.wake?.()
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<Value, void, undefined> {
    for (;;) {
      // Takes all values at once. Removing them one by one would move the rest of a long history each time.
      for (const value of this.values.splice(0)) yield value
      if (this.values.length) continue
      if (this.isEnded) return
      await new Promise<void>((resolve) => (this.wake = resolve))
      this.wake = undefined
    }
  }
}
