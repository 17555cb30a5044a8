import type { AIGatewayModel } from './model.ts'

type Offer = Pick<AIGatewayModel, 'params' | 'providerId'>

const reported = new Map<string, number>()
const keyOf = ({ params, providerId }: Offer) => `${params.providerConfigId}\0${providerId}`

/** Remembers, until the process ends, the context length that a provider reported while serving a model. */
export function noteReportedContextLength(model: Offer, tokens: number) {
  if (Number.isInteger(tokens) && tokens > 0) reported.set(keyOf(model), tokens)
}

/** The context length last reported for a model. It takes precedence over the catalog's `contextLength`. */
export function reportedContextLength(model: Offer): number | undefined {
  return reported.get(keyOf(model))
}
