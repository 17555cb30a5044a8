/** A queue whose one reader gets the values in order, waits while there is none, and ends once the queue was ended and read. */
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
      // Taken from the front in one go: a long history would otherwise be moved once for each of its frames.
      for (const value of this.values.splice(0)) yield value
      if (this.values.length) continue
      if (this.isEnded) return
      await new Promise<void>((resolve) => (this.wake = resolve))
      this.wake = undefined
    }
  }
}
