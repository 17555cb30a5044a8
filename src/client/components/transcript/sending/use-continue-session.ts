import { useMutation } from '@tanstack/react-query'
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { showSendFailure } from './send-failure.ts'

/** What every message that is made without a composer shares: a failure is told. */
export const createMessageOptions = () => rpcClient.workspace.message.create.mutationOptions({ onError: (error) => showSendFailure(error) })

type ContinueOptions = { id: ChatId; modelURI: AIGatewayModelURI | undefined; sessionId: SessionId }

/** Asks a session that stopped at its limit to go on. */
export function useContinueSession({ id, modelURI, sessionId }: ContinueOptions): { handleContinue: () => void; isPending: boolean } {
  const { isPending, mutate } = useMutation(createMessageOptions())
  return {
    handleContinue: () => {
      if (modelURI) mutate({ id, modelURI, prompt: 'Continue.', sessionId })
    },
    isPending,
  }
}
