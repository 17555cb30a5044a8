/*
 * Shows the outcomes of a dictation as toasts and carries out what their buttons offer. Each set
 * of notices remembers the id of its current passing toast, so that the next one takes its place.
 * Toasts for kept recordings are left out of that bookkeeping and stay until their own callback
 * removes them. Wording and the kind of action come from `describeDictationProblem`, and this code
 * turns the action into a button.
 */
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { openLogin } from '../../../../common/modals/login-modal.ts'
import { currentOs, isMacOS } from '../../../../../shared/os-conventions.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import type { DictationServices } from './dictation.ts'
import { microphoneName } from './microphone.ts'
import { describeDictationProblem, type ProblemNotice } from './problems.ts'

export function openMicrophoneSettings(): void {
  // Runs without a cause when the call answers that nothing was opened, and with the error as its
  // cause when the call itself rejects.
  const failed = (cause?: unknown) => toast.error('Couldn’t open the system’s settings', { cause })
  rpcClient.dictation.access.openSettings.call().then(({ opened }) => opened || failed(), failed)
}

export const SETTINGS_LABEL = isMacOS() ? 'Open System Settings' : 'Open settings'

/** Restarts the app, which it needs before it can use a microphone that was just allowed. */
export function reopenApp(): void {
  const failed = (cause?: unknown) => toast.error(`Couldn’t reopen ${APP_NAME}`, { description: 'Quit it and open it again.', cause })
  // Only the outcome 'unsupported' is reported here; any other answer passes silently, and a
  // rejected call goes to the second handler.
  rpcClient.dictation.access.reopen.call().then(({ outcome }) => outcome === 'unsupported' && failed(), failed)
}

export const logInToDictate = (onCompleted?: () => void) => openLogin({ reason: 'dictation', tesselwickOnly: true }, onCompleted)

/**
 * Shared by all surfaces, so that two of them never make the same id and `dismiss` in one can't
 * remove a toast of the other.
 */
let shownCount = 0

/** The notices of one surface's dictation: one at a time. */
export function createDictationNotices(): DictationServices['notices'] & { logIn: () => void; withoutPlace: (words: string) => void } {
  let shown: string | undefined
  const dismiss = () => {
    if (shown !== undefined) toast.dismiss(shown)
    shown = undefined
  }
  // The old toast must go before `shown` is overwritten, because its id is held nowhere else.
  const next = () => {
    dismiss()
    return (shown = `dictation:${++shownCount}`)
  }
  return {
    dismiss,
    logIn: () => void toast.info('Log in to dictate', { id: next(), description: `Dictation comes with a ${APP_NAME} account.` }),
    // The fixed id isn't stored in `shown`, so a problem that is shown next doesn't dismiss this
    // hint.
    missing: ({ label }) =>
      void toast.info('Using the system default microphone', {
        id: 'dictation:microphone-missing',
        description: `“${microphoneName(label)}” isn’t connected right now.`,
      }),
    keep(problem, { discard, retry }) {
      const { action, title } = describeDictationProblem(problem, currentOs())
      // Takes a number from the shared counter but bypasses `next`, so later notices don't remove
      // the offer to retry.
      const id = `dictation:${++shownCount}`
      // For 'sign-in', `retry` is handed to the login as its completion callback instead of being
      // run by the click.
      const again = action === 'sign-in' ? { label: 'Log in', run: () => logInToDictate(retry) } : { label: 'Try again', run: retry }
      toast.error(title, {
        id,
        description: 'Your recording is kept until you discard it or quit.',
        action: {
          label: again.label,
          onClick(event) {
            event.preventDefault()
            again.run()
          },
        },
        cancel: { label: 'Discard', onClick: discard },
        duration: Infinity,
        isHeld: true,
      })
      return () => toast.dismiss(id)
    },
    /** Shows words whose field has closed. */
    withoutPlace: (words) =>
      void toast.info('The box that you dictated into is closed', {
        description: words,
        action: { label: 'Copy', onClick: () => void navigator.clipboard.writeText(words) },
        duration: Infinity,
      }),
    show(problem) {
      const { action, description, title, tone } = describeDictationProblem(problem, currentOs())
      // `next()` dismisses the previous notice while these options are built, before the new toast
      // appears.
      const options = { id: next(), description, action: buttonOf(action), ...(action === 'reopen' && { duration: Infinity }) }
      if (tone === 'info') toast.info(title, options)
      else toast.error(title, options)
    },
  }
}

/**
 * 'retry' and 'sign-in' need the callbacks that only `keep` receives, so through `show` a problem
 * such as 'signed-out' appears without a button.
 */
function buttonOf(action: ProblemNotice['action']) {
  switch (action) {
    case 'open-settings':
      return { label: SETTINGS_LABEL, onClick: openMicrophoneSettings }
    case 'reopen':
      return { label: 'Reopen', onClick: reopenApp }
    // These are for recordings that are kept.
    case 'retry':
    case 'sign-in':
    case undefined:
      return undefined
  }
}
