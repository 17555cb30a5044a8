import { workerData, type MessagePort } from 'node:worker_threads'
import type { ChildEnd, ChildStart, StartedChild } from '../launch/process/start-child.ts'
import type { StartAsked, StartTold } from './keeper/starter-worker.ts'

type Waiting = {
  pid: PromiseWithResolvers<number | undefined>
  stands: PromiseWithResolvers<boolean>
  ended: PromiseWithResolvers<ChildEnd>
}

/** What a thread gets as `workerData` to start such programs. */
export type WithStarter = { starter?: MessagePort }

let starter: MessagePort | undefined
let count = 0
const waiting = new Map<number, Waiting>()

/** Sets how this thread reaches the one that starts such programs. */
export function reachStarter(port: MessagePort): void {
  starter = port
  port.on('message', (told: StartTold) => {
    const program = waiting.get(told.id)
    if ('pid' in told) program?.pid.resolve(told.pid)
    else if ('stands' in told) program?.stands.resolve(told.stands)
    else {
      program?.pid.resolve(undefined)
      program?.stands.resolve(false)
      program?.ended.resolve(told.ended)
      waiting.delete(told.id)
    }
    if (!waiting.size) port.unref()
  })
  port.unref()
}

const given = (workerData as WithStarter | undefined)?.starter
if (given) reachStarter(given)

/** Whether programs can be started here whose changes are reported. */
export const canWatch = (): boolean => starter !== undefined

/** Starts a program whose changes are noted in a journal before they happen. Its end is told once it is noted how it has left its files. */
export async function startWatched(journal: string, start: ChildStart): Promise<StartedChild> {
  if (!starter) throw new Error('This thread starts no programs whose changes are reported')
  const id = count++
  const program: Waiting = { pid: Promise.withResolvers(), stands: Promise.withResolvers(), ended: Promise.withResolvers() }
  waiting.set(id, program)
  starter.ref()
  starter.postMessage({ id, journal, start } satisfies StartAsked)
  return { pid: await program.pid.promise, stands: program.stands.promise, ended: program.ended.promise }
}

/** Resolves once everything is noted that the ended programs of a journal have left. */
export async function untilNoted(journal: string): Promise<void> {
  if (!starter) return
  const id = count++
  const pid = Promise.withResolvers<number | undefined>()
  waiting.set(id, { pid, stands: Promise.withResolvers(), ended: Promise.withResolvers() })
  starter.postMessage({ id, journal } satisfies StartAsked)
  await pid.promise
  waiting.delete(id)
}
