import type { UIMessage } from 'ai'
import { z } from 'zod'
import { StoreId } from '../ids/store-id.ts'
import { EnvironmentSchema, ToldAppsSchema, ToldFolderSchema } from './data-parts/shared.ts'
import { SessionMessagePart, told } from './part.ts'

/** Together with the provider id `system`, marks a message that the app wrote without a model. */
export const SYNTHETIC_MODEL_ID = 'synthetic'

/** The version of the messages with which a session's history begins. Messages of an older version are written again. */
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
  /** Why a request was aborted: `timeout`, `unknown`, or who stopped it. */
  reason: z.string().optional(),
  /** The class of a provider's failure, such as `rate-limit` or `usage-limit`. */
  classification: z.string().optional(),
  cause: z.string().optional(),
  statusCode: z.number().optional(),
  responseBody: z.string().optional(),
  shouldRetry: z.boolean().optional(),
  /** How long the provider asked to wait before the next request, in milliseconds. */
  retryAfterMs: z.number().optional(),
  url: z.string().optional(),
  toolName: z.string().optional(),
})
export type MessageError = z.infer<typeof MessageErrorSchema>

/** The model's entry in the catalogue at the time of the request. */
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

/** A message's metadata. Fields from other builds are kept. */
const MessageMetadataSchema = z.looseObject({
  createdAt: z.date(),
  sessionId: StoreId.SessionSchema,

  // on replies
  providerId: told(z.string()),
  /** The type of the provider that got the request. */
  providerAsked: told(z.string()),
  modelId: told(z.string()),
  aiGatewayModel: told(RecordedModelSchema),
  /** The model that actually replied, if the provider named a different one. */
  modelIdServed: told(z.string()),
  aiGatewayModelServed: told(RecordedModelSchema),
  usage: told(UsageSchema),
  msToFirstChunk: told(z.number()),
  msToFinish: told(z.number()),
  completionTokensPerSecond: told(z.number()),
  /** The reason that the model gave, or `error`, `aborted` or `max-steps`. */
  finishReason: told(z.string()),
  finishedAt: told(z.date()),
  endedAt: told(z.date()),
  error: told(MessageErrorSchema),
  /** For a failed reply: when the turn will continue on its own. */
  retryAt: told(z.date()),
  /** Set while the provider has sent nothing for so long that the person should know. */
  silentSince: told(z.date()),
  synthetic: told(z.boolean()),
  /** Hashes of files that the provider refused. Later requests leave them out. */
  refusedMedia: told(z.array(z.string())),

  // on the person's messages
  fromDraft: told(z.string()),
  /** Set if the message arrived while a turn was running. */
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
/** The metadata fields that contain dates. Logs store them as text. */
export const MESSAGE_DATE_KEYS = ['createdAt', 'finishedAt', 'endedAt', 'retryAt', 'silentSince'] as const

/** A message as saved in a log. Its parts have records of their own. */
const Schema = z.object({
  id: StoreId.MessageSchema,
  role: z.enum(['user', 'assistant', 'session-context']),
  metadata: MessageMetadataSchema,
})
export type SessionMessageRecord = z.infer<typeof Schema>

/** One message of a session. Messages are sorted by id, and so are the parts of each. */
export type SessionMessage = SessionMessageRecord & { parts: SessionMessagePart[] }

export const SessionMessage = {
  Schema,
  /** Converts messages to the form that the model client needs for a request. Returns exactly one for each message. */
  toUIMessages: (messages: readonly SessionMessage[]): UIMessage[] =>
    messages.map(({ id, metadata, parts, role }) => ({
      id,
      role: role === 'session-context' ? (metadata.realRole ?? 'system') : role,
      parts: parts.map((part) => SessionMessagePart.toUIPart(part) as UIMessage['parts'][number]),
    })),
}
