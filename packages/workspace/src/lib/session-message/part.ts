import { z } from 'zod'
import { StoreId } from '../ids/store-id.ts'
import { SessionMessageDataPart, type DataPartName, type DataParts } from './data-parts/catalogue.ts'
import { SessionMessageRelaxedPart } from './relaxed-part.ts'

/**
 * What other builds told of a message or a part in a form that this one doesn't know counts as not told. For that alone the words
 * themselves, and with them a whole chat of an earlier version, must not be lost.
 */
export const told = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)

/** Carried by every part, which is matched by its id everywhere. */
const PartMetadataSchema = z.looseObject({
  id: StoreId.PartSchema,
  createdAt: z.date(),
  messageId: StoreId.MessageSchema,
  sessionId: StoreId.SessionSchema,
  /** When a call began to run. */
  startedAt: told(z.date()),
  /** When the part settled: a call ended, words or thinking stopped. */
  endedAt: told(z.date()),
  /** Set on a call that the conversation stopped in its task. */
  stoppedBy: told(z.literal('agent')),
})
export type PartMetadata = z.infer<typeof PartMetadataSchema>
/** The times in a part's metadata; a log keeps them as text. */
export const PART_DATE_KEYS = ['createdAt', 'startedAt', 'endedAt'] as const

export type ProviderMetadata = Record<string, Record<string, unknown>>
type Stored = { metadata: PartMetadata }
type FromProvider = Stored & { providerMetadata?: ProviderMetadata }

/** A settled or streaming run of words. */
export type TextPart = FromProvider & { type: 'text'; text: string; state?: 'streaming' | 'done' }
/** The model's thinking. */
export type ReasoningPart = FromProvider & { type: 'reasoning'; text: string; state?: 'streaming' | 'done' }
export type SourceUrlPart = FromProvider & { type: 'source-url'; sourceId: string; url: string; title?: string }
export type SourceDocumentPart = FromProvider & {
  type: 'source-document'
  sourceId: string
  mediaType: string
  title: string
  filename?: string
}
type FilePart = FromProvider & { type: 'file'; mediaType: string; url: string; filename?: string }
/** Marks where a step of the model begins. */
export type StepStartPart = Stored & { type: 'step-start' }

/**
 * `input-streaming`: the model still writes the input. `input-available`: queued, or running once
 * `startedAt` is set. `output-available`: returned, or still running while `preliminary`.
 * `output-error`: failed or stopped. A record may hold another state, which is none of these.
 */
type ToolPartState = 'input-streaming' | 'input-available' | 'output-available' | 'output-error'

/** One call of a tool by the model. Its input and output are parsed by the tool's own schemas. */
export type ToolPart<Name extends string = string> = Stored & {
  type: `tool-${Name}`
  toolCallId: string
  state: ToolPartState
  input?: unknown
  output?: unknown
  errorText?: string
  preliminary?: boolean
  /** Set on a call that the provider ran itself. */
  providerExecuted?: boolean
  approval?: { id: string; approved?: boolean; reason?: string }
  title?: string
  callProviderMetadata?: ProviderMetadata
}

/** A note of the app; `DataPart<'memory'>` is the one of that name. */
export type DataPart<Name extends DataPartName = DataPartName> = {
  [Each in Name]: Stored & { type: `data-${Each}`; data: DataParts[Each]; id?: string }
}[Name]

export type SessionMessagePart =
  | DataPart
  | FilePart
  | ReasoningPart
  | SourceDocumentPart
  | SourceUrlPart
  | StepStartPart
  | TextPart
  | ToolPart

/** A part without its metadata, as the model client takes it. */
type UIPart = SessionMessagePart extends infer Part ? (Part extends unknown ? Omit<Part, 'metadata'> : never) : never

const FromStorageSchema = SessionMessageRelaxedPart.Schema.transform(coerced)

export const SessionMessagePart = {
  /** A stored part as readers get it: notes checked by their name, a failed call's input in its place. */
  FromStorageSchema,
  /** The same, for a line of a log: also refuses a part whose metadata does not say what it belongs to. */
  RecordSchema: SessionMessageRelaxedPart.Schema.transform((part, context) => {
    const metadata = PartMetadataSchema.safeParse(part.metadata)
    if (metadata.success) return coerced({ ...part, metadata: metadata.data })
    context.addIssue('The part does not say which message it belongs to')
    return z.NEVER
  }),
  /** For a part that was coerced before. */
  CoercedSchema: SessionMessageRelaxedPart.Schema,
  /** Throws for a value that is no part. */
  coerce: (value: unknown): SessionMessagePart => FromStorageSchema.parse(value),
  toUIPart: (part: SessionMessagePart): UIPart => {
    const { metadata: _, ...rest } = part
    return rest
  },
}

// The relaxed form is wider than the part's type in its metadata and a call's state. Both are written
// by this app alone, and readers treat a state that they do not know as none of theirs.
function coerced(part: SessionMessageRelaxedPart): SessionMessagePart {
  if (isOfKind(part, 'data-')) return coerceDataPart(part) as SessionMessagePart
  return (isOfKind(part, 'tool-') ? foldRawInput(part) : part) as SessionMessagePart
}

type Relaxed<Prefix extends string> = Extract<SessionMessageRelaxedPart, { type: `${Prefix}${string}` }>
function isOfKind<Prefix extends 'data-' | 'tool-'>(part: SessionMessageRelaxedPart, prefix: Prefix): part is Relaxed<Prefix> {
  return part.type.startsWith(prefix)
}

/** A note of a newer build, or a damaged one, keeps its place in the message as `data-unknown`. */
function coerceDataPart(part: Relaxed<'data-'>) {
  const payload = SessionMessageDataPart.parseDataPayload(part.type.slice('data-'.length), part.data)
  if (payload.ok) return { ...part, data: payload.value }
  return { ...part, type: 'data-unknown', data: { originalType: part.type, reason: payload.reason } }
}

/** The model's input of a call that could not be parsed is kept aside; readers look for it in `input`. */
function foldRawInput({ rawInput, ...part }: Relaxed<'tool-'>) {
  return part.input === undefined && rawInput !== undefined ? { ...part, input: rawInput } : part
}
