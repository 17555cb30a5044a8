import { useQuery } from '@tanstack/react-query'
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { useState } from 'react'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { reasonOf } from '../../rpc/reason-of.ts'
import { toast } from '../ui/toast/index.ts'

const save = (modelURI: AIGatewayModelURI): Promise<void> => rpcClient.preferences.setDefaultModelURI.call({ modelURI })

/**
 * The model that new chats start on: null while there is none, undefined until that is known. What `setLocal` is given stands in its
 * place for as long as the caller is drawn; `save` keeps one for good.
 */
export function useDefaultModelURI() {
  const { data } = useQuery(liveOptions(rpcClient.preferences.live.defaultModelURI)())
  const [local, setLocal] = useState<AIGatewayModelURI>()
  return { modelURI: local ?? data, save, setLocal }
}

/** Has new chats start on a model from now on, and tells the person where that can't be kept. */
export async function keepDefaultModel(modelURI: AIGatewayModelURI): Promise<void> {
  try {
    await save(modelURI)
  } catch (cause) {
    toast.error('Couldn’t save your choice of model', { description: reasonOf(cause), cause })
  }
}
