/*
 * Runs an app's own sign-in from the button to the page that opens for it, with ways to cancel it
 * or to use the service's website instead. The server first starts the attempt and returns an
 * address and a `state`; the attempt is then recorded in `signInsWaitingAtom`, and after that the
 * page opens in a tab or in the default browser. The record is shared beyond this component:
 * `SignInLanding` watches it to report the end, and removes it. The buttons and messages here
 * follow from that record, the mutation's error and the app's status.
 */
import { withoutKeys } from '@tesselwick/shared/without-keys.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useMutation } from '@tanstack/react-query'
import { useContext } from 'react'
import { useAtom } from 'jotai'
import type { ListedApp, SignInPlace } from '../../../../shared/apps/listed-app.ts'
import { useDefaultBrowser } from '../../../common/base/use-default-browser.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { BrowserHandoffButton } from '../../../common/links/browser-handoff-button.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { WindowContext } from '../../../common/tabs/context.ts'
import { signInsWaitingAtom } from './waiting.ts'

/**
 * An app's own sign-in, in the window's browser or in the computer's default one, where the person may already be signed in. If the service
 * refuses, a chat's card reports that itself.
 */
export function SignIn({ app, chatId }: { app: ListedApp; chatId?: ChatId }) {
  // `waiting` comes from the shared atom, so a sign-in that was started earlier still shows as
  // waiting when this component is mounted again.
  const { cancel, error, isStarting, start, waiting } = useStartSignIn(app, chatId)
  const browser = useDefaultBrowser().data?.appName
  const { connection, credentialOrigin, name, status } = app
  const hasFailed = status === 'failed'
  // A refusal counts only while the status is `failed`. It gets its own wording and makes the
  // website the highlighted button.
  const isRefused = hasFailed && connection?.ended === 'refused'
  // This attempt's error comes first, then the stored trouble of a failed sign-in, then a general
  // sentence. A refusal leaves it undefined, because the paragraph about it, or the chat's card,
  // says so already.
  const trouble = error ? reasonOf(error) : hasFailed && !isRefused ? (connection?.trouble ?? `Couldn’t sign in to ${name}.`) : undefined
  return (
    <>
      <Destination origin={credentialOrigin}>Your sign-in stays on this computer and is sent only to</Destination>
      {isRefused && !chatId && (
        <p className="text-sm text-pretty">{name} won’t let this account connect directly. Sign in on its site instead.</p>
      )}
      {trouble && !waiting && (
        <p className="line-clamp-4 text-sm wrap-anywhere text-destructive-ink" role="alert">
          {trouble}
        </p>
      )}
      <div className="flex flex-wrap items-center gap-2">
        <BrowserHandoffButton
          disabled={isStarting}
          onCancel={cancel}
          onStart={() => start('tab')}
          size="sm"
          variant={isRefused ? 'outline' : 'brand'}
          waiting={waiting !== undefined}
        >
          {hasFailed ? 'Try again' : 'Sign in'}
        </BrowserHandoffButton>
        {!waiting && (
          <Button disabled={isStarting} onClick={() => start('external')} size="sm" type="button" variant="ghost">
            Use {browser ?? 'your browser'}
          </Button>
        )}
        {hasFailed && !waiting && app.home && <SignInOnSiteButton lit={isRefused} slug={app.slug} />}
      </div>
    </>
  )
}

/** Says where the data goes that the person is about to enter. */
function Destination({ children, origin }: { children: string; origin?: string }) {
  // An origin that can't be parsed, or that has an empty host, is shown as it is, so the person
  // still sees where the data goes.
  if (!origin) return null
  return (
    <p className="text-xs text-pretty text-muted-foreground">
      {children} <span className="wrap-anywhere text-foreground">{URL.parse(origin)?.host || origin}</span>.
    </p>
  )
}

/**
 * Offers to sign in on the service's website instead, in the window's browser, after an app's own sign-in failed. `lit` highlights it as
 * the best option.
 */
function SignInOnSiteButton({ lit, onOpened, slug }: { lit: boolean; onOpened?: () => void; slug: string }) {
  // Can be undefined, in which case the button is disabled: the page could not be opened after the
  // server has answered.
  const openPage = useContext(WindowContext)?.openPage
  const moving = useMutation(
    rpcClient.apps.signInOnWeb.mutationOptions({
      // The page opens only now because its address is part of the server's answer.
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

/** Starts, tracks and cancels an app's own sign-in in this window. */
function useStartSignIn({ connection, credentialOrigin: origin, slug }: ListedApp, chatId?: ChatId) {
  // Optional here too, but a sign-in can do without it by going to the default browser.
  const openPage = useContext(WindowContext)?.openPage
  const [waiting, setWaiting] = useAtom(signInsWaitingAtom)
  const beginning = useMutation(rpcClient.apps.signIn.mutationOptions())
  const cancelling = useMutation(rpcClient.apps.cancelSignIn.mutationOptions())

  async function start(wanted: SignInPlace) {
    // Without a window to open a tab in, a wish for `tab` becomes `external`. The request and the
    // record both use this value, so they match what really happens.
    const where = openPage ? wanted : 'external'
    // The rejection is swallowed because the mutation keeps the error, which `SignIn` displays.
    // `begun` is then undefined, and the next line ends the attempt before anything is recorded or
    // opened.
    const begun = await beginning.mutateAsync({ origin, slug, opensIn: where, ...(chatId && { chatId }) }).catch(() => undefined)
    if (begun?.kind !== 'started') return
    const { state, turn } = begun
    // Recorded before the page opens, so the wait is already known when the person gets there.
    // `from` is the connection's timestamp from before this attempt, and `inChat` later keeps
    // `SignInLanding` from leaving the chat for the app's page.
    setWaiting((now) => ({ ...now, [slug]: { from: connection?.updatedAt, inChat: chatId !== undefined, state, turn, where } }))
    if (where === 'tab') return openPage?.(begun.url, { newTab: true })
    // If the browser can't be opened, the attempt is withdrawn, or the button would go on waiting
    // for a page that the person never saw.
    await rpcClient.utils.openExternalLink.call({ url: begun.url }).catch((cause: unknown) => {
      // Takes `state` from the answer, because `own` in this closure dates from before the attempt
      // was recorded.
      cancel(state)
      toast.error('Couldn’t open your browser', { cause, description: reasonOf(cause) })
    })
  }
  // A plain lookup would also find inherited members, for example for the slug `constructor`.
  const own = Object.hasOwn(waiting, slug) ? waiting[slug] : undefined
  // Removes the record first, so the buttons return at once without waiting for the server to
  // confirm.
  function cancel(state: string) {
    setWaiting((now) => withoutKeys(now, [slug]))
    cancelling.mutate({ state })
  }
  return {
    start: (where: SignInPlace) => void start(where),
    // Does nothing if no sign-in of this app is waiting.
    cancel: () => own && cancel(own.state),
    isStarting: beginning.isPending,
    error: beginning.error,
    waiting: own,
  }
}
