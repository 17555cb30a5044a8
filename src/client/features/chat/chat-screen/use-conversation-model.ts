import { useQuery, useQueryClient } from '@tanstack/react-query'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { useDefaultModelURI } from '../../../common/models/main-model/use-default-model-uri.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

/**
 * The model for the next message: the one that the person chose in this chat, otherwise the one that answered last, otherwise the default
 * for new chats.
 */
export function useConversationModel(chatId: ChatId, messages: readonly TranscriptMessage[]) {
  const client = useQueryClient()
  const options = liveOptions(rpcClient.workspace.chats.live.model)({ input: { id: chatId } })
  const { data: chosen, isPending } = useQuery(options)
  const { modelURI: usual } = useDefaultModelURI()
  const last = messages.findLast(({ metadata }) => metadata.aiGatewayModel)?.metadata.aiGatewayModel?.uri

  const setChosenModel = (modelURI: AIGatewayModelURI) => {
    // Update at once: the next message may be sent before the choice is saved.
    client.setQueryData(options.queryKey, modelURI)
    void keep(modelURI, chosen)
  }

  async function keep(modelURI: AIGatewayModelURI, before: typeof chosen) {
    try {
      await rpcClient.workspace.chats.setModel.call({ id: chatId, modelURI })
    } catch (cause) {
      client.setQueryData(options.queryKey, (shown) => (shown === modelURI ? before : shown))
      toast.error('Couldn’t save your choice of model', { cause })
    }
  }
  const modelURI = chosen ?? AIGatewayModelURI.Schema.safeParse(last).data ?? usual
  return { isKnown: !isPending, modelURI, setChosenModel }
}
