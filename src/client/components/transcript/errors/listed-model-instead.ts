import { modelInstead } from '../../../lib/model-notice/model-instead.ts'
import { liveOptions, rpcClient } from '../../../rpc/client.ts'
import { sharedQueryClient } from '../../../rpc/query-client.ts'

/** Uses the current list of models, which the reply box keeps up to date while the chat is shown. */
export const listedModelInstead = (asked: string | undefined) =>
  modelInstead(sharedQueryClient.getQueryData(liveOptions(rpcClient.gateway.models.live.list)().queryKey), asked)
