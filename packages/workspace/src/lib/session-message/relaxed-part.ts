/*
 * Checks stored message parts by their `type` and infers the matching TypeScript type from the
 * same schema. The union tries data parts, then the named kinds, then tool calls. The two prefixes
 * and the exact names can't overlap, so at most one of the three accepts a given part. All of them
 * require a `metadata` object.
 */
import { z } from 'zod'

/**
 * Two levels deep: `{ anthropic: { signature: 'x' } }` passes, but `{ anthropic: 'x' }` makes the
 * whole part invalid.
 */
const ProviderMetadataSchema = z.record(z.string(), z.record(z.string(), z.unknown()))
const common = { metadata: z.record(z.string(), z.unknown()) }
const fromProvider = { ...common, providerMetadata: ProviderMetadataSchema.optional() }

const DataPartSchema = z.object({
  ...common,
  type: z.templateLiteral(['data-', z.string()]),
  data: z.unknown(),
  id: z.string().optional(),
})

const NamedPartSchema = z.discriminatedUnion('type', [
  z.object({ ...fromProvider, type: z.literal('file'), mediaType: z.string(), url: z.string(), filename: z.string().optional() }),
  z.object({ ...fromProvider, type: z.literal('reasoning'), text: z.string(), state: z.enum(['streaming', 'done']).optional() }),
  z.object({
    ...fromProvider,
    type: z.literal('source-document'),
    sourceId: z.string(),
    mediaType: z.string(),
    title: z.string(),
    filename: z.string().optional(),
  }),
  z.object({ ...fromProvider, type: z.literal('source-url'), sourceId: z.string(), url: z.string(), title: z.string().optional() }),
  z.object({ ...common, type: z.literal('step-start') }),
  z.object({ ...fromProvider, type: z.literal('text'), text: z.string(), state: z.enum(['streaming', 'done']).optional() }),
])

/**
 * `state` is any string and isn't tied to the other fields, so a call in state `output-error`
 * passes without `errorText`. Text and reasoning, in contrast, accept only the two states listed
 * for them.
 */
const ToolPartSchema = z.object({
  ...common,
  type: z.templateLiteral(['tool-', z.string()]),
  toolCallId: z.string(),
  state: z.string(),
  input: z.unknown().optional(),
  output: z.unknown().optional(),
  errorText: z.string().optional(),
  preliminary: z.boolean().optional(),
  providerExecuted: z.boolean().optional(),
  approval: z.object({ id: z.string(), approved: z.boolean().optional(), reason: z.string().optional() }).optional(),
  title: z.string().optional(),
  callProviderMetadata: ProviderMetadataSchema.optional(),
  rawInput: z.unknown().optional(),
})

/**
 * The minimum that a stored part must fulfil: a known type with that type's fields. Metadata, data of notes and states of calls may be
 * anything. Unknown fields are removed.
 */
export const SessionMessageRelaxedPart = { Schema: z.union([DataPartSchema, NamedPartSchema, ToolPartSchema]) }
export type SessionMessageRelaxedPart = z.infer<typeof SessionMessageRelaxedPart.Schema>
