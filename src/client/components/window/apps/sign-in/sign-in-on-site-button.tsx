import { useMutation } from '@tanstack/react-query'
import { useContext } from 'react'
import { Button } from '../../../ui/button.tsx'
import { toast } from '../../../ui/toast/index.ts'
import { reasonOf } from '../../../../rpc/reason-of.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { WindowContext } from '../../context.ts'

/** The way forward after an app's own sign-in failed: on the service's website, in the window's browser. `lit` where it is the best one. */
export function SignInOnSiteButton({ lit, onOpened, slug }: { lit: boolean; onOpened?: () => void; slug: string }) {
  const openPage = useContext(WindowContext)?.openPage
  const moving = useMutation(
    rpcClient.apps.signInOnWeb.mutationOptions({
      onSuccess({ signIn }) {
        openPage?.(signIn, { newTab: true })
        onOpened?.()
      },
      onError: (cause) => toast.error('Couldn’t open the sign-in', { cause, description: reasonOf(cause) }),
    }),
  )
  return (
    <Button
      className={lit ? undefined : 'text-foreground'}
      disabled={moving.isPending || !openPage}
      onClick={() => moving.mutate({ slug })}
      size="sm"
      type="button"
      variant={lit ? 'brand' : 'outline'}
    >
      Sign in here
    </Button>
  )
}
