import { rpcClient } from '../../../../rpc/client.ts'
import { reasonOf } from '../../../../rpc/reason-of.ts'
import { useMutation } from '@tanstack/react-query'
import { toast } from '../../../ui/toast/index.ts'

/** Tries an app's connection again. How it stands then comes with the list of apps. */
export const useAppTest = (name: string) =>
  useMutation(
    rpcClient.apps.test.mutationOptions({
      onError: (cause) => void toast.error(`Couldn’t test ${name}`, { cause, description: reasonOf(cause) }),
      onSuccess({ checks, passed }) {
        if (!passed) void toast.error(`Couldn’t connect ${name}`, { cause: checks.find(({ status }) => status === 'fail')?.detail })
      },
    }),
  )
