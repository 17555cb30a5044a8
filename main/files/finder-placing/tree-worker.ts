import { parentPort } from 'node:worker_threads'
import type { TreeAsked, TreeWorkMessage } from './tree-work.ts'
import { TREE_WORK } from './trees.ts'

// The thread of `tree-work.ts`.

function work({ input, work: name }: TreeAsked): TreeWorkMessage {
  try {
    return { answer: (TREE_WORK[name] as (input: unknown) => unknown)(input) }
  } catch (error) {
    const { code, message, path } = error as NodeJS.ErrnoException
    // Paths given as bytes are returned as text or as bytes.
    return { error: { code, message, path: path === undefined ? undefined : String(path) } }
  }
}

parentPort?.on('message', (asked: TreeAsked) => parentPort?.postMessage(work(asked)))
