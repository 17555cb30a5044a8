import type { MessageId, SessionId } from '../../ids/store-id.ts'
import type { StepFacts } from '../../session-message/data-parts/turn-notes.ts'
import type { MessageError } from '../../session-message/message.ts'
import type { DataPart, SourceDocumentPart, SourceUrlPart, TextPart, ToolPart } from '../../session-message/part.ts'
import type { ErrorOutcome } from '../error-outcome.ts'
import type { StepPart } from '../step-part.ts'
import type { TranscriptMessage } from '../transcript-message.ts'
import type { TurnOpener } from './opener.ts'

/** A step with what the system saw its call do. */
export type TurnStep = StepPart & { facts?: StepFacts }

/** A run of the agent's calls and thoughts. Its id is that of its first step's part. */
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
  /** It holds calls that never came to an end, because the request they belong to broke off. */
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
  /** The message that brought work to a task that was there; missing for a task that was started. */
  from?: MessageId
  name?: string
  startedAt: Date
}

/** A card that the person answers. */
type AskRow = { kind: 'ask'; id: string; part: ToolPart; isOpen: boolean }
type TextRow = { kind: 'text'; id: string; part: TextPart }
type NoteRow = { kind: 'note'; id: string; part: DataPart }
/** A failed reply; its id is the message's. */
type ErrorRow = { kind: 'error'; id: string } & ErrorOutcome
export type TurnRow = ActivityRow | AskRow | ErrorRow | NoteRow | TaskRow | TextRow

/** A provider that did not take the last request, and is asked again: at `until`, or now. */
export type ProviderWait = { error: MessageError; provider?: string; providerName?: string; until?: Date }

/** What a turn under way is doing. `thought`: the words of the thought that is going on. */
export type TurnLive =
  | { kind: 'activity'; activityId: string; thought?: string }
  | { kind: 'writing' }
  | { kind: 'thinking'; since: Date; thought?: string; waitsFor?: ProviderWait }

export type TurnPhase = 'working' | 'interrupted' | 'done'

/** What the person asked, and all that came of it. Made from the messages each time, and never stored. */
export type Turn = {
  /** The id of its first message. */
  id: string
  startedAt: Date
  endedAt?: Date
  phase: TurnPhase
  /** Missing for a turn that news began. */
  opener?: TurnOpener
  rows: TurnRow[]
  replies: TranscriptMessage[]
  sources: (SourceDocumentPart | SourceUrlPart)[]
  apps: string[]
  sites: string[]
  /** The rows that the Worked row stands for, and the one where its line stands. */
  foldedRowIds: ReadonlySet<string>
  foldLineAt?: string
  /** It comes from another session, such as the conversation that a task was started from. */
  inherited: boolean
  live?: TurnLive
  ratingCard?: DataPart<'ratingCard'>
  branchedFrom?: DataPart<'branchedFrom'>
  /** The work in one line. */
  summary?: string
  workedMs: number
}
