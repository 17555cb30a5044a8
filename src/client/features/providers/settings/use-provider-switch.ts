import { useQuery } from '@tanstack/react-query'
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

export type ProviderSwitch = ReturnType<typeof useProviderSwitch>

/** Which connections are turned off, and the function that turns them on and off. All count as on until that is known. */
export function useProviderSwitch() {
  const disabled = useQuery(liveOptions(rpcClient.providerConfig.live.disabled)()).data
  return {
    isOff: (id: AIProviderConfigId) => disabled?.includes(id) ?? false,
    setEnabled: (id: AIProviderConfigId, enabled: boolean) =>
      void rpcClient.providerConfig.setEnabled
        .call({ id, enabled })
        .catch((cause: unknown) =>
          toast.error(enabled ? 'Couldn’t enable the provider' : 'Couldn’t disable the provider', { description: reasonOf(cause), cause }),
        ),
  }
}
