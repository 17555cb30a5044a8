import type { DataPartName, DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { MessageError, RecordedModel } from '@tesselwick/workspace/lib/session-message/message.ts'

/** A note as a scenario writes it; the player places it in a message. */
export type NoteGiven = { [Name in DataPartName]: { type: `data-${Name}`; data: DataParts[Name] } }[DataPartName]

type Fields = Readonly<Record<string, unknown>>
/** One call of a tool, from what the model writes to what comes back. */
export type CallAct = {
  kind: 'call'
  type: `tool-${string}`
  input: Fields
  /** The input so far, while the model still writes it. */
  streamed?: Fields | undefined
} & ({ output: unknown; error?: undefined } | { error: string; output?: undefined })

/** What happens next in a chat that never ran. Acts that put something into a reply begin a step of their own for it. */
export type Act =
  /** Names the work that the calls after it belong to; an empty title ends it. */
  | { kind: 'activity'; title: string }
  /** Calls that the model makes at once, and that run one after the other. */
  | { kind: 'batch'; calls: readonly CallAct[] }
  | CallAct
  | { kind: 'context'; realRole: 'system' | 'user' | 'assistant'; text: string }
  | { kind: 'empty-step' }
  /** What the system saw the last call do. */
  | { kind: 'facts'; facts: Partial<DataParts['stepFacts']> }
  | { kind: 'fail'; error: MessageError; model?: RecordedModel }
  | { kind: 'max-steps'; maxStepCount: number }
  | { kind: 'notes'; parts: readonly NoteGiven[] }
  | { kind: 'pause' }
  | { kind: 'prose'; text: string; chunkCount?: number }
  | { kind: 'reasoning'; text: string }
  | { kind: 'same-step'; acts: readonly Act[] }
  | { kind: 'stop' }
  | { kind: 'user'; text: string; parts?: readonly NoteGiven[] }

export const note = <Name extends DataPartName>(name: Name, data: DataParts[Name]) => ({ type: `data-${name}`, data }) as NoteGiven

/** The notes of a message in a few words. */
export const describeParts = (parts: readonly NoteGiven[]): string => parts.map(({ type }) => type.slice('data-'.length)).join(', ')
