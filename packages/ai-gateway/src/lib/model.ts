import { z } from 'zod'
import { AIGatewayModelURI } from './model-uri.ts'

const MODEL_FEATURES = ['inputText', 'inputImage', 'inputFile', 'inputAudio', 'inputVideo', 'outputText', 'tools'] as const
export type ModelFeature = (typeof MODEL_FEATURES)[number]

const MODEL_TAGS_IN_USE = ['new', 'recommended', 'default', 'legacy', 'coding', 'exacto'] as const
export type ModelTag = (typeof MODEL_TAGS_IN_USE)[number]

/** Entries are stored with messages and in caches. Words written by a newer build are dropped instead of failing the whole entry. */
function knownWords<Word extends string>(known: readonly Word[]) {
  return z.array(z.string()).transform((words) => words.filter((word): word is Word => (known as readonly string[]).includes(word)))
}

const { CanonicalIdSchema } = AIGatewayModelURI
const ProviderIdSchema = z.string().brand<'AIGatewayProviderId'>()

const Schema = z.object({
  /** The model's maker. */
  author: z.string(),
  /** The model's id, whichever provider serves it. */
  canonicalId: CanonicalIdSchema,
  /** The id to use in calls to the provider's API. */
  providerId: ProviderIdSchema,
  /** May have spaces around it. */
  name: z.string(),
  providerName: z.string(),
  params: AIGatewayModelURI.ParamsSchema,
  uri: AIGatewayModelURI.Schema,
  features: knownWords(MODEL_FEATURES),
  tags: knownWords(MODEL_TAGS_IN_USE),
  /** The most tokens that the model can read. */
  contextLength: z.number().optional(),
  reasoning: z
    .object({
      defaultEffort: z.string().optional(),
      efforts: z.array(z.string()),
      enabledByDefault: z.boolean(),
      mandatory: z.boolean(),
    })
    .optional(),
  /** A date whose text sorts by time. */
  releasedAt: z.string().optional(),
  /** Dollars per million tokens. */
  pricing: z.object({ input: z.number(), output: z.number(), higherPriceFromPromptTokens: z.number().optional() }).optional(),
  family: z.string().optional(),
  maker: z.string().optional(),
  note: z.string().optional(),
  restricted: z.object({ message: z.string(), reason: z.string() }).optional(),
  /** The model that an alias stands for right now. */
  sourceModelId: z.string().optional(),
  /** The listed model that replaced this one. */
  replacedBy: CanonicalIdSchema.optional(),
})

/** One model as one connection offers it: an entry of the catalog. */
export type AIGatewayModel = z.infer<typeof Schema>
export const AIGatewayModel = { CanonicalIdSchema, ProviderIdSchema, Schema }
