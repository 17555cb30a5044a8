import { appendFileSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { z } from 'zod'
import { logger } from '../../base/logger.ts'
import { createSettingsStore } from '../../base/settings-store.ts'
import { diagnosticsFolder } from './environment.ts'
import { type ExceptionEvent, ExceptionEventSchema } from '../../../src/shared/problem-reports/exception-event.ts'

const StoredExceptionsSchema = z.object({ events: z.array(ExceptionEventSchema).default([]) })
/** If a problem repeats within this time, it is first counted in memory. */
const REPEAT_MS = 1000
/** Problems whose last writing is remembered. */
const MAX_REMEMBERED = 1000
const MAX_RECENT_BYTES = 8 * 1024 * 1024

type ExceptionStore = {
  record(event: ExceptionEvent): void
  /** The events recorded on this computer, one per problem, most recent last. */
  list(): ExceptionEvent[]
  flush(): void
  /** Replaces each recorded event by the result of `change`. */
  rewrite(change: (event: ExceptionEvent) => ExceptionEvent): void
  onChange(listener: () => void): () => void
}

/**
 * The problems recorded on this computer. A new one is on disk when `record` returns, so that it survives any end of the process. To keep
 * that fast, it is appended to a second file, which is merged into the store's own file at the next start, on exit, or when it has grown.
 */
export function createExceptionStore(folder: string): ExceptionStore {
  const store = createSettingsStore({ folder, name: 'exceptions', schema: StoredExceptionsSchema, title: 'the recorded exceptions' })
  const recentFile = path.join(folder, 'exceptions.recent.jsonl')
  /** By fingerprint: when the problem was last written, and what has been counted since. */
  const written = new Map<string, { at: number; since?: ExceptionEvent }>()
  const listeners = new Set<() => void>()
  let timer: NodeJS.Timeout | undefined

  attempt(takeIn)
  let events = store.get('events')

  function append(event: ExceptionEvent, now = Date.now()) {
    written.delete(event.fingerprint)
    written.set(event.fingerprint, { at: now })
    for (const [oldest, { since }] of written) {
      if (written.size <= MAX_REMEMBERED || since) break
      written.delete(oldest)
    }
    // The leading line feed separates the event from a line that a crash or a full disk cut off.
    appendFileSync(recentFile, `\n${JSON.stringify(event)}\n`, { mode: 0o600 })
  }
  function appendHeld() {
    clearTimeout(timer)
    timer = undefined
    for (const { since } of Array.from(written.values())) if (since) append(since)
  }
  function takeIn() {
    const recent = readRecent(recentFile)
    if (!recent.length) return
    store.set(
      'events',
      recent.reduce<ExceptionEvent[]>((stored, event) => collapseEvent(stored, event), store.get('events')),
    )
    rmSync(recentFile, { force: true })
  }

  return {
    record(event) {
      events = collapseEvent(events, event)
      const now = Date.now()
      const last = written.get(event.fingerprint)
      if (last && now - last.at < REPEAT_MS) {
        last.since = last.since ? collapseEvent([last.since], event)[0] : event
        timer ??= setTimeout(() => attempt(appendHeld), REPEAT_MS).unref()
      } else {
        attempt(() => {
          mkdirSync(folder, { recursive: true })
          append(last?.since ? collapseEvent([last.since], event)[0] : event, now)
          if (statSync(recentFile).size <= MAX_RECENT_BYTES) return
          try {
            takeIn()
          } finally {
            // If the store's own file can't be written, this one must not keep growing instead.
            rmSync(recentFile, { force: true })
          }
        })
      }
      for (const listener of Array.from(listeners)) attempt(listener)
    },
    list: () => events,
    flush() {
      attempt(() => {
        appendHeld()
        takeIn()
      })
    },
    rewrite(change) {
      appendHeld()
      takeIn()
      store.set('events', store.get('events').map(change))
      events = store.get('events')
    },
    onChange(listener) {
      const own = () => listener()
      listeners.add(own)
      return () => void listeners.delete(own)
    },
  }
}

let opened: ExceptionStore | undefined

/** This computer's only store. Opened on first use, and written completely when the process exits. */
function getExceptionStore(): ExceptionStore {
  if (!opened) {
    opened = createExceptionStore(diagnosticsFolder())
    process.on('exit', flushExceptionStore)
  }
  return opened
}

export const recordExceptionEvent = (event: ExceptionEvent): void => getExceptionStore().record(event)
export const listExceptionEvents = (): ExceptionEvent[] => getExceptionStore().list()
export const onExceptionEventsChange = (listener: () => void): (() => void) => getExceptionStore().onChange(listener)
export const rewriteExceptionEvents = (change: (event: ExceptionEvent) => ExceptionEvent): void => getExceptionStore().rewrite(change)
export const flushExceptionStore = (): void => opened?.flush()

/** Stores an event that was built earlier. With `once`, skips an event that is already stored. */
export function storeExceptionEvent(event: ExceptionEvent, options: { once?: boolean } = {}): void {
  const holds = (held: ExceptionEvent) => held.fingerprint === event.fingerprint && held.lastAt >= event.lastAt
  if (!options.once || !listExceptionEvents().some(holds)) recordExceptionEvent(event)
}

/** Reads the events in a file whose last line may be incomplete. */
function readRecent(file: string): ExceptionEvent[] {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    return []
  }
  return text.split('\n').flatMap((line) => {
    try {
      return line ? [ExceptionEventSchema.parse(JSON.parse(line))] : []
    } catch {
      return []
    }
  })
}

/** A failure to record a problem must not become another problem. */
function attempt(work: () => void) {
  try {
    work()
  } catch (error) {
    logger.warn('Could not keep the recorded exceptions', error)
  }
}

const MAX_STORED_PROBLEMS = 50

/**
 * Adds an event to the stored ones. Each problem is kept once, in its latest form, with its count and first time. The most recent problem
 * comes last, and the oldest are dropped.
 */
export function collapseEvent(stored: readonly ExceptionEvent[], event: ExceptionEvent, limit = MAX_STORED_PROBLEMS): ExceptionEvent[] {
  const known = stored.find(({ fingerprint }) => fingerprint === event.fingerprint)
  const collapsed = known
    ? {
        ...event,
        count: known.count + event.count,
        firstAt: Math.min(known.firstAt, event.firstAt),
        lastAt: Math.max(known.lastAt, event.lastAt),
      }
    : event
  return [...stored.filter((each) => each !== known), collapsed].slice(-limit)
}
