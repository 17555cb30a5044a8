import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { replaceFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import type { BlockingEngine } from './engine.ts'
import { fetchList, FILTER_LISTS } from './filter-lists.ts'

const MAX_AGE_MS = 7 * 24 * 60 * 60_000
/** Beside the bundled main process; in development, where its source lies. */
const ENTRY = new URL(import.meta.filename.endsWith('.ts') ? './engine-worker.ts' : './engine-worker.js', import.meta.url)

export type EngineServices = {
  /** Where the engine is kept from one start to the next. */
  folder: () => string
  logger: Logger
  /** Their addresses, where the person chose others than the app's. */
  lists?: () => readonly string[] | undefined
  request?: typeof fetch
}

/** Hands over the engine that was kept, at once, and a new one from today's lists where that one is old or missing. */
export async function loadEngine(services: EngineServices, onEngine: (engine: BlockingEngine) => void): Promise<void> {
  const { folder, lists, logger, request } = services
  const file = path.join(folder(), 'content-blocking-engine.bin')
  // Only who browses needs it.
  const { openEngine } = await import('./engine.ts')
  let age = Infinity
  try {
    const [kept, { mtimeMs }] = await Promise.all([readFile(file), stat(file)])
    onEngine(openEngine(kept))
    age = Date.now() - mtimeMs
  } catch {
    // There is none yet, or another version of the app has written it.
  }
  if (age < MAX_AGE_MS) return
  try {
    const seen = new Set<string>()
    const texts = await Promise.all((lists?.() ?? FILTER_LISTS).map((address) => fetchList(address, seen, request)))
    const built = await build(texts.join('\n'))
    onEngine(openEngine(built))
    await replaceFile(file, built).catch((error) => logger.warn('could not keep the block lists', error))
  } catch (error) {
    logger.warn('could not refresh the block lists', error)
  }
}

function build(lists: string): Promise<Uint8Array> {
  const { promise, reject, resolve } = Promise.withResolvers<Uint8Array>()
  const worker = new Worker(ENTRY, { workerData: lists })
  worker.once('message', resolve).once('error', reject)
  worker.once('exit', () => reject(new Error('The lists were not read to their end')))
  worker.unref()
  return promise
}
