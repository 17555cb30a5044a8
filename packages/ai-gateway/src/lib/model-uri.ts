import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { TypedError } from './errors.ts'
import { generateModelName } from './model-name.ts'
import { AIProviderConfigIdSchema } from './provider-config.ts'
import { AIProviderTypeSchema } from './provider-type.ts'

const ParamsSchema = z.object({ provider: AIProviderTypeSchema, providerConfigId: AIProviderConfigIdSchema })
const CanonicalIdSchema = z.string().brand<'AIGatewayCanonicalId'>()
type AIGatewayModelParams = z.infer<typeof ParamsSchema>
type AIGatewayCanonicalId = z.infer<typeof CanonicalIdSchema>

type URIParts = { author: string; canonicalId: AIGatewayCanonicalId; pathPart: string; queryPart: string }
type ParsedURI = { author: string; canonicalId: AIGatewayCanonicalId; params: AIGatewayModelParams }
type ParseError = InstanceType<typeof TypedError.Parse>

function parseURIParts(uri: string): Result<URIParts, ParseError> {
  const [pathPart, queryPart] = uri.split('?')
  const [author, canonicalId] = pathPart.split('/')
  if (!queryPart || !author || !canonicalId) return fail(new TypedError.Parse(`Invalid model URI: ${uri}`))
  return ok({ author, canonicalId: CanonicalIdSchema.parse(canonicalId), pathPart, queryPart })
}

function parse(uri: string): Result<ParsedURI, ParseError> {
  const parts = parseURIParts(uri)
  if (!parts.ok) return parts
  const { author, canonicalId, queryPart } = parts.value
  const params = ParamsSchema.safeParse(Object.fromEntries(new URLSearchParams(queryPart)))
  if (!params.success) return fail(new TypedError.Parse(`Invalid parameters for model URI: ${uri}`, { cause: params.error }))
  return ok({ author, canonicalId, params: params.data })
}

const Schema = z
  .string()
  .refine((uri) => parse(uri).ok, 'Invalid AI Gateway model URI.')
  .brand<'AIGatewayModelURI'>()

/** The address by which a chat remembers its model: `<author>/<canonicalId>?provider=…&providerConfigId=…`. */
export type AIGatewayModelURI = z.infer<typeof Schema>

type Addressed = { author: string; canonicalId: string; params: AIGatewayModelParams }

/** Writes an address without validating it, because ids from providers may not fit the schema. */
function format({ author, canonicalId, params }: Addressed): string {
  const given = Object.entries(params).filter(([, value]) => value !== undefined)
  return `${author}/${canonicalId}?${new URLSearchParams(given).toString()}`
}

const fromModel = (model: Addressed) => Schema.parse(format(model))

export const AIGatewayModelURI = { CanonicalIdSchema, ParamsSchema, Schema, format, fromModel, parse, parseURIParts }

/**
 * Reads a model address; returns nothing if it is unreadable. Unlike `parse`, it keeps the whole id of a model whose id contains a slash
 * (`together/meta-llama/Llama-3.3-70B`), so two such models are never mistaken for one.
 */
export function readModelURI(uri: string) {
  const parsed = AIGatewayModelURI.parse(uri)
  if (!parsed.ok) return undefined
  const { author, params } = parsed.value
  const pathPart = uri.slice(0, uri.indexOf('?'))
  return { author, canonicalId: CanonicalIdSchema.parse(pathPart.slice(author.length + 1)), ...params }
}

export function modelNameFromURI(uri: string): string | null {
  const named = readModelURI(uri)
  return named ? generateModelName(named.canonicalId) : null
}
