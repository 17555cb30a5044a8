import { modelInstead } from '../../../../common/models/notice/model-instead.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { sharedQueryClient } from '../../../../common/base/rpc/query-client.ts'

/** Uses the current list of models, which the reply box keeps up to date while the chat is shown. */
export const listedModelInstead = (asked: string | undefined) =>
  modelInstead(sharedQueryClient.getQueryData(liveOptions(rpcClient.gateway.models.live.list)().queryKey), asked)
