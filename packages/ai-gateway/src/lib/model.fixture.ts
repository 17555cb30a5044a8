/*
 * Builds complete catalog entries from little more than an id, so that tests state only what
 * matters to them. Entries pass through the real schemas, so an invalid one throws here and not
 * later in the test.
 */
import { AIGatewayModel } from './model.ts'
import { AIGatewayModelURI } from './model-uri.ts'
import type { AIProviderType } from './provider-type.ts'

type Given = Partial<Pick<AIGatewayModel, 'author' | 'restricted' | 'tags'>> & {
  config?: string
  provider?: AIProviderType
  providerId?: string
}

/** A catalog entry for tests. The rest follows from the id. */
export function listedModel(
  id: string,
  { config = 'config-1', provider = 'openai', providerId = id, ...fields }: Given = {},
): AIGatewayModel {
  const params = { provider, providerConfigId: config }
  const author = fields.author ?? 'maker'
  // Writing the address needs parameters that have passed their schema.
  const parsed = AIGatewayModelURI.ParamsSchema.parse(params)
  // The given fields are spread last, so given tags replace the empty list.
  return AIGatewayModel.Schema.parse({
    author,
    canonicalId: id,
    providerId,
    name: id,
    providerName: provider,
    params,
    uri: AIGatewayModelURI.fromModel({ author, canonicalId: id, params: parsed }),
    features: [],
    tags: [],
    ...fields,
  })
}
