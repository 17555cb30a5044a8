import { useMutation, useQuery } from '@tanstack/react-query'
import { liveOptions, rpcClient } from './rpc/client.ts'
import { toast } from '../../kit/ui/toast/index.ts'

/** The person's preferences, the same in every window. Undefined until they are known. */
export const useLivePreferences = () => useQuery(liveOptions(rpcClient.preferences.live.get)()).data

type Setter<Input> = { call: (input: Input) => Promise<unknown> }

/** Changes a preference through its procedure. The control shows the saved value, so after an error it stays as it was. */
export function useChoice<Input>(setter: Setter<Input>): { isPending: boolean; set: (input: Input) => void } {
  const { isPending, mutate } = useMutation({
    mutationFn: (input: Input) => setter.call(input),
    onError: (cause) => toast.error('Couldn’t change the setting', { cause }),
  })
  return { isPending, set: mutate }
}
