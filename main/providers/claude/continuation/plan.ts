import type { HistoryFrame } from '../driver/frames.ts'
import type { PromptMessage, ToolResultPart } from '../session/prompt.ts'

/** What a request adds to a running process's conversation. */
export type Continuation =
  | { type: 'turn'; messages: readonly PromptMessage[] }
  | { type: 'tool-results'; results: readonly ToolResultPart[]; followedBy: readonly PromptMessage[] }

/** Why a conversation can't be continued from its current state. */
export type Restart = { type: 'restart'; reason: string }

export type ColdStartTag = 'transcript' | 'restart' | 'no-record' | 'fork' | 'busy' | 'shape'
export type ColdStartReason = { tag: ColdStartTag; detail: string }

type LivePlan<Process> = { type: 'live'; process: Process; continuation: Continuation }
type ResumePlan = {
  type: 'resume'
  claudeSessionId: string
  at: string
  messages: readonly PromptMessage[]
  awaitingToolCallIds: readonly string[]
  /** Why the running process couldn't continue, if there was one. */
  restart?: string
}
type ForkPlan = { type: 'fork'; from: string; at: string; messages: readonly PromptMessage[] }
export type ColdPlan = { type: 'cold'; why: ColdStartReason }

/** Where a step starts. */
export type StepPlan<Process> = LivePlan<Process> | ResumePlan | ForkPlan | ColdPlan

/** A plan with what a resumed or forked conversation is told first. A fork without `frames` gets its messages as a single turn. */
export type FramedPlan<Process> =
  | LivePlan<Process>
  | (ResumePlan & { frames: readonly HistoryFrame[] })
  | (ForkPlan & { frames?: readonly HistoryFrame[] })
  | ColdPlan
