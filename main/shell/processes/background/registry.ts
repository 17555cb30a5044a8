import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { publisher } from '../../../base/publisher.ts'
import type { Job } from '../job-owning.ts'
import type { BackgroundRun } from './background-run.ts'
import { toInfo, type BackgroundProcessInfo, type EndedStatus, type ProcessRecord } from './process-record.ts'

// Lists the background processes of each session. The list is only in memory and ends with the app, but the logs stay.

/** How many programs of finished calls `kill` can still reach. */
const FOREGROUND_PROGRAMS_KEPT = 200

const recordsBySession = new Map<SessionId, Map<string, ProcessRecord>>()
const foregroundPrograms = new Map<SessionId, Set<number>>()
const runsUnderWay = new Map<BackgroundRun, SessionId>()
const revisions = new Map<ChatId, number>()

export const recordsOf = (sessionId: SessionId): ProcessRecord[] => [...(recordsBySession.get(sessionId)?.values() ?? [])]
export const processRecord = (sessionId: SessionId, id: string): ProcessRecord | undefined => recordsBySession.get(sessionId)?.get(id)
export const allRecords = (): ProcessRecord[] => [...recordsBySession.values()].flatMap((records) => [...records.values()])

export function addRecord(record: ProcessRecord): void {
  const records = recordsBySession.get(record.sessionId) ?? new Map<string, ProcessRecord>()
  recordsBySession.set(record.sessionId, records.set(record.id, record))
}

/** Keeps a command within reach for as long as it runs, whether or not its call waits for it. */
export function addRun(sessionId: SessionId, run: BackgroundRun): void {
  runsUnderWay.set(run, sessionId)
  void run.completion.then(() => runsUnderWay.delete(run))
}
export const allRuns = (): [BackgroundRun, SessionId][] => [...runsUnderWay]

export const forgetRecords = (sessionId: SessionId): boolean => recordsBySession.delete(sessionId)
export const forgetForegroundPrograms = (sessionId: SessionId): boolean => foregroundPrograms.delete(sessionId)

/** The session's background processes, oldest first. */
export const listBackgroundProcesses = (sessionId: SessionId): BackgroundProcessInfo[] => recordsOf(sessionId).map(toInfo)

/** The processes whose end the agent doesn't know about yet. */
export const unreportedBackgroundProcesses = (sessionId: SessionId): BackgroundProcessInfo[] =>
  recordsOf(sessionId)
    .filter(({ status, reported }) => status !== 'running' && !reported)
    .map(toInfo)

export function markBackgroundProcessesReported(
  sessionId: SessionId,
  ids: readonly string[],
  { isKeptBack = false }: { isKeptBack?: boolean } = {},
): void {
  for (const id of ids) {
    const record = processRecord(sessionId, id)
    if (record) Object.assign(record, { isKeptBack, reported: true })
  }
}

/** Moves processes to another session, which can then read and stop them under the same ids. */
export function handOverBackgroundProcesses(move: { from: SessionId; ids: readonly string[]; to: SessionId; toChatId: ChatId }): void {
  const source = recordsBySession.get(move.from)
  if (!source) return
  const chats = new Set([move.toChatId])
  for (const id of move.ids) {
    const record = source.get(id)
    if (!record) continue
    source.delete(id)
    chats.add(record.chatId)
    record.chatId = move.toChatId
    record.sessionId = move.to
    addRecord(record)
  }
  chats.forEach(publishChanged)
}

/** Remembers what a finished call started, so that `kill` can reach programs that it left running. */
export function rememberForegroundPrograms(sessionId: SessionId, handle: Pick<BackgroundRun, 'pids'>): void {
  const { ended } = handle.pids()
  if (!ended.size) return
  const known = foregroundPrograms.get(sessionId) ?? new Set()
  const newestLast = [...known.difference(ended), ...ended]
  foregroundPrograms.set(sessionId, new Set(newestLast.slice(-FOREGROUND_PROGRAMS_KEPT)))
}

/** The session's programs: one job for each background process, and one for everything that its finished calls started. */
export function sessionPrograms(sessionId: SessionId): Job[] {
  const background = recordsOf(sessionId).map(({ id, handle }) => ({ id, ...handle.pids() }))
  return [...background, { running: new Set(), ended: foregroundPrograms.get(sessionId) ?? new Set() }]
}

/** Increases with every change to the chat's processes. */
export const processesRevision = (chatId: ChatId): number => revisions.get(chatId) ?? 0

export function publishChanged(chatId: ChatId): void {
  revisions.set(chatId, processesRevision(chatId) + 1)
  publisher.publish('backgroundProcesses.changed', { id: chatId })
}

export function publishSettled({ chatId, sessionId, id, stoppedBy }: ProcessRecord, status: EndedStatus): void {
  publisher.publish('backgroundProcess.settled', { id: chatId, sessionId, processId: id, status, ...(stoppedBy && { stoppedBy }) })
}

/** Wakes up the reads that wait for a process. */
export function notify(record: ProcessRecord): void {
  for (const wake of record.waiters) wake()
}
