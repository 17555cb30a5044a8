import { z } from 'zod'
import { StoreId } from '../ids/store-id.ts'
import { SessionMessageDataPart, type DataPartName, type DataParts } from './data-parts/catalogue.ts'
import { SessionMessageRelaxedPart } from './relaxed-part.ts'

/**
 * An optional field that counts as missing if another build wrote it in an unknown form. Otherwise such a field would make the whole
 * message unreadable, and with it entire chats of earlier versions.
 */
export const told = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)

/** The metadata that every part has. Parts are always identified by their id. */
const PartMetadataSchema = z.looseObject({
  id: StoreId.PartSchema,
  createdAt: z.date(),
  messageId: StoreId.MessageSchema,
  sessionId: StoreId.SessionSchema,
  /** When a call began to run. */
  startedAt: told(z.date()),
  /** When the part was complete: the call, the text or the thought ended. */
  endedAt: told(z.date()),
  /** Set if the chat's agent stopped this call in one of its tasks. */
  stoppedBy: told(z.literal('agent')),
})
export type PartMetadata = z.infer<typeof PartMetadataSchema>
/** The metadata fields that contain dates. Logs store them as text. */
export const PART_DATE_KEYS = ['createdAt', 'startedAt', 'endedAt'] as const

export type ProviderMetadata = Record<string, Record<string, unknown>>
type Stored = { metadata: PartMetadata }
type FromProvider = Stored & { providerMetadata?: ProviderMetadata }

/** Text by the person or the model, either complete or still streaming. */
export type TextPart = FromProvider & { type: 'text'; text: string; state?: 'streaming' | 'done' }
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
/** Marks the beginning of a step. */
export type StepStartPart = Stored & { type: 'step-start' }

/**
 * `input-streaming`: the model is still writing the input.
 * `input-available`: waiting to run, or running if `startedAt` is set.
 * `output-available`: finished, or still running if `preliminary` is set.
 * `output-error`: failed or stopped.
 * Records from other builds may contain other states.
 */
type ToolPartState = 'input-streaming' | 'input-available' | 'output-available' | 'output-error'

/** A call of a tool. The tool's own schemas validate its input and output. */
export type ToolPart<Name extends string = string> = Stored & {
  type: `tool-${Name}`
  toolCallId: string
  state: ToolPartState
  input?: unknown
  output?: unknown
  errorText?: string
  preliminary?: boolean
  providerExecuted?: boolean
  approval?: { id: string; approved?: boolean; reason?: string }
  title?: string
  callProviderMetadata?: ProviderMetadata
}

/** A note by the app. `DataPart<'memory'>` is the kind with that name. */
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
  /**
   * Converts a stored part for readers. Validates notes according to their name, and puts the input of a failed call in its usual place.
   */
  FromStorageSchema,
  /** Like `FromStorageSchema`, for lines of a log. Also refuses parts whose metadata doesn't name their message. */
  RecordSchema: SessionMessageRelaxedPart.Schema.transform((part, context) => {
    const metadata = PartMetadataSchema.safeParse(part.metadata)
    if (metadata.success) return coerced({ ...part, metadata: metadata.data })
    context.addIssue('The part does not say which message it belongs to')
    return z.NEVER
  }),
  /** For parts that have already been converted. */
  CoercedSchema: SessionMessageRelaxedPart.Schema,
  /** Throws if the value isn't a part. */
  coerce: (value: unknown): SessionMessagePart => FromStorageSchema.parse(value),
  toUIPart: (part: SessionMessagePart): UIPart => {
    const { metadata: _, ...rest } = part
    return rest
  },
}

// The relaxed schema allows any metadata and any state of a call. The cast is safe, because only this app writes them, and readers ignore
// unknown states.
function coerced(part: SessionMessageRelaxedPart): SessionMessagePart {
  if (isOfKind(part, 'data-')) return coerceDataPart(part) as SessionMessagePart
  return (isOfKind(part, 'tool-') ? foldRawInput(part) : part) as SessionMessagePart
}

type Relaxed<Prefix extends string> = Extract<SessionMessageRelaxedPart, { type: `${Prefix}${string}` }>
function isOfKind<Prefix extends 'data-' | 'tool-'>(part: SessionMessageRelaxedPart, prefix: Prefix): part is Relaxed<Prefix> {
  return part.type.startsWith(prefix)
}

/** Notes that are damaged or come from a newer build are replaced by `data-unknown`, so that they keep their place in the message. */
function coerceDataPart(part: Relaxed<'data-'>) {
  const payload = SessionMessageDataPart.parseDataPayload(part.type.slice('data-'.length), part.data)
  if (payload.ok) return { ...part, data: payload.value }
  return { ...part, type: 'data-unknown', data: { originalType: part.type, reason: payload.reason } }
}

/** If the model's input couldn't be parsed, it is stored in `rawInput`. Moves it to `input`, where readers expect it. */
function foldRawInput({ rawInput, ...part }: Relaxed<'tool-'>) {
  return part.input === undefined && rawInput !== undefined ? { ...part, input: rawInput } : part
}
