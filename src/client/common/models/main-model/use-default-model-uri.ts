import { useQuery } from '@tanstack/react-query'
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { useState } from 'react'
import { liveOptions, rpcClient } from '../../base/rpc/client.ts'
import { reasonOf } from '../../base/rpc/reason-of.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

const save = (modelURI: AIGatewayModelURI): Promise<void> => rpcClient.preferences.setDefaultModelURI.call({ modelURI })

/**
 * The model that new chats start with. Null if there is none, undefined until that is known. `setLocal` overrides it while the component is
 * mounted, `save` changes it permanently.
 */
export function useDefaultModelURI() {
  const { data } = useQuery(liveOptions(rpcClient.preferences.live.defaultModelURI)())
  const [local, setLocal] = useState<AIGatewayModelURI>()
  return { modelURI: local ?? data, save, setLocal }
}

/** Makes a model the default for new chats, and tells the person if that couldn't be saved. */
export async function keepDefaultModel(modelURI: AIGatewayModelURI): Promise<void> {
  try {
    await save(modelURI)
  } catch (cause) {
    toast.error('Couldn’t save your choice of model', { description: reasonOf(cause), cause })
  }
}
