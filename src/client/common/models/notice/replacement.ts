import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { findReplacement } from '@tesselwick/ai-gateway/lib/route-model.ts'

/** Where a missing model came from. */
export type ModelSource = { canonicalId: string; providerConfigId: AIProviderConfigId }

const oursFirst = (models: readonly AIGatewayModel[]) => models.toSorted((one, other) => Number(isOurs(other)) - Number(isOurs(one)))
const isOurs = ({ params }: AIGatewayModel) => params.provider === OUR_MODELS.providerType

/** Returns the closest replacement for a missing model, or `auto` if there is none like it. */
export function replacementFor(
  source: ModelSource | undefined,
  models: readonly AIGatewayModel[],
  auto: AIGatewayModel | undefined,
): AIGatewayModel | undefined {
  if (!source) return auto
  const { canonicalId, providerConfigId } = source
  // Leave out models that the person can't choose.
  const everywhere = oursFirst(models.filter(({ restricted }) => !restricted))
  return (
    findReplacement(
      canonicalId,
      everywhere.filter(({ params }) => params.providerConfigId === providerConfigId),
    ) ??
    everywhere.find((model) => model.canonicalId === canonicalId) ??
    findReplacement(canonicalId, everywhere) ??
    auto
  )
}
