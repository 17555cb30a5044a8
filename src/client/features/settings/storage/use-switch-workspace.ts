/*
 * Wraps the RPC call that switches workspaces in a mutation and reports a failed, cancelled or
 * unsupported switch as a toast.
 */
import { useMutation } from '@tanstack/react-query'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

/**
 * The call takes just the `id`; `name` travels along for the message in `onSuccess`.
 */
type Target = { id: string; name: string }

/** Opens another registered workspace. Tells the person if the app doesn't restart for it. */
export const useSwitchWorkspace = () =>
  useMutation({
    mutationFn: ({ id }: Target) => rpcClient.workspaces.switch.call({ id }),
    onError: ({ message }) => void toast.dev('Couldn’t switch workspaces', { description: message }),
    onSuccess({ outcome }, { name }) {
      if (outcome === 'canceled') toast.dev('Switch canceled')
      if (outcome === 'unsupported')
        toast.dev(`${name} opens the next time the app starts`, { description: 'This run can’t restart itself.' })
    },
  })
