/** Remembers answers for a time that each brings along. */
export class TTLCache<Key, Value> {
  readonly #entries = new Map<Key, { value: Value; expiresAt: number }>()
  readonly #now: () => number

  constructor({ now = Date.now }: { now?: () => number } = {}) {
    this.#now = now
  }

  get(key: Key): Value | undefined {
    const entry = this.#entries.get(key)
    if (!entry || this.#now() <= entry.expiresAt) return entry?.value
    this.#entries.delete(key)
    return undefined
  }

  /** `ttl` in milliseconds. */
  set(key: Key, value: Value, ttl: number): void {
    this.#entries.set(key, { value, expiresAt: this.#now() + ttl })
  }

  /** Lets go of what nobody would get any more. */
  cleanup(): void {
    for (const key of Array.from(this.#entries.keys())) this.get(key)
  }

  clear(): void {
    this.#entries.clear()
  }
}
