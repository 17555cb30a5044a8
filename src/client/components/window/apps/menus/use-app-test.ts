import { useMutation } from '@tanstack/react-query'
import { toast } from '../../../ui/toast/index.ts'
import { appsRpc } from '../apps-rpc.ts'

/** Tries an app's connection again. How it stands then comes with the list of apps. */
export const useAppTest = (name: string) =>
  useMutation(
    appsRpc.test.mutationOptions({
      onError: (cause) => void toast.error(`Couldn’t test ${name}`, { cause }),
      onSuccess({ checks, passed }) {
        if (!passed) void toast.error(`Couldn’t connect ${name}`, { cause: checks.find(({ status }) => status === 'fail')?.detail })
      },
    }),
  )
