import type { MessageId, SessionId } from '../../ids/store-id.ts'
import type { StepFacts } from '../../session-message/data-parts/turn-notes.ts'
import type { MessageError } from '../../session-message/message.ts'
import type { DataPart, SourceDocumentPart, SourceUrlPart, TextPart, ToolPart } from '../../session-message/part.ts'
import type { ErrorOutcome } from '../error-outcome.ts'
import type { StepPart } from '../step-part.ts'
import type { TranscriptMessage } from '../transcript-message.ts'
import type { TurnOpener } from './opener.ts'

/** A step with the facts about its call. */
export type TurnStep = StepPart & { facts?: StepFacts }

/** Consecutive calls and thoughts of the agent. Its id is that of its first step's part. */
export type ActivityRow = {
  kind: 'activity'
  id: string
  /** The agent's own name for the work. */
  title?: string
  steps: TurnStep[]
  apps: string[]
  sites: string[]
  counts: { count: number; label: string }[]
  endedAt?: Date
  /** Some of its calls never ended, because their request was interrupted. */
  isDeadEnd?: true
}

/** A task that the work started, or sent work to. */
export type TaskRow = {
  kind: 'task'
  id: string
  /** The id of the step that did it. */
  step: string
  /** Missing until the call has made the task. */
  sessionId?: SessionId
  /** The message that was sent to an existing task. Missing if the task was started here. */
  from?: MessageId
  name?: string
  startedAt: Date
}

/** A card that the person answers. */
type AskRow = { kind: 'ask'; id: string; part: ToolPart; isOpen: boolean }
export type TextRow = { kind: 'text'; id: string; part: TextPart }
type NoteRow = { kind: 'note'; id: string; part: DataPart }
/** A failed reply. The id is that of the message. */
type ErrorRow = { kind: 'error'; id: string } & ErrorOutcome
export type TurnRow = ActivityRow | AskRow | ErrorRow | NoteRow | TaskRow | TextRow

/**
 * A provider refused the last request. The next attempt is made at `until`, or is already under way if that is missing. Without an `error`,
 * the provider has the request but has sent nothing for a while.
 */
export type ProviderWait = { error?: MessageError; provider?: string; providerName?: string; until?: Date }

/** What a running turn is doing. `thought` is the text of the current thought. */
export type TurnLive =
  | { kind: 'activity'; activityId: string; thought?: string }
  | { kind: 'writing' }
  | { kind: 'thinking'; since: Date; thought?: string; waitsFor?: ProviderWait }

export type TurnPhase = 'working' | 'interrupted' | 'done'

/** A message from the person and everything that followed from it. Made from the messages each time and never stored. */
export type Turn = {
  /** The id of the turn's first message. */
  id: string
  startedAt: Date
  endedAt?: Date
  phase: TurnPhase
  /** Missing if news started the turn. */
  opener?: TurnOpener
  rows: TurnRow[]
  replies: TranscriptMessage[]
  sources: (SourceDocumentPart | SourceUrlPart)[]
  apps: string[]
  sites: string[]
  /** The rows that the Worked row replaces. `foldLineAt` is the position of its line. */
  foldedRowIds: ReadonlySet<string>
  foldLineAt?: string
  /** The turn belongs to another session, such as the chat that started this task. */
  inherited: boolean
  live?: TurnLive
  /** Who or what interrupted the turn. Missing if its last reply is unfinished for another reason. */
  stop?: string
  ratingCard?: DataPart<'ratingCard'>
  branchedFrom?: DataPart<'branchedFrom'>
  /** A summary of the work in one line. */
  summary?: string
  workedMs: number
}
