import type { AIGatewayModel } from './model.ts'

type Offer = Pick<AIGatewayModel, 'params' | 'providerId'>

const reported = new Map<string, number>()
const keyOf = ({ params, providerId }: Offer) => `${params.providerConfigId}\0${providerId}`

/** Keeps, for this process, the window that a provider told while serving a model. */
export function noteReportedContextLength(model: Offer, tokens: number) {
  if (Number.isInteger(tokens) && tokens > 0) reported.set(keyOf(model), tokens)
}

/** The window last told for a model; it holds before the catalog's `contextLength`. */
export function reportedContextLength(model: Offer): number | undefined {
  return reported.get(keyOf(model))
}
