import { readFileSync, renameSync } from 'node:fs'
import path from 'node:path'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { SHARED_KEPT_FILES, type KeptFile, type KeptState, type KeptValues } from '../../../src/shared/kept-files.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'

/** A burst of changes reaches the disk once, this long after its first one. */
export const WRITE_DELAY_MS = 200

/** An app window's id names the file of what it keeps. */
export const isWindowId = (id: string): boolean => /^[\w-]+$/.test(id)

const keptFileName = (file: KeptFile): string => `${file}.json`

type KeptStateStoreOptions = {
  /** The folder in which a kept file lies. */
  dirOf: (file: KeptFile) => string
  /** Those that this store holds. */
  keptFiles?: readonly KeptFile[]
  nameOf?: (file: KeptFile) => string
  logger: Pick<Logger, 'error' | 'warn'>
}

export type KeptStateStore = {
  get(file: KeptFile, key: string): unknown
  /** Readers see it at once. Without a value, the key goes. */
  set(file: KeptFile, key: string, value: unknown): void
  /** Writes what is waiting now, and answers whether all of it reached the disk. */
  flush(): boolean
  /** Drops what is waiting, for a file that is about to go. */
  discard(): void
  snapshot(): KeptState
  /** Writes what is waiting, and reads the files anew from here on: somebody is about to change them. */
  release(): void
}

/**
 * Small JSON files, read once and answered from memory. A file that is there but cannot be read may hold good data: it is never
 * written over, and what windows change of it lasts as long as the app runs.
 */
export function createKeptStateStore(options: KeptStateStoreOptions): KeptStateStore {
  const { dirOf, keptFiles = SHARED_KEPT_FILES, nameOf = keptFileName, logger } = options
  const dirty = new Set<KeptFile>()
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
      return true
    } catch (error) {
      logger.error(`Could not write kept state to ${target}`, error)
      return false
    }
  }

  const store: KeptStateStore = {
    get: (file, key) => ownValue(held().get(file), key),
    set(file, key, value) {
      held().set(file, withValue(held().get(file) ?? {}, key, value))
      dirty.add(file)
      timer ??= setTimeout(() => store.flush(), WRITE_DELAY_MS).unref()
    },
    flush() {
      const waiting = Array.from(dirty)
      discard()
      const failed = waiting.filter((file) => !write(file))
      // Tried again with the next change, and as the app ends.
      for (const file of failed) if (!unreadable.has(file)) dirty.add(file)
      return !failed.length
    },
    discard,
    snapshot: () => Object.fromEntries(held()),
    release() {
      store.flush()
      files = undefined
      unreadable.clear()
    },
  }
  return store
}

/** The object that a kept file holds, or nothing for one that cannot be read. One that holds no object is put aside. */
export function readObject(file: string, logger: Pick<Logger, 'warn'>): KeptValues | undefined {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    logger.warn(`Could not read kept state in ${file}`, error)
    return undefined
  }
  return parseObject(text) ?? setAside(file, logger)
}

export function writeObject(file: string, values: KeptValues): void {
  writeWholeFile(file, JSON.stringify(values, null, 2))
}

function parseObject(text: string): KeptValues | undefined {
  // Damaged: put aside like anything else that is no object.
  const value = jsonOf(text)
  return isRecord(value) ? value : undefined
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

/** A changed copy, in which a key that stays keeps its place. Keys come from windows: "__proto__" is one like any other. */
function withValue(values: KeptValues, key: string, value: unknown): KeptValues {
  const entries = new Map(Object.entries(values))
  if (value === undefined) entries.delete(key)
  else entries.set(key, value)
  return Object.fromEntries(entries)
}
