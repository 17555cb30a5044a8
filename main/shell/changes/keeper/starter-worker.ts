import { Socket } from 'node:net'
import { parentPort, workerData, type MessagePort } from 'node:worker_threads'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { keepDescriptors, reportCalls } from '../../../base/system-calls.ts'
import { startChild, type ChildEnd, type ChildStart } from '../../launch/process/start-child.ts'
import { tell } from './messages.ts'
import { reportingFilter } from './reported-calls.ts'

// The thread that starts agents' programs. It is under a filter that each program inherits: whatever changes a file is reported to the keeper
// first. The app's other threads must never be under it, so this one starts no threads, and is started only once those exist that Node.js
// uses for files.

export type StarterGiven = { asked: number; told: number }
export type StarterReady = { listener: number } | { failed: string }

/** Without `start`, only asks to be told when everything is noted that programs of the journal have left. */
export type StartAsked = { id: number; journal: string; start?: ChildStart }
export type StartTold = { id: number } & ({ pid: number | undefined } | { stands: boolean } | { ended: ChildEnd })

/** What the keeper notes after a program has ended takes a few milliseconds. Nobody waits for ever if it can't. */
const NOTED_WITHIN_MS = 10_000
const ASKED_AGAIN_MS = 1000

const { asked, told } = workerData as StarterGiven
const noting = new Map<string, (isNoted: boolean) => void>()
let count = 0

/** Resolves once the keeper has noted how the programs of a journal have left their files. False if it doesn't answer. */
function noted(journal: string): Promise<boolean> {
  return new Promise((resolve) => {
    const number = String(++count)
    const end = (isNoted: boolean) => {
      clearTimeout(timer)
      clearInterval(again)
      noting.delete(number)
      resolve(isNoted)
    }
    const timer = setTimeout(end, NOTED_WITHIN_MS, false)
    const ask = () => tell(asked, `${number} ${journal}\n`)
    // A keeper may have ended with the question.
    const again = setInterval(ask, ASKED_AGAIN_MS)
    noting.set(number, end)
    ask()
  })
}

let unread = ''
new Socket({ fd: told, readable: true, writable: false }).on('data', (read: Buffer) => {
  const lines = (unread + read.toString()).split('\n')
  unread = lines.pop() ?? ''
  for (const line of lines) noting.get(line)?.(true)
})

let isKept = false

function serve(port: MessagePort) {
  const post = (message: StartTold) => port.postMessage(message)
  const answer = async ({ id, journal, start }: StartAsked) => {
    try {
      // Without a keeper, this thread would wait for ever.
      isKept ||= await noted('none')
      if (!isKept) throw new Error('No keeper answers')
      if (!start) {
        await noted(journal)
        return post({ id, pid: undefined })
      }
      const { ended, pid, stands } = startChild(start)
      post({ id, pid })
      void stands.then((whether) => post({ id, stands: whether }))
      const end = await ended
      if (pid !== undefined) await noted(journal)
      post({ id, ended: end })
    } catch (error) {
      // The command line can be too long for the system.
      post({ id, ended: { error: messageOf(error) } })
    }
  }
  port.on('message', (asked: StartAsked) => void answer(asked))
}

parentPort?.on('message', serve)
parentPort?.postMessage(ready())

function ready(): StarterReady {
  const filter = reportingFilter()
  try {
    // Whoever started the app may have left something open.
    keepDescriptors()
    return filter ? { listener: reportCalls(filter) } : { failed: process.arch }
  } catch (error) {
    // The kernel is too old, or something above already listens.
    return { failed: messageOf(error) }
  }
}
