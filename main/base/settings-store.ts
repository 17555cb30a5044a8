import { readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import type { z } from 'zod'
import { withoutKeys } from '@tesselwick/shared/without-keys.ts'
import { logger } from './logger.ts'
import { writeWholeFile } from './files/write-whole-file.ts'

export type SettingsStoreOptions<Value extends object> = {
  folder: string
  /** The file is named `<name>.json` or `<name>.<extension>`. */
  name: string
  extension?: string
  /** Parsing an empty object with it must give the store's defaults. */
  schema: z.ZodType<Value>
  /** Convert the file's text to its stored form and back, for files with secrets. */
  encrypt?: (text: string) => string
  decrypt?: (text: string) => string
  /** Called if the file or some of its fields can't be used. By default, logs "Failed to parse <title>". */
  onUnreadable?: (error: unknown) => void
  title?: string
}

/**
 * Settings in one small JSON file. Reading always returns the current values, even if another process of the app has written the file.
 * Changes are on the disk when the call returns. Returned values are frozen.
 */
export type SettingsStore<Value extends object> = {
  readonly file: string
  all(): Value
  get<Key extends keyof Value>(key: Key): Value[Key]
  /** If the file can't be written, throws and keeps the old value. */
  set<Key extends keyof Value>(key: Key, value: Value[Key]): void
  /** Changes several fields in one write, with one event. */
  change(change: Partial<Value>): void
  /**
   * For a change that nobody can make again, such as a renewed sign-in. If the file can't be written, the change counts anyway, and is
   * written as soon as that works. `change` runs again if another process writes the file before that.
   */
  hold(change: (now: Value) => Value): void
  /** Resets a field to its default. */
  delete(key: keyof Value): void
  /** Calls the listener after each actual change made in this process, until the returned function is called. */
  onChange(listener: (now: Value, before: Value) => void): () => void
}

const WRITE_AGAIN_MS = 3000

export function createSettingsStore<Value extends object>(options: SettingsStoreOptions<Value>): SettingsStore<Value> {
  const { schema, name, encrypt = (text) => text, decrypt = (text) => text } = options
  const file = path.join(options.folder, `${name}.${options.extension ?? 'json'}`)
  const report = options.onUnreadable ?? ((error) => logger.error(`Failed to parse ${options.title ?? name}`, error))
  const listeners = new Set<(now: Value, before: Value) => void>()
  let held: { stamp: string; content: Content<Value> } | undefined
  let unwritten: ((now: Value) => Value)[] = []
  let writingAgain: NodeJS.Timeout | undefined

  function current(): Content<Value> {
    const stamp = stampOf(file)
    if (held?.stamp !== stamp) {
      const content = readContent(file, schema, decrypt)
      held = { stamp, content: { ...content, value: freeze(unwritten.reduce((now, change) => change(now), content.value)) } }
      if (content.problem) report(content.problem.error)
    }
    return held.content
  }

  function replace(value: Value) {
    const before = current().value
    const isSame = isDeepStrictEqual(value, before)
    if (isSame && !unwritten.length) return
    const now = freeze(structuredClone(value))
    write(now)
    if (!isSame) tell(now, before)
  }

  function write(now: Value) {
    const { problem, strange, unknown } = current()
    const text = encrypt(JSON.stringify({ ...unknown, ...withStrange(now, strange) }, null, 2))
    // Keep a copy of an unreadable file, because it may be useful to the person or belong to a newer build.
    writeWholeFile(file, text, problem?.isLosing ? `${file}.unreadable-${Date.now()}` : undefined)
    held = { stamp: stampOf(file), content: { value: now, strange, unknown } }
    unwritten = []
  }

  function writeLater() {
    writingAgain ??= setTimeout(() => {
      writingAgain = undefined
      try {
        replace(current().value)
      } catch {
        writeLater()
      }
    }, WRITE_AGAIN_MS).unref()
  }

  function tell(now: Value, before: Value) {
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
    hold(change) {
      const before = current().value
      const now = freeze(structuredClone(change(before)))
      try {
        replace(now)
      } catch (error) {
        logger.warn(`Could not write ${name} yet`, error)
        unwritten.push(change)
        held = { stamp: stampOf(file), content: { ...current(), value: now } }
        writeLater()
        tell(now, before)
      }
    },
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
  /** Fields that this build doesn't know. They are written back unchanged. */
  unknown: Record<string, unknown>
  /** By field, the entries of its list or record that this build can't read, such as those of a newer one. They are written back too. */
  strange: Record<string, Entries>
  /** Set if part of the file couldn't be used. If the next write would lose some of it, the file is copied first. */
  problem?: { error: unknown; isLosing: boolean }
}
type Entries = unknown[] | Record<string, unknown>

function readContent<Value extends object>(file: string, schema: z.ZodType<Value>, decrypt: (text: string) => string): Content<Value> {
  const defaults = () => freeze(schema.parse({}))
  let stored: Record<string, unknown>
  try {
    stored = parseObject(decrypt(readFileSync(file, 'utf8')))
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException | null)?.code === 'ENOENT' && !stampOf(file)
    return { value: defaults(), strange: {}, unknown: {}, ...(!isMissing && { problem: { error, isLosing: true } }) }
  }
  const whole = schema.safeParse(stored)
  const read = (value: Value, from: Record<string, unknown>) => ({ value: freeze(value), unknown: withoutKeys(from, Object.keys(value)) })
  if (whole.success) return { ...read(whole.data, stored), strange: {} }
  const { error } = whole
  // One entry that is damaged or of a newer build must not cost the others.
  const { known, strange } = withoutStrange(stored, error.issues)
  const others = schema.safeParse(known)
  if (others.success) return { ...read(others.data, known), strange, problem: { error, isLosing: false } }
  // Keep the other fields if one is invalid.
  const broken = error.issues.map(({ path: [field] }) => String(field))
  const fitting = withoutKeys(stored, broken)
  const rest = schema.safeParse(fitting)
  const problem = { error, isLosing: true }
  if (!rest.success) return { value: defaults(), strange: {}, unknown: {}, problem }
  return { ...read(rest.data, fitting), strange: {}, problem }
}

/** Takes the entries with issues out of their lists and records. */
function withoutStrange(stored: Record<string, unknown>, issues: readonly z.core.$ZodIssue[]) {
  const known = { ...stored }
  const strange: Record<string, Entries> = {}
  for (const [field, found] of Map.groupBy(issues, ({ path: [name] }) => String(name))) {
    const entries = stored[field]
    const names = new Set(found.map(({ path: [, name] }) => String(name)))
    if (Array.isArray(entries)) {
      known[field] = entries.filter((_, index) => !names.has(String(index)))
      strange[field] = entries.filter((_, index) => names.has(String(index)))
    } else if (isRecord(entries)) {
      known[field] = withoutKeys(entries, [...names])
      strange[field] = Object.fromEntries(Object.entries(entries).filter(([name]) => names.has(name)))
    }
  }
  return { known, strange }
}

/** Returns the fields that have strange entries, with these added. */
function withStrange(value: object, strange: Record<string, Entries>): Record<string, unknown> {
  const fields: Record<string, unknown> = { ...value }
  for (const [field, entries] of Object.entries(strange)) {
    const own = fields[field]
    if (Array.isArray(own) && Array.isArray(entries)) fields[field] = [...own, ...entries]
    else if (isRecord(own) && isRecord(entries)) fields[field] = { ...entries, ...own }
  }
  return fields
}

function parseObject(text: string): Record<string, unknown> {
  let stored: unknown
  try {
    stored = JSON.parse(text)
  } catch {
    // Don't pass on the parser's message, because it quotes the text, which may contain a secret.
    throw new Error('The file is not JSON')
  }
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) throw new Error('The file holds no JSON object')
  return stored as Record<string, unknown>
}

/** Identifies a version of the file. Empty if there is no file. */
function stampOf(file: string) {
  const stats = statSync(file, { throwIfNoEntry: false })
  return stats ? `${stats.ino} ${stats.mtimeMs} ${stats.size}` : ''
}

/** Freezes a value, so that callers who try to change it get an error. Such a change would be neither written nor announced. */
function freeze<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value)
    Object.values(value).forEach(freeze)
  }
  return value
}
