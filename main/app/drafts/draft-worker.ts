/*
 * After reporting that it has started, answers each message with one reply in order of arrival,
 * since the asking side matches replies to its calls by position alone.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { workOnDrafts } from '../../draft-files/draft-work.ts'
import { setOwnDataFolder } from '../../base/files/own-data.ts'
import type { AskedWork, ToldWork } from './draft-thread.ts'

// The thread of `draft-thread.ts`.

function work({ input, name }: AskedWork): ToldWork {
  try {
    return { answer: workOnDrafts(name, input) }
  } catch (error) {
    // The asking side builds a new Error from these.
    const { code, errno, message } = error as NodeJS.ErrnoException
    return { error: { code, errno, message } }
  }
}

setOwnDataFolder(workerData as string)
parentPort?.on('message', (asked: AskedWork) => parentPort?.postMessage(work(asked)))
parentPort?.postMessage('started' satisfies ToldWork)
