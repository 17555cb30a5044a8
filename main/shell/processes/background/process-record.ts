import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { Call } from '../../../base/turns/call-context.ts'
import type { BackgroundRun, RunOutcome } from './background-run.ts'
import type { BoundedLogWriter } from './bounded-log-writer.ts'

type BackgroundProcessStatus =
  | 'running'
  /** It ended by itself. `failed` means with an error. */
  | 'exited'
  | 'failed'
  /** Somebody stopped it. */
  | 'killed'
  /** It reached the time limit for background processes. */
  | 'expired'
  /** It was stopped but may still be running. */
  | 'termination-uncertain'

export type EndedStatus = Exclude<BackgroundProcessStatus, 'running'>

/** The agent itself, the chat's agent for one of its tasks, or the person. */
export type ProcessStopper = 'agent' | 'conversation' | 'user'

export type ProcessRecord = {
  id: string
  chatId: ChatId
  sessionId: SessionId
  handle: BackgroundRun
  /** The call that started it. */
  call?: Call['changes']
  /** The journal of the turn in which an agent last took it back. */
  takenIn?: string | undefined
  log: BoundedLogWriter
  logFilePath: string
  status: BackgroundProcessStatus
  exitCode?: number
  endedAt?: number
  ageTimer?: NodeJS.Timeout
  stopReason?: 'requested' | 'age'
  stoppedBy?: ProcessStopper
  /** The agent knows about its end, or needn't be woken for it. */
  reported: boolean
  /** It ended after the turn was stopped, so the agent wasn't woken for it. */
  isKeptBack?: boolean
  /** Wake up the reads that wait for a change. */
  waiters: Set<() => void>
}

/** What others can see of a background process. */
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
  /** The ids of its running processes. */
  pids: number[]
  /** Relative to the chat's work folder. */
  logFilePath: string
  logOmittedBytes: number
  logWriteError?: string
}

const MAX_SHOWN_COMMAND_LENGTH = 200

/** A command shortened to one recognizable line. With files written inline, it can have thousands. */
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
    // The clock may have been set back.
    durationMs: Math.max(0, (record.endedAt ?? Date.now()) - handle.startedAt),
    pids: status === 'running' ? [...handle.pids().running] : [],
    logFilePath,
    logOmittedBytes: log.omittedBytes,
    ...(log.errorMessage && { logWriteError: log.errorMessage }),
  }
}

/** The status of a process after an outcome; undefined if it doesn't change. */
export function nextStatus(
  { status, stopReason }: Pick<ProcessRecord, 'status' | 'stopReason'>,
  outcome: RunOutcome,
): EndedStatus | undefined {
  if (status !== 'running' && status !== 'termination-uncertain') return undefined
  if (outcome.kind === 'error' && !outcome.terminationConfirmed) return status === 'running' ? 'termination-uncertain' : undefined
  if (stopReason) return stopReason === 'age' ? 'expired' : 'killed'
  return outcome.kind === 'result' && outcome.result.exitCode === 0 ? 'exited' : 'failed'
}
