import type { UIMessage } from 'ai'
import { z } from 'zod'
import { StoreId } from '../ids/store-id.ts'
import { EnvironmentSchema, ToldAppsSchema, ToldFolderSchema } from './data-parts/shared.ts'
import { SessionMessagePart, told } from './part.ts'

/** With the provider id `system`: a message that the app wrote without a model. */
export const SYNTHETIC_MODEL_ID = 'synthetic'

/** The shape of the messages that a session's history begins with; older ones are written again. */
export const CONTEXT_VERSION = 45

const tokens = told(z.number())
const UsageSchema = z.looseObject({
  inputTokens: tokens,
  inputTokenDetails: z.looseObject({ cacheReadTokens: tokens, cacheWriteTokens: tokens, noCacheTokens: tokens }).optional(),
  outputTokens: tokens,
  outputTokenDetails: z.looseObject({ reasoningTokens: tokens, textTokens: tokens }).optional(),
  totalTokens: tokens,
})

/** Why a reply failed. `kind` says which of the other fields are there. */
const MessageErrorSchema = z.looseObject({
  kind: z
    .enum(['aborted', 'api-call', 'api-key', 'disk-full', 'invalid-tool-input', 'no-such-tool', 'repetition', 'unknown'])
    .catch('unknown'),
  message: z.string(),
  /** What ended an aborted request: `timeout`, `unknown`, or who stopped it. */
  reason: z.string().optional(),
  /** The class of a provider's failure, such as `rate-limit` or `usage-limit`. */
  classification: z.string().optional(),
  cause: z.string().optional(),
  statusCode: z.number().optional(),
  responseBody: z.string().optional(),
  shouldRetry: z.boolean().optional(),
  /** How long the provider asked to be left alone, in milliseconds. */
  retryAfterMs: z.number().optional(),
  url: z.string().optional(),
  toolName: z.string().optional(),
})
export type MessageError = z.infer<typeof MessageErrorSchema>

/** The catalogue's entry of a model, as it stood when a message asked it. */
const RecordedModelSchema = z.looseObject({
  uri: z.string(),
  canonicalId: z.string().optional(),
  providerId: z.string().optional(),
  name: z.string().optional(),
  providerName: z.string().optional(),
  contextLength: z.number().optional(),
  params: z.looseObject({ provider: z.string(), providerConfigId: z.string().optional() }).optional(),
})
export type RecordedModel = z.infer<typeof RecordedModelSchema>

/** What is known of a message besides its parts. Keys of other builds are kept. */
const MessageMetadataSchema = z.looseObject({
  createdAt: z.date(),
  sessionId: StoreId.SessionSchema,

  // on replies
  providerId: told(z.string()),
  /** The provider type that was asked. */
  providerAsked: told(z.string()),
  modelId: told(z.string()),
  aiGatewayModel: told(RecordedModelSchema),
  /** The model that answered, when the provider named another than the one asked. */
  modelIdServed: told(z.string()),
  aiGatewayModelServed: told(RecordedModelSchema),
  usage: told(UsageSchema),
  msToFirstChunk: told(z.number()),
  msToFinish: told(z.number()),
  completionTokensPerSecond: told(z.number()),
  /** The model's own reason, or `error`, `aborted` or `max-steps`. */
  finishReason: told(z.string()),
  finishedAt: told(z.date()),
  endedAt: told(z.date()),
  error: told(MessageErrorSchema),
  /** On a failed reply: when the turn goes on by itself. */
  retryAt: told(z.date()),
  synthetic: told(z.boolean()),
  /** Digests of the media that the provider refused; later requests leave them out. */
  refusedMedia: told(z.array(z.string())),

  // on the person's messages
  fromDraft: told(z.string()),
  /** Set when the message reached a session that was in the middle of a turn. */
  joinedMidTurn: told(z.boolean()),

  // on the messages that a session's history begins with
  realRole: told(z.enum(['system', 'user', 'assistant'])),
  agentName: told(z.string()),
  contextVersion: told(z.number()),
  environment: told(EnvironmentSchema),
  folders: told(z.array(ToldFolderSchema).nullable()),
  apps: told(ToldAppsSchema.nullable()),
  skills: told(z.record(z.string(), z.string()).nullable()),
})
export type MessageMetadata = z.infer<typeof MessageMetadataSchema>
/** The times in a message's metadata; a log keeps them as text. */
export const MESSAGE_DATE_KEYS = ['createdAt', 'finishedAt', 'endedAt', 'retryAt'] as const

/** A message as a log records it: its parts are records of their own. */
const Schema = z.object({
  id: StoreId.MessageSchema,
  role: z.enum(['user', 'assistant', 'session-context']),
  metadata: MessageMetadataSchema,
})
export type SessionMessageRecord = z.infer<typeof Schema>

/** One message of a session. Messages are ordered by their ids, and so are the parts of each. */
export type SessionMessage = SessionMessageRecord & { parts: SessionMessagePart[] }

export const SessionMessage = {
  Schema,
  /** The form that the model client converts into a request, one for each message. */
  toUIMessages: (messages: readonly SessionMessage[]): UIMessage[] =>
    messages.map(({ id, metadata, parts, role }) => ({
      id,
      role: role === 'session-context' ? (metadata.realRole ?? 'system') : role,
      parts: parts.map((part) => SessionMessagePart.toUIPart(part) as UIMessage['parts'][number]),
    })),
}
