import type { Stats } from 'node:fs'
import { lstat, stat } from 'node:fs/promises'
import { withHandle, type ReadOptions } from './whole-lines.ts'

/** Caches parsed files by path. A file is read again when its size or modification time changes. */
export class CachedReads<Value> {
  readonly #parse: (text: string, file: string, stats: Stats) => Value
  readonly #held = new Map<string, { size: number; mtimeMs: number; value: Value }>()
  #dropped = 0

  constructor(parse: (text: string, file: string, stats: Stats) => Value) {
    this.#parse = parse
  }

  async read(file: string, options: ReadOptions = {}): Promise<Value> {
    const stats = await (options.ownFolder === undefined ? stat(file) : lstat(file))
    const held = this.#held.get(file)
    if (held && held.size === stats.size && held.mtimeMs === stats.mtimeMs) return held.value
    const dropped = this.#dropped
    const text = await withHandle(file, options, (handle) => handle.readFile('utf8'))
    const value = this.#parse(text, file, stats)
    // If `forget` was called during the read, this may be the old content, so don't cache it.
    if (dropped === this.#dropped) this.#held.set(file, { size: stats.size, mtimeMs: stats.mtimeMs, value })
    return value
  }

  /**
   * Call this right after writing a file. Otherwise a change that keeps the length and falls within the clock's resolution would go
   * unnoticed.
   */
  forget(file: string): void {
    this.#dropped++
    this.#held.delete(file)
  }

  /** Removes all files from the cache except `files`. */
  prune(files: Iterable<string>): void {
    const kept = new Set(files)
    for (const file of this.#held.keys()) if (!kept.has(file)) this.#held.delete(file)
  }
}
