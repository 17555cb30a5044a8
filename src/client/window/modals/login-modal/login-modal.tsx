/*
 * Shows the sign-in dialog for the current request in `loginModalAtom` and tells the requester
 * when it got what it asked for. A request can be replaced while a sign-in is under way, so the
 * callbacks read the store at the time they run. There are two ways out: `finish` reports success
 * and closes, while `dismiss` just closes. `SignInFromPage` picks the page and passes its events
 * back to these.
 */
import { useAtomValue, useStore } from 'jotai'
import { useRef } from 'react'
import type { ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { loginModalAtom, type LoginModalState } from '../../../common/modals/login-modal.ts'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { useModalBack } from '../../../kit/hooks/use-hold-window.ts'
import { showConnectToast } from '../../../common/providers/connect-button/show-connect-toast.tsx'
import { DialogCloseButton } from '../../../kit/ui/dialog-close-button.tsx'
import { Dialog, DialogContent, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { AddProviderSheet } from '../../../features/providers/add/sheet/add-provider-sheet.tsx'
import { FreeAccountPage } from '../../../features/setup/free-account/free-account-page.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { ConnectButton } from '../../../common/providers/connect-button/connect-button.tsx'
import { TermsFooter } from '../../../features/setup/terms-footer.tsx'
import { TesselwickGlyph } from '../../../kit/ui/glyph-button.tsx'

/** The dialog for signing in or connecting a source of models. Open it from anywhere in the window with `openLogin`. */
export function LoginModal() {
  // Callbacks may run long after the render that made them. Reading from the store gives them the
  // present request, where `slot` would be the one they were created with.
  const store = useStore()
  const slot = useAtomValue(loginModalAtom)
  const { content, onExitComplete, openKey } = useDeferredModalState(slot)
  /** The request that has been fulfilled. A newer request may have replaced it. */
  const answered = useRef<LoginModalState>(undefined)

  const dismiss = () => store.set(loginModalAtom, null)
  // Remembers the request object itself, so it can later be told apart from a newer one. Null
  // becomes undefined, which `close` treats as not answered.
  const markAnswered = () => void (answered.current = store.get(loginModalAtom) ?? undefined)
  // Clears the mark before calling out, so that closing the dialog from within `onCompleted` can't
  // report the same request again.
  const finish = () => {
    const request = store.get(loginModalAtom)
    answered.current = undefined
    request?.onCompleted?.()
    // `onCompleted` may have opened the next request.
    if (store.get(loginModalAtom) === request) dismiss()
  }
  // Closing after something was connected counts as success, but only for the same request. If A
  // was answered and B has replaced it, closing dismisses B without telling it anything.
  const close = () => (answered.current && answered.current === store.get(loginModalAtom) ? finish() : dismiss())
  useModalBack(close, slot !== null)

  // Read from the deferred content, so the page doesn't switch when the atom is emptied. Without
  // props the dialog offers all providers.
  const { reason, tesselwickOnly = false } = content?.props ?? {}
  return (
    <Dialog onOpenChange={(isOpen) => !isOpen && close()} open={slot !== null}>
      {content && (
        <DialogContent
          aria-describedby={undefined}
          className="flex flex-col gap-0 p-0"
          maxWidth={tesselwickOnly ? '28rem' : '32rem'}
          onExitComplete={onExitComplete}
        >
          <DialogTitle className="sr-only">{tesselwickOnly ? 'Log in to Tesselwick' : 'Add a provider'}</DialogTitle>
          <SignInFromPage
            freeAccount={tesselwickOnly && reason === 'dictation'}
            key={openKey}
            onConnected={markAnswered}
            onDismiss={dismiss}
            onFinish={finish}
            onSignedIn={(result) => {
              // Signing in to the app's account ends the dialog at once. `onConnected` above only
              // marks the request and leaves the dialog open for the remaining steps.
              markAnswered()
              showConnectToast(result, 'tesselwick')
              finish()
            }}
            tesselwickOnly={tesselwickOnly}
          />
          <DialogCloseButton />
        </DialogContent>
      )}
    </Dialog>
  )
}

type SignInFromPageProps = {
  /** Set if the person wanted something that the free account includes. */
  freeAccount: boolean
  /** Only the app's own account is accepted. */
  tesselwickOnly: boolean
  /** Called when something is connected, even if the person hasn't finished yet. */
  onConnected: () => void
  /**
   * Closes without telling the requester.
   */
  onDismiss: () => void
  /**
   * Tells the requester, then closes unless a new request has been opened.
   */
  onFinish: () => void
  /**
   * The result is handed on because the toast is made from it.
   */
  onSignedIn: (result: ConnectResult) => void
}

/** Chooses the page by what the person wanted to do. */
function SignInFromPage({ freeAccount, onConnected, onDismiss, onFinish, onSignedIn, tesselwickOnly }: SignInFromPageProps) {
  // Has to come before the next test: `freeAccount` is set only together with `tesselwickOnly`, so
  // in the other order this page would never be shown.
  if (freeAccount) {
    return (
      <div className="p-6">
        <FreeAccountPage
          calledOut="Dictation"
          fit="dialog"
          footer={
            <Button onClick={onDismiss} type="button" variant="ghost">
              Not now
            </Button>
          }
          onSignedIn={onSignedIn}
        />
      </div>
    )
  }
  // Reached for any other reason, or none, when just the app's own account will do.
  if (tesselwickOnly) {
    return (
      <div className="p-6">
        <TesselwickLogInPage onSignedIn={onSignedIn} />
      </div>
    )
  }
  // The sheet has steps after connecting, so it reports the connection and the end separately.
  return <AddProviderSheet onComplete={onFinish} onConnected={onConnected} onDone={onDismiss} onTesselwickSignedIn={onSignedIn} />
}

/** Only signs in to the app's own account. */
const TesselwickLogInPage = ({ onSignedIn }: { onSignedIn: (result: ConnectResult) => void }) => (
  <div className="grid justify-items-center gap-6">
    <TesselwickGlyph className="text-brand-ink" size={44} />
    <div className="grid gap-1 text-center">
      <h2 className="text-lg font-semibold">Log in to Tesselwick</h2>
      <p className="text-base text-balance text-muted-foreground">
        Continue with Google to log in, or to make an account if you don’t have one yet.
      </p>
    </div>
    <ConnectButton
      className="h-10 px-5"
      onResult={(result) => result.outcome.kind === 'ready' && onSignedIn(result)}
      provider="tesselwick"
      variant="outline"
    />
    <TermsFooter />
  </div>
)
