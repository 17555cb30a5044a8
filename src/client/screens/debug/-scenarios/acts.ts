import type { DataPartName, DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { MessageError, RecordedModel } from '@tesselwick/workspace/lib/session-message/message.ts'

/** A note in a scenario. The player adds it to a message. */
export type ScenarioNote = { [Name in DataPartName]: { type: `data-${Name}`; data: DataParts[Name] } }[DataPartName]

type Fields = Readonly<Record<string, unknown>>
/** One tool call, from its input to its result. */
export type CallAct = {
  kind: 'call'
  type: `tool-${string}`
  input: Fields
  /** The input so far, while the model is still writing it. */
  streamed?: Fields | undefined
} & ({ output: unknown; error?: undefined } | { error: string; output?: undefined })

/** What happens next in a scripted chat. Acts that add something to a reply start a new step for it. */
export type Act =
  /** Names the work to which the next calls belong. An empty title ends it. */
  | { kind: 'activity'; title: string }
  /** Calls that the model makes together, and that run one after the other. */
  | { kind: 'batch'; calls: readonly CallAct[] }
  | CallAct
  | { kind: 'context'; realRole: 'system' | 'user' | 'assistant'; text: string }
  | { kind: 'empty-step' }
  /** What the app observed during the last call. */
  | { kind: 'facts'; facts: Partial<DataParts['stepFacts']> }
  | { kind: 'fail'; error: MessageError; model?: RecordedModel }
  | { kind: 'max-steps'; maxStepCount: number }
  | { kind: 'notes'; parts: readonly ScenarioNote[] }
  | { kind: 'pause' }
  | { kind: 'prose'; text: string; chunkCount?: number }
  | { kind: 'reasoning'; text: string }
  | { kind: 'same-step'; acts: readonly Act[] }
  | { kind: 'stop' }
  | { kind: 'user'; text: string; parts?: readonly ScenarioNote[] }

export const note = <Name extends DataPartName>(name: Name, data: DataParts[Name]) => ({ type: `data-${name}`, data }) as ScenarioNote

/** A short description of a message's notes. */
export const describeParts = (parts: readonly ScenarioNote[]): string => parts.map(({ type }) => type.slice('data-'.length)).join(', ')
