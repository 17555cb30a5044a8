import { longDuration } from '@tesselwick/shared/duration-words.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { forgetCommandsEndedByQuit } from './ended-by-quit.ts'
import { killBackgroundProcess, stopRecord, type KilledProcess } from './background-processes.ts'
import { endProgramsOfSession } from '../left/end-left-programs.ts'
import { shownCommand, toInfo, type BackgroundProcessInfo, type ProcessStopper } from './process-record.ts'
import { allRecords, forgetForegroundPrograms, forgetRecords, listBackgroundProcesses, publishChanged, recordsOf } from './registry.ts'

// Acts on all processes of a session or a chat together.

const stopsUnderWay = new Map<SessionId, Promise<void>>()
const cleanupBySession = new Map<SessionId, Promise<void>>()

/** Stops all running processes of the session, or only the named one. Returns the earlier state of each, and the result. */
export async function stopRunningProcesses(options: {
  by: ProcessStopper
  sessionId: SessionId
  id?: string
}): Promise<{ process: BackgroundProcessInfo; killed: KilledProcess | undefined }[]> {
  const { by, sessionId, id } = options
  const running = runningOf(sessionId).filter((record) => id === undefined || record.id === id)
  const stops = Promise.all(
    running.map(async (record) => ({ process: toInfo(record), killed: await killBackgroundProcess({ by, id: record.id, sessionId }) })),
  )
  const underWay: Promise<void> = Promise.allSettled([stopsUnderWay.get(sessionId), stops]).then(() => {
    if (stopsUnderWay.get(sessionId) === underWay) stopsUnderWay.delete(sessionId)
  })
  stopsUnderWay.set(sessionId, underWay)
  return stops
}

/** Settles once all stops that have begun for the session are finished. */
export const processStopsSettled = async (sessionId: SessionId): Promise<void> => stopsUnderWay.get(sessionId)

/** Ends everything that a session started and that nothing will read again. Rejects if something may still be running. */
export function killSessionBackgroundProcesses(sessionId: SessionId): Promise<void> {
  const underWay = cleanupBySession.get(sessionId)
  if (underWay) return underWay
  const cleanup = cleanUp(sessionId).finally(() => cleanupBySession.delete(sessionId))
  cleanupBySession.set(sessionId, cleanup)
  return cleanup
}

async function cleanUp(sessionId: SessionId) {
  const hasRunPrograms = forgetForegroundPrograms(sessionId) || recordsOf(sessionId).length > 0
  await stopRecords(sessionId)
  // Do this last: background processes are stopped through their records.
  if (hasRunPrograms) await endProgramsOfSession(sessionId)
}

async function stopRecords(sessionId: SessionId) {
  if (!recordsOf(sessionId).length) return
  // Repeat, because a call that is just ending can still add a process meanwhile.
  for (let running = runningOf(sessionId); running.length; running = runningOf(sessionId)) {
    const stopped = await Promise.all(running.map((record) => stopRecord(record, { by: 'user' })))
    if (stopped.includes(false)) throw new Error(`Could not confirm that every background process for session ${sessionId} stopped.`)
  }
  const chats = new Set(recordsOf(sessionId).map(({ chatId }) => chatId))
  forgetRecords(sessionId)
  chats.forEach(publishChanged)
}

const runningOf = (sessionId: SessionId) => recordsOf(sessionId).filter(({ status }) => status === 'running')

/**
 * Ends what the chat and its tasks left running. Rejects if something may still be running. Programs left by finished commands are known
 * only by session, so pass the chat's sessions.
 */
export async function killChatBackgroundProcesses(chatId: ChatId, sessions: readonly SessionId[] = []): Promise<void> {
  forgetCommandsEndedByQuit(chatId)
  const all = new Set([...sessions, ...recordsOfChat(chatId).map(({ sessionId }) => sessionId)])
  const ended = await Promise.allSettled([...all].map(killSessionBackgroundProcesses))
  const failed = ended.find((end) => end.status === 'rejected')
  if (failed) throw failed.reason
}

const recordsOfChat = (chatId: ChatId) => allRecords().filter((record) => record.chatId === chatId)

export type ChatBackgroundProcess = BackgroundProcessInfo & { sessionId: SessionId }

/** The background processes of a chat and its tasks. */
export const listChatBackgroundProcesses = (chatId: ChatId): ChatBackgroundProcess[] =>
  recordsOfChat(chatId).map((record) => ({ ...toInfo(record), sessionId: record.sessionId }))

type LeftRunning = { id: string; command: string; runningForMs: number }

export const leftRunning = (sessionId: SessionId): LeftRunning[] =>
  listBackgroundProcesses(sessionId)
    .filter(({ status }) => status === 'running')
    .map(({ id, command, durationMs }) => ({ id, command, runningForMs: durationMs }))

export const describeLeftRunning = ({ id, command, runningForMs }: LeftRunning): string =>
  `${id} (\`${shownCommand(command)}\`, running for ${longDuration(Math.max(1000, runningForMs))})`
