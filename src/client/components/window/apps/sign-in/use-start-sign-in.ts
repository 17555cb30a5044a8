/*
 * Begins a sign-in over RPC, records it in an atom under the app's slug, then opens its page in a
 * tab or in the computer's browser. Because the entry lives in the atom and not in the component,
 * each caller for the same slug sees the same wait. `settledSignIns` later judges by the recorded
 * values whether it is over.
 */
import { useMutation } from '@tanstack/react-query'
import { useAtom } from 'jotai'
import { useContext } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ListedApp, SignInPlace } from '../../../../../shared/apps/listed-app.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { reasonOf } from '../../../../rpc/reason-of.ts'
import { toast } from '../../../ui/toast/index.ts'
import { WindowContext } from '../../context.ts'
import { signInsWaitingAtom, withoutSignIns } from './waiting.ts'

/** An app's own sign-in, as this window begins it, waits for it and gives it up. */
export function useStartSignIn({ connection, credentialOrigin: origin, slug }: ListedApp, chatId?: ChatId) {
  const openPage = useContext(WindowContext)?.openPage
  const [waiting, setWaiting] = useAtom(signInsWaitingAtom)
  const beginning = useMutation(rpcClient.apps.signIn.mutationOptions())
  const cancelling = useMutation(rpcClient.apps.cancelSignIn.mutationOptions())

  async function start(wanted: SignInPlace) {
    // Without a window that can open pages, a wish for a tab becomes the external browser.
    const where = openPage ? wanted : 'external'
    // The rejection is swallowed only here: the mutation keeps it, and it reaches the caller as
    // `error`.
    const begun = await beginning.mutateAsync({ origin, slug, opensIn: where, ...(chatId && { chatId }) }).catch(() => undefined)
    if (begun?.kind !== 'started') return
    const { state, turn } = begun
    // Recorded before the page opens, so a failed opening has an entry to take back. `from` holds
    // the connection's time before this attempt, which keeps an older failure from ending it.
    setWaiting((now) => ({ ...now, [slug]: { from: connection?.updatedAt, inChat: chatId !== undefined, state, turn, where } }))
    if (where === 'tab') return openPage?.(begun.url, { newTab: true })
    // If the browser does not open, nobody can finish the page, so the wait is given up here and
    // on the other side of the RPC.
    await rpcClient.utils.openExternalLink.call({ url: begun.url }).catch((cause: unknown) => {
      cancel(state)
      toast.error('Couldn’t open your browser', { cause, description: reasonOf(cause) })
    })
  }
  // The own-property check keeps a slug such as "constructor" from finding something inherited.
  const own = Object.hasOwn(waiting, slug) ? waiting[slug] : undefined
  function cancel(state: string) {
    // The entry goes at once, without waiting for the RPC's answer.
    setWaiting((now) => withoutSignIns(now, [slug]))
    cancelling.mutate({ state })
  }
  return {
    start: (where: SignInPlace) => void start(where),
    cancel: () => own && cancel(own.state),
    isStarting: beginning.isPending,
    error: beginning.error,
    waiting: own,
  }
}
