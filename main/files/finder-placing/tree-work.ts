import { Worker } from 'node:worker_threads'
import type { TREE_WORK } from './trees.ts'

type Work = typeof TREE_WORK
export type TreeAsked = { work: keyof Work; input: unknown }
export type TreeWorkMessage = { answer: unknown } | { error: { code?: string; message: string; path?: string } }

/** In the built app, this file is next to the bundled main process. */
const ENTRY = new URL('./tree-worker.ts', import.meta.url)
const IDLE_MS = 10_000

/** Threads that wait for more work. There are several, so that a long copy blocks neither a short one nor the app's other reads. */
const idle: { worker: Worker; ends: NodeJS.Timeout }[] = []

/** Copies, measures or removes a thing with everything in it, in a thread of its own. */
export async function workOnTree<Name extends keyof Work>(work: Name, input: Parameters<Work[Name]>[0]): Promise<ReturnType<Work[Name]>> {
  const rested = idle.pop()
  clearTimeout(rested?.ends)
  const worker = rested?.worker ?? start()
  worker.ref()
  const { promise, reject, resolve } = Promise.withResolvers<TreeWorkMessage>()
  let isLost = false
  const lose = (cause?: unknown) => {
    isLost = true
    reject(new Error('The work on files was cut short', { cause }))
  }
  worker.on('message', resolve).on('error', lose).on('exit', lose)
  try {
    worker.postMessage({ work, input } satisfies TreeAsked)
    const told = await promise
    if ('error' in told) throw Object.assign(new Error(told.error.message), told.error)
    return told.answer as ReturnType<Work[Name]>
  } finally {
    worker.off('message', resolve).off('error', lose).off('exit', lose).unref()
    if (!isLost) idle.push({ worker, ends: setTimeout(() => rest(worker), IDLE_MS).unref() })
  }
}

function start(): Worker {
  const worker = new Worker(ENTRY)
  // A thread that ends while idle must not be used again.
  const forget = () => forgetIdle(worker)
  return worker.on('error', forget).on('exit', forget)
}

function rest(worker: Worker) {
  forgetIdle(worker)
  void worker.terminate()
}

function forgetIdle(worker: Worker) {
  const at = idle.findIndex((one) => one.worker === worker)
  if (at >= 0) clearTimeout(idle.splice(at, 1)[0].ends)
}
