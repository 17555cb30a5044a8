import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { publisher } from '../../base/publisher.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { markBackgroundProcessesReported, unreportedBackgroundProcesses } from '../../shell/processes/background/registry.ts'
import { enqueueWake } from './enqueue-wake.ts'

/** Gathers ends, because programs that were started together often end together. */
export const JOB_WAKE_DEBOUNCE_MS = 1000

/** Sessions whose last turn was stopped. Cleared when a later turn ends. */
const stopped = new Set<SessionId>()

/**
 * Wakes a session when its background processes end by themselves, unless the agent has already read of it. Waits until the session is at
 * rest, because otherwise the first process to end would interrupt a command that waits for several.
 */
export function startJobWakes(workspaceRef: WorkspaceActorRef): () => void {
  const stops = [
    publisher.subscribe('session.done', ({ notice, sessionId }) => {
      if (notice) stopped.add(sessionId)
      else stopped.delete(sessionId)
    }),
    publisher.subscribe('backgroundProcess.settled', ({ id, sessionId, stoppedBy }) => {
      if (stoppedBy) return
      void enqueueWake({
        chatId: id,
        sessionId,
        part: () => jobsPart(sessionId),
        workspaceRef,
        debounceMs: JOB_WAKE_DEBOUNCE_MS,
        key: `jobs:${sessionId}`,
        restingOnly: true,
        stillNews: () => unreportedBackgroundProcesses(sessionId).length > 0,
      })
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/**
 * Returns the ended processes that the session hasn't read about, and marks them as reported. After a stop, the agent reads about them with
 * the person's next message.
 */
function jobsPart(sessionId: SessionId): Pick<DataPart<'jobEvent'>, 'data' | 'type'> | undefined {
  const ended = unreportedBackgroundProcesses(sessionId)
  if (!ended.length) return undefined
  const isKeptBack = stopped.has(sessionId)
  markBackgroundProcessesReported(
    sessionId,
    ended.map(({ id }) => id),
    { isKeptBack },
  )
  if (isKeptBack) return undefined
  const events = ended.map(({ command, durationMs, exitCode, id, logFilePath, status }) => ({
    command,
    durationMs: Math.max(0, durationMs),
    ...(exitCode !== undefined && { exitCode }),
    id,
    logFilePath,
    status: status === 'running' ? ('termination-uncertain' as const) : status,
  }))
  return { type: 'data-jobEvent', data: { events } }
}
