import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { redactOwnErrorsAgain } from '@tesselwick/workspace/lib/activity/requests/clear-activity.ts'
import { readJsonRecordSync, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { Room } from '../room.ts'
import { captureFor } from '../base/capture-exception.ts'
import { createPause } from '../base/pauses.ts'
import { ExceptionEventSchema, type ExceptionEvent } from '../../src/shared/problem-reports/exception-event.ts'
import { openedActionLog } from './activity/action-log.ts'
import { listExceptionEvents, rewriteExceptionEvents } from './exceptions/exception-store.ts'
import { eventScrubber } from './exceptions/scrubber.ts'
import { listPendingProblems, writePendingProblems } from './pending-problems/problems-store.ts'

/** Increase this when many more kinds of secrets are detected: all records are then cleaned again. */
const KNOWN_KEYS = 1
/** Leaves the computer free for windows and agents at first. */
const AFTER_START_MS = 60_000

const capture = captureFor('diagnostics')

/** Removes secrets from the records of earlier builds, which recognized fewer of them. Runs once, in the background. */
export const cleanEarlierRecords: NonNullable<Room['follows']> = ({ workspaceConfig: { workspaceMachineDir } }) => {
  const ended = new AbortController()
  const { signal } = ended
  wait(AFTER_START_MS, undefined, { ref: false, signal })
    .then(() => cleanOnce(workspaceMachineDir, signal))
    .catch((error: unknown) => {
      // The next start continues.
      if (!signal.aborted) capture(error)
    })
  return () => ended.abort()
}

export async function cleanOnce(machineDir: string, signal?: AbortSignal): Promise<void> {
  const mark = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.cleanedRecords)
  const read = readJsonRecordSync(mark)
  if (read.kind === 'read' && Number(read.record.knownKeys) >= KNOWN_KEYS) return
  const slices = createPause()
  const pause = () => {
    signal?.throwIfAborted()
    return slices()
  }
  await cleanErrors(pause)
  await openedActionLog()?.keepAnew(pause)
  await redactOwnErrorsAgain(pause)
  await updateJsonRecord(mark, () => ({ knownKeys: KNOWN_KEYS }))
}

async function cleanErrors(pause: () => Promise<void> | undefined): Promise<void> {
  const scrubber = eventScrubber(os.homedir())
  const cleaned = new Map<string, ExceptionEvent>()
  const pending = listPendingProblems()
  for (const event of [...listExceptionEvents(), ...pending.flatMap(({ events = [] }) => events)]) {
    await pause()
    const clean = ExceptionEventSchema.safeParse(scrubber.deep(event)).data
    if (clean) cleaned.set(event.id, clean)
  }
  // If the problem has occurred again meanwhile, this build has already written it.
  const anew = (event: ExceptionEvent) => cleaned.get(event.id) ?? event
  rewriteExceptionEvents(anew)
  writePendingProblems(
    listPendingProblems().map((problem) => ({
      ...problem,
      title: scrubber.text(problem.title),
      details: scrubber.text(problem.details),
      ...(problem.events && { events: problem.events.map(anew) }),
    })),
  )
}
