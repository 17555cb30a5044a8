/*
 * Shows where a grant goes, what went wrong last time, and the buttons that begin a sign-in. The
 * buttons call `start` from `useStartSignIn` with a place, and the `waiting` entry that comes back
 * turns the first button into one that can cancel, while it hides the trouble and the other ways
 * in. After a failure the first button offers another try, and an app with a `home` also gets the
 * way over its site. A refusal moves the emphasis from the first button to that one.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ListedApp } from '../../../../../shared/apps/listed-app.ts'
import { useDefaultBrowser } from '../../../../hooks/use-default-browser.ts'
import { reasonOf } from '../../../../rpc/reason-of.ts'
import { BrowserHandoffButton } from '../../../browser-handoff-button.tsx'
import { Button } from '../../../ui/button.tsx'
import { Destination } from './destination.tsx'
import { SignInOnSiteButton } from './sign-in-on-site-button.tsx'
import { useStartSignIn } from './use-start-sign-in.ts'

/**
 * An app's own sign-in: in the window's browser, or in the computer's own, where the person may be signed in already. A chat's card says
 * by itself that the service refused.
 */
export function SignIn({ app, chatId }: { app: ListedApp; chatId?: ChatId }) {
  // `chatId` goes along so that the waiting entry records whether a chat asked for the sign-in.
  const { cancel, error, isStarting, start, waiting } = useStartSignIn(app, chatId)
  // Undefined until the name is known; the button then says "your browser".
  const browser = useDefaultBrowser().data?.appName
  const { connection, credentialOrigin, name, status } = app
  const hasFailed = status === 'failed'
  // `ended` counts only while the status is `failed`, so a refusal left on a connection in another
  // state changes nothing here.
  const isRefused = hasFailed && connection?.ended === 'refused'
  // An error from beginning the sign-in just now comes before the one kept on the connection. A
  // refusal yields no trouble text, since it has its own sentence: `failed` with the error "timed
  // out" shows "timed out", but the same with `ended` as `refused` leaves this undefined.
  const trouble = error ? reasonOf(error) : hasFailed && !isRefused ? connection?.error : undefined
  return (
    <>
      <Destination origin={credentialOrigin}>{`What ${name} grants stays on this computer, and goes only to`}</Destination>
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
