import type { Stats } from 'node:fs'
import { lstat, stat } from 'node:fs/promises'
import { withHandle, type ReadOptions } from './whole-lines.ts'

/** Parsed files by path, each answered from memory while its size and time of change stay as they were. */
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
    // What was read before a `forget` may be what the forgotten write replaced.
    if (dropped === this.#dropped) this.#held.set(file, { size: stats.size, mtimeMs: stats.mtimeMs, value })
    return value
  }

  /** To be called right after writing a file: a rewrite of the same length within the clock's resolution would go unnoticed. */
  forget(file: string): void {
    this.#dropped++
    this.#held.delete(file)
  }

  /** Drops every file that is not among `files`. */
  prune(files: Iterable<string>): void {
    const kept = new Set(files)
    for (const file of this.#held.keys()) if (!kept.has(file)) this.#held.delete(file)
  }
}
