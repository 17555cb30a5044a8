import { Worker } from 'node:worker_threads'
import type { DraftWork } from '../../draft-files/draft-work.ts'
import type { DoWork } from './draft-disk.ts'

export type AskedWork = { name: keyof DraftWork; input: readonly unknown[] }
export type ToldWork = 'started' | { answer: unknown } | { error: { code?: string; errno?: number; message: string } }

/** In the built app, this file is next to the bundled main process. */
const ENTRY = new URL('./draft-worker.ts', import.meta.url)

type Thread = { worker: Worker; started: Promise<void>; waiting: PromiseWithResolvers<unknown>[] }

/**
 * Returns what works on a workspace's drafts in a thread of its own, in the order of the calls. A disk that gives no answer holds up only this
 * thread, and what it held up is done before anything newer. `dataDir` is the workspace's data folder.
 */
export async function startDraftThread(dataDir: string): Promise<DoWork> {
  let current: Thread | undefined
  function start(): Thread {
    const { promise: started, resolve: hasStarted } = Promise.withResolvers<void>()
    const worker = new Worker(ENTRY, { name: 'drafts', workerData: dataDir })
    const thread: Thread = { worker, started, waiting: [] }
    const lose = (cause?: unknown) => {
      if (current === thread) current = undefined
      hasStarted()
      for (const { reject } of thread.waiting.splice(0)) reject(new Error('The work on drafts was cut short', { cause }))
    }
    worker
      .on('message', (told: ToldWork) => {
        if (told === 'started') return hasStarted()
        const asked = thread.waiting.shift()
        if (!thread.waiting.length) worker.unref()
        if ('error' in told) asked?.reject(Object.assign(new Error(told.error.message), told.error))
        else asked?.resolve(told.answer)
      })
      .on('error', lose)
      .on('exit', lose)
      .unref()
    return thread
  }
  current = start()
  await current.started
  return ((name, ...input) => {
    current ??= start()
    const asked = Promise.withResolvers<unknown>()
    current.waiting.push(asked)
    current.worker.ref()
    current.worker.postMessage({ name, input } satisfies AskedWork)
    return asked.promise
  }) as DoWork
}
