/*
 * Offers the decision model as procedures, which read the connections anew on every call.
 */
import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { getAIProviderConfigs } from '../configurations/configurations.ts'
import { askDecisionModel, DecisionBodySchema, decisionModelAvailable } from './ask-decision-model.ts'

const ActivitySchema = z.object({ purpose: z.string(), surface: z.string().optional() })

export const decision = {
  /** Whether a question could be sent. This itself sends nothing. */
  available: procedure.handler(() => decisionModelAvailable(getAIProviderConfigs())),
  ask: procedure.input(DecisionBodySchema.extend({ activity: ActivitySchema })).handler(async ({ errors, input, signal }) => {
    const { activity, ...body } = input
    const answer = await askDecisionModel({ activity, body, configs: getAIProviderConfigs(), signal })
    // Undefined means that nobody was asked, for want of a suitable connection or during the pause
    // after a failure. If those asked all failed, `askDecisionModel` has thrown already.
    if (!answer) throw errors.NOT_FOUND({ message: 'No decision model can be reached', cause: undefined })
    return answer.response
  }),
}
