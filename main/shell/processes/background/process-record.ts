import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { BackgroundRun, RunOutcome } from './background-run.ts'
import type { BoundedLogWriter } from './bounded-log-writer.ts'

type BackgroundProcessStatus =
  | 'running'
  /** Ended on its own, the second with a fault. */
  | 'exited'
  | 'failed'
  /** Somebody asked for its end. */
  | 'killed'
  /** It ran for as long as a background process may. */
  | 'expired'
  /** It was stopped, and may still be running. */
  | 'termination-uncertain'

export type EndedStatus = Exclude<BackgroundProcessStatus, 'running'>

/** The agent itself, the chat's agent for a task of it, or the person. */
export type ProcessStopper = 'agent' | 'conversation' | 'user'

export type ProcessRecord = {
  id: string
  chatId: ChatId
  sessionId: SessionId
  handle: BackgroundRun
  log: BoundedLogWriter
  logFilePath: string
  status: BackgroundProcessStatus
  exitCode?: number
  endedAt?: number
  ageTimer?: NodeJS.Timeout
  stopReason?: 'requested' | 'age'
  stoppedBy?: ProcessStopper
  /** The agent has been told of its end, or is not to be woken for it. */
  reported: boolean
  /** It ended after the turn was stopped, so that the agent was not woken for it. */
  isKeptBack?: boolean
  /** Wake the reads that wait for a change. */
  waiters: Set<() => void>
}

/** A background process as everybody else sees it. */
export type BackgroundProcessInfo = {
  id: string
  command: string
  explanation?: string
  status: BackgroundProcessStatus
  exitCode?: number
  stoppedBy?: ProcessStopper
  isKeptBack?: boolean
  startedAt: number
  durationMs: number
  /** Of its programs that run now. */
  pids: number[]
  /** Relative to the chat's work folder. */
  logFilePath: string
  logOmittedBytes: number
  logWriteError?: string
}

const MAX_SHOWN_COMMAND_LENGTH = 200

/** A command in one line, as far as it takes to know it again: with the files that it writes it can have thousands. */
export function shownCommand(command: string): string {
  const line = command.trim().replace(/\s*\n\s*/g, ' ')
  return line.length > MAX_SHOWN_COMMAND_LENGTH ? `${startOfText(line, MAX_SHOWN_COMMAND_LENGTH)}…` : line
}

export function toInfo(record: ProcessRecord): BackgroundProcessInfo {
  const { id, handle, status, exitCode, isKeptBack, stoppedBy, log, logFilePath } = record
  return {
    id,
    command: handle.command,
    ...(handle.explanation !== undefined && { explanation: handle.explanation }),
    status,
    ...(exitCode !== undefined && { exitCode }),
    ...(stoppedBy && { stoppedBy }),
    ...(isKeptBack && { isKeptBack }),
    startedAt: handle.startedAt,
    // The clock can have been put back.
    durationMs: Math.max(0, (record.endedAt ?? Date.now()) - handle.startedAt),
    pids: status === 'running' ? [...handle.pids().running] : [],
    logFilePath,
    logOmittedBytes: log.omittedBytes,
    ...(log.errorMessage && { logWriteError: log.errorMessage }),
  }
}

/** What an outcome makes of a process, or nothing where it changes nothing. */
export function nextStatus(
  { status, stopReason }: Pick<ProcessRecord, 'status' | 'stopReason'>,
  outcome: RunOutcome,
): EndedStatus | undefined {
  if (status !== 'running' && status !== 'termination-uncertain') return undefined
  if (outcome.kind === 'error' && !outcome.terminationConfirmed) return status === 'running' ? 'termination-uncertain' : undefined
  if (stopReason) return stopReason === 'age' ? 'expired' : 'killed'
  return outcome.kind === 'result' && outcome.result.exitCode === 0 ? 'exited' : 'failed'
}
