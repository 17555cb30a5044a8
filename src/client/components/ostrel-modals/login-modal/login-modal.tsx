/*
 * Draws the sign-in dialog for whatever request sits in `loginModalAtom`, and decides whether
 * closing it counts as completing that request. Opening follows the atom directly, while the drawn
 * page follows the deferred content, which is told when the exit has finished. Every way out
 * either just empties the slot or first runs the request's `onCompleted`.
 */
import { useAtomValue, useStore } from 'jotai'
import { useRef } from 'react'
import { loginModalAtom, type LoginModalState } from '../../../atoms/login-modal.ts'
import { useDeferredModalState } from '../../../hooks/use-deferred-modal-state.ts'
import { useModalBack } from '../../../hooks/use-hold-window.ts'
import { showConnectToast } from '../../connect-button/show-connect-toast.tsx'
import { DialogCloseButton } from '../../ui/dialog-close-button.tsx'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialog.tsx'
import { SignInFromPage } from './sign-in-from-page.tsx'

/** Where the person signs in, or adds a way to models, from anywhere in the window (`openLogin`). */
export function LoginModal() {
  const store = useStore()
  const slot = useAtomValue(loginModalAtom)
  const { content, onExitComplete, openKey } = useDeferredModalState(slot)
  /** The request that has got what it asked for. One that took its place has not. */
  const answered = useRef<LoginModalState>(undefined)

  const dismiss = () => store.set(loginModalAtom, null)
  // Remembers the request object itself, not a flag. If another request takes the slot afterwards,
  // the comparison in `close` fails and the new one isn't mistaken for answered.
  const markAnswered = () => void (answered.current = store.get(loginModalAtom) ?? undefined)
  const finish = () => {
    // Read before the callback runs, since `onCompleted` may put another request into the slot.
    // Only if the same object is still there afterwards is the slot emptied; otherwise the next
    // request would be closed as soon as it was asked for.
    const request = store.get(loginModalAtom)
    answered.current = undefined
    request?.onCompleted?.()
    // What was completed may have asked for the next thing.
    if (store.get(loginModalAtom) === request) dismiss()
  }
  // Closing after `markAnswered` finishes the request: someone who connects a provider and then
  // closes the dialog still gets `onCompleted`. Closing with nothing connected only empties the
  // slot, and the callback doesn't run.
  const close = () => (answered.current && answered.current === store.get(loginModalAtom) ? finish() : dismiss())
  useModalBack(close, slot !== null)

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
