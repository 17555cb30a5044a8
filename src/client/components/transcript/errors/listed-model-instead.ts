import { modelInstead } from '../../../lib/model-notice/model-instead.ts'
import { liveOptions, rpcClient } from '../../../rpc/client.ts'
import { sharedQueryClient } from '../../../rpc/query-client.ts'

/** By the models listed now, which the reply box follows for as long as the chat is shown. */
export const listedModelInstead = (asked: string | undefined) =>
  modelInstead(sharedQueryClient.getQueryData(liveOptions(rpcClient.gateway.models.live.list)().queryKey), asked)
