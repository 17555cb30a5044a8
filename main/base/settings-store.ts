import { readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { z } from 'zod'
import { logger } from './logger.ts'
import { writeWholeFile } from './files/write-whole-file.ts'

export type SettingsStoreOptions<Value extends object> = {
  folder: string
  /** The file is `<name>.json`, or `<name>.<extension>`. */
  name: string
  extension?: string
  /** Its answer for an empty object is the store's defaults. */
  schema: z.ZodType<Value>
  /** Turn the file's text into what is written and back, for files that hold secrets. */
  encrypt?: (text: string) => string
  decrypt?: (text: string) => string
  /** Hears why a file, or fields of it, could not be used. By default the log says "Failed to parse <title>". */
  onUnreadable?: (error: unknown) => void
  title?: string
}

/**
 * Settings in one small JSON file. Every reading is up to date, also when another process of the
 * app wrote the file, and a change is on the disk when its call returns. Answered values are frozen.
 */
export type SettingsStore<Value extends object> = {
  readonly file: string
  all(): Value
  get<Key extends keyof Value>(key: Key): Value[Key]
  /** Throws when the file cannot be written; the store then holds what it held. */
  set<Key extends keyof Value>(key: Key, value: Value[Key]): void
  /** Changes several fields with one write and one event. */
  change(change: Partial<Value>): void
  /** Puts a field back to its default. */
  delete(key: keyof Value): void
  /** Calls back after each change made here that changed something, until the answered function is called. */
  onChange(listener: (now: Value, before: Value) => void): () => void
}

export function createSettingsStore<Value extends object>(options: SettingsStoreOptions<Value>): SettingsStore<Value> {
  const { schema, name, encrypt = (text) => text, decrypt = (text) => text } = options
  const file = path.join(options.folder, `${name}.${options.extension ?? 'json'}`)
  const report = options.onUnreadable ?? ((error) => logger.error(`Failed to parse ${options.title ?? name}`, error))
  const listeners = new Set<(now: Value, before: Value) => void>()
  let held: { stamp: string; content: Content<Value> } | undefined

  function current(): Content<Value> {
    const stamp = stampOf(file)
    if (held?.stamp !== stamp) {
      held = { stamp, content: readContent(file, schema, decrypt) }
      if (held.content.damage) report(held.content.damage.error)
    }
    return held.content
  }

  function replace(value: Value) {
    const { value: before, unknown, damage } = current()
    if (isDeepStrictEqual(value, before)) return
    const now = freeze(structuredClone(value))
    const text = encrypt(JSON.stringify({ ...unknown, ...now }, null, 2))
    // What could not be read may still be of use to the person, or to a newer build that wrote it.
    writeWholeFile(file, text, damage && `${file}.unreadable-${Date.now()}`)
    held = { stamp: stampOf(file), content: { value: now, unknown } }
    for (const listener of Array.from(listeners)) {
      try {
        listener(now, before)
      } catch (error) {
        logger.error(`A listener to the changes of ${name} failed`, error)
      }
    }
  }

  return {
    file,
    all: () => current().value,
    get: (key) => current().value[key],
    set: (key, value) => replace({ ...current().value, [key]: value }),
    change: (change) => replace({ ...current().value, ...change }),
    delete(key) {
      const rest = { ...current().value }
      delete rest[key]
      const defaults = schema.parse({})
      replace(key in defaults ? { ...rest, [key]: defaults[key] } : rest)
    },
    onChange(listener) {
      const own: typeof listener = (now, before) => listener(now, before)
      listeners.add(own)
      return () => void listeners.delete(own)
    },
  }
}

type Content<Value> = {
  value: Value
  /** Fields that this build does not know; they are written back as they were. */
  unknown: Record<string, unknown>
  /** Something of the file could not be used: it is set aside before it is written over. */
  damage?: { error: unknown }
}

function readContent<Value extends object>(file: string, schema: z.ZodType<Value>, decrypt: (text: string) => string): Content<Value> {
  const defaults = () => freeze(schema.parse({}))
  let stored: Record<string, unknown>
  try {
    stored = parseObject(decrypt(readFileSync(file, 'utf8')))
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException | null)?.code === 'ENOENT' && !stampOf(file)
    return { value: defaults(), unknown: {}, ...(!isMissing && { damage: { error } }) }
  }
  const whole = schema.safeParse(stored)
  if (whole.success) return { value: freeze(whole.data), unknown: without(stored, Object.keys(whole.data)) }
  // One field that does not fit must not cost the person the others.
  const broken = whole.error.issues.map(({ path: [field] }) => String(field))
  const fitting = without(stored, broken)
  const rest = schema.safeParse(fitting)
  const damage = { error: whole.error }
  if (!rest.success) return { value: defaults(), unknown: {}, damage }
  return { value: freeze(rest.data), unknown: without(fitting, Object.keys(rest.data)), damage }
}

function parseObject(text: string): Record<string, unknown> {
  let stored: unknown
  try {
    stored = JSON.parse(text)
  } catch {
    // The parser's own message quotes the text, which may hold a secret.
    throw new Error('The file is not JSON')
  }
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) throw new Error('The file holds no JSON object')
  return stored as Record<string, unknown>
}

function without(fields: Record<string, unknown>, keys: string[]) {
  return Object.fromEntries(Object.entries(fields).filter(([key]) => !keys.includes(key)))
}

/** Tells one state of the file from another; empty when there is none. */
function stampOf(file: string) {
  const stats = statSync(file, { throwIfNoEntry: false })
  return stats ? `${stats.ino} ${stats.mtimeMs} ${stats.size}` : ''
}

/** A value that a caller changed in place would be neither written nor told: such a change throws instead. */
function freeze<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value)
    Object.values(value).forEach(freeze)
  }
  return value
}
