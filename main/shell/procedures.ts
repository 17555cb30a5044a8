import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { liveRead } from '../base/live-read.ts'
import { procedure } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { MAX_RUNNING_AGE_MS } from './processes/background/background-processes.ts'
import { commandsEndedByQuit } from './processes/background/ended-by-quit.ts'
import { readLatestOutput } from './processes/background/log-tail.ts'
import { processesRevision, processRecord } from './processes/background/registry.ts'
import { listChatBackgroundProcesses, stopRunningProcesses, type ChatBackgroundProcess } from './processes/background/session-processes.ts'

const ofChat = z.object({ id: ChatIdSchema })
const ofSession = ofChat.extend({ sessionId: StoreId.SessionSchema.optional() })

function processesOf({ id, sessionId }: z.infer<typeof ofSession>, isRunning: boolean) {
  const isWanted = (process: ChatBackgroundProcess) =>
    (process.status === 'running') === isRunning && (!sessionId || process.sessionId === sessionId)
  return listChatBackgroundProcesses(id).filter(isWanted)
}

/** The time limit for a command is mentioned only when it is near, since nobody plans with it before. */
const DUE_TOLD_WITHIN_MS = 60 * 60 * 1000

/** `dueAt` is when the process will be stopped if it is still running. Set only if that is soon. */
function withDue(process: ChatBackgroundProcess): ChatBackgroundProcess & { dueAt?: number } {
  const dueAt = process.startedAt + MAX_RUNNING_AGE_MS
  return dueAt - Date.now() < DUE_TOLD_WITHIN_MS ? { ...process, dueAt } : process
}

/** Stops processes and returns those that may still be running. The person must not be told that these have stopped. */
async function stopEach(processes: ChatBackgroundProcess[]) {
  const stops = await Promise.all(processes.map(({ id, sessionId }) => stopRunningProcesses({ by: 'user', id, sessionId })))
  return stops.flat().filter(({ killed }) => killed && !killed.terminationConfirmed)
}

const MAY_STILL_RUN = { message: 'Couldn’t confirm that it stopped; it may still be running.', cause: undefined }

/** The commands that a chat and its tasks left running. */
export const backgroundProcesses = {
  list: procedure.input(ofSession).handler(({ input }) => processesOf(input, true).map(withDue)),
  ended: procedure.input(ofSession).handler(({ input }) => [
    ...commandsEndedByQuit(input.id)
      .filter(({ sessionId }) => !input.sessionId || sessionId === input.sessionId)
      .map((command) => ({ ...command, isEndedByQuit: true })),
    ...processesOf(input, false).map((process) => ({ ...process, ranMs: process.durationMs })),
  ]),
  /** The end of a process's output so far. */
  output: procedure.input(ofSession.extend({ processId: z.string() })).handler(async ({ input }) => {
    const process = [...processesOf(input, true), ...processesOf(input, false)].find(({ id }) => id === input.processId)
    const record = process && processRecord(process.sessionId, process.id)
    const printed = record ?? commandsEndedByQuit(input.id).find(({ id }) => id === input.processId)
    return { text: printed ? await readLatestOutput(printed) : '' }
  }),
  stop: procedure.input(ofSession.extend({ processId: z.string() })).handler(async ({ errors, input }) => {
    const uncertain = await stopEach(processesOf(input, true).filter(({ id }) => id === input.processId))
    if (uncertain.length) throw errors.UNKNOWN(MAY_STILL_RUN)
  }),
  stopAll: procedure.input(ofSession).handler(async ({ errors, input }) => {
    const uncertain = await stopEach(processesOf(input, true))
    if (uncertain.length) throw errors.UNKNOWN(MAY_STILL_RUN)
  }),
  events: {
    changed: procedure.input(ofChat).handler(async function* ({ input, signal }) {
      const changes = (onChange: () => void) =>
        publisher.subscribe('backgroundProcesses.changed', ({ id }) => id === input.id && onChange())
      yield* liveRead({ changes: [changes], read: () => ({ revision: processesRevision(input.id) }), signal })
    }),
  },
}
