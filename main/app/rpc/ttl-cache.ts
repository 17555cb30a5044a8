/** A cache in which each entry has its own lifetime. */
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

  /** `ttl` is in milliseconds. */
  set(key: Key, value: Value, ttl: number): void {
    this.#entries.set(key, { value, expiresAt: this.#now() + ttl })
  }

  /** Removes expired entries. */
  cleanup(): void {
    for (const key of Array.from(this.#entries.keys())) this.get(key)
  }

  clear(): void {
    this.#entries.clear()
  }
}
