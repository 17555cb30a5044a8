import { useMutation, useQuery } from '@tanstack/react-query'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { toast } from '../ui/toast/index.ts'

/** What the person chose, as every window reads it; undefined until the first answer. */
export const useLivePreferences = () => useQuery(liveOptions(rpcClient.preferences.live.get)()).data

type Setter<Input> = { call: (input: Input) => Promise<unknown> }

/** Sets a choice by its procedure. The control shows what is stored: a failed change leaves it where it was. */
export function useChoice<Input>(setter: Setter<Input>): { isPending: boolean; set: (input: Input) => void } {
  const { isPending, mutate } = useMutation({
    mutationFn: (input: Input) => setter.call(input),
    onError: (cause) => toast.error('Couldn’t change the setting', { cause }),
  })
  return { isPending, set: mutate }
}
