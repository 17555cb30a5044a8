import { readFileSync, renameSync } from 'node:fs'
import path from 'node:path'
import { recordOf } from '@tesselwick/shared/json-of.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { SHARED_KEPT_FILES, type KeptFile, type KeptState, type KeptValues } from '../../../src/shared/kept-files.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'

/** Changes are written together, this long after the first of them. */
export const WRITE_DELAY_MS = 200
/** What a full disk didn't accept is tried again after this time, even without another change. */
const RETRY_AFTER_MS = 5000

/** Whether this is a valid window id. The id names the file with the window's state. */
export const isWindowId = (id: string): boolean => /^[\w-]+$/.test(id)

const keptFileName = (file: KeptFile): string => `${file}.json`

type KeptStateStoreOptions = {
  dirOf: (file: KeptFile) => string
  /** The files that this store manages. */
  keptFiles?: readonly KeptFile[]
  nameOf?: (file: KeptFile) => string
  logger: Pick<Logger, 'error' | 'warn'>
}

export type KeptStateStore = {
  get(file: KeptFile, key: string): unknown
  /** Changes a value, which readers see at once. Undefined removes the key. */
  set(file: KeptFile, key: string, value: unknown): void
  /** Writes all pending changes now. Returns whether everything reached the disk. */
  flush(): boolean
  /** The keys in a file whose latest values aren't on the disk, not even after a flush. */
  unsavedKeys(file: KeptFile): readonly string[]
  /** Drops pending changes, because the file is about to be deleted. */
  discard(): void
  snapshot(): KeptState
  /** Writes pending changes and forgets what was read, because somebody else is about to change the files. */
  release(): void
}

/**
 * Small JSON files that are read once and then served from memory. If a file exists but can't be read, it may hold good data. So it is
 * never overwritten, and changes to it last only as long as the app runs.
 */
export function createKeptStateStore(options: KeptStateStoreOptions): KeptStateStore {
  const { dirOf, keptFiles = SHARED_KEPT_FILES, nameOf = keptFileName, logger } = options
  const dirty = new Set<KeptFile>()
  const unsaved = new Map<KeptFile, Set<string>>()
  const unreadable = new Set<KeptFile>()
  let files: Map<KeptFile, KeptValues> | undefined
  let timer: NodeJS.Timeout | undefined

  const pathOf = (file: KeptFile) => path.join(dirOf(file), nameOf(file))

  function held(): Map<KeptFile, KeptValues> {
    files ??= new Map(
      keptFiles.map((file) => {
        const read = readObject(pathOf(file), logger)
        if (!read) unreadable.add(file)
        return [file, read ?? {}]
      }),
    )
    return files
  }

  function discard() {
    clearTimeout(timer)
    timer = undefined
    dirty.clear()
  }

  function write(file: KeptFile): boolean {
    const target = pathOf(file)
    if (unreadable.has(file)) {
      logger.warn(`Not writing kept state over ${target}, which could not be read`)
      return false
    }
    try {
      writeObject(target, held().get(file) ?? {})
      unsaved.delete(file)
      return true
    } catch (error) {
      logger.error(`Could not write kept state to ${target}`, error)
      return false
    }
  }

  const flushIn = (delayMs: number) => {
    timer ??= setTimeout(() => store.flush(), delayMs).unref()
  }

  const store: KeptStateStore = {
    get: (file, key) => ownValue(held().get(file), key),
    set(file, key, value) {
      held().set(file, withValue(held().get(file) ?? {}, key, value))
      dirty.add(file)
      unsaved.set(file, (unsaved.get(file) ?? new Set()).add(key))
      flushIn(WRITE_DELAY_MS)
    },
    flush() {
      const waiting = Array.from(dirty)
      discard()
      const failed = waiting.filter((file) => !write(file))
      for (const file of failed) if (!unreadable.has(file)) dirty.add(file)
      if (dirty.size) flushIn(RETRY_AFTER_MS)
      return !failed.length
    },
    unsavedKeys: (file) => Array.from(unsaved.get(file) ?? []),
    discard,
    snapshot: () => Object.fromEntries(held()),
    release() {
      store.flush()
      files = undefined
      unreadable.clear()
      unsaved.clear()
    },
  }
  return store
}

/** Returns the object in a kept file, or undefined if the file can't be read. A file with anything else is set aside. */
export function readObject(file: string, logger: Pick<Logger, 'warn'>): KeptValues | undefined {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    logger.warn(`Could not read kept state in ${file}`, error)
    return undefined
  }
  // Damaged JSON is set aside, just like JSON that isn't an object.
  return recordOf(text) ?? setAside(file, logger)
}

export function writeObject(file: string, values: KeptValues): void {
  writeWholeFile(file, JSON.stringify(values, null, 2))
}

function setAside(file: string, logger: Pick<Logger, 'warn'>): KeptValues | undefined {
  const aside = `${file}.corrupt-${Date.now()}`
  try {
    renameSync(file, aside)
    logger.warn(`Set aside kept state in ${file}, not a JSON object, as ${aside}`)
    return {}
  } catch (error) {
    logger.warn(`Could not set aside kept state in ${file}`, error)
    return undefined
  }
}

const ownValue = (values: KeptValues | undefined, key: string) => (values && Object.hasOwn(values, key) ? values[key] : undefined)

/** Returns a changed copy in which existing keys keep their order. Keys come from windows, so even "__proto__" must be an ordinary key. */
function withValue(values: KeptValues, key: string, value: unknown): KeptValues {
  const entries = new Map(Object.entries(values))
  if (value === undefined) entries.delete(key)
  else entries.set(key, value)
  return Object.fromEntries(entries)
}
