/*
 * Turns what goes wrong in dictation into toasts, and gives their buttons the actions that help:
 * trying again, logging in, opening the system's settings or restarting the app. Each surface
 * creates its own set of notices, which remembers the id of the toast it shows and dismisses that
 * one before the next. The wording and the kind of action come from the problem's description;
 * here they are joined with the caller's retry.
 */
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { openLogin } from '../../../atoms/login-modal.ts'
import { currentOs, isMacOS } from '../../../../shared/os-conventions.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { toast } from '../../ui/toast/index.ts'
import type { DictationServices } from './dictation.ts'
import { microphoneName } from './microphone.ts'
import { describeDictationProblem, type ProblemNotice } from './problems.ts'

export function openMicrophoneSettings(): void {
  const failed = (cause?: unknown) => toast.error('Couldn’t open the system’s settings', { cause })
  // `failed` serves twice: without a cause when the call answers that nothing was opened, and with
  // the error when the call itself fails.
  rpcClient.dictation.access.openSettings.call().then(({ opened }) => opened || failed(), failed)
}

export const SETTINGS_LABEL = isMacOS() ? 'Open System Settings' : 'Open settings'

/** Restarts the app, which it needs before it can use a microphone that was just allowed. */
export function reopenApp(): void {
  const failed = (cause?: unknown) => toast.error(`Couldn’t reopen ${APP_NAME}`, { description: 'Quit it and open it again.', cause })
  rpcClient.dictation.access.reopen.call().then(({ outcome }) => outcome === 'unsupported' && failed(), failed)
}

export const logInToDictate = (onCompleted?: () => void) => openLogin({ reason: 'dictation', tesselwickOnly: true }, onCompleted)

/**
 * Shared by all surfaces, so that two of them never use the same toast id.
 */
let shownCount = 0

/** The notices of one surface's dictation: one at a time. */
export function createDictationNotices(): DictationServices['notices'] & { logIn: () => void } {
  let shown: string | undefined
  const dismiss = () => {
    if (shown !== undefined) toast.dismiss(shown)
    shown = undefined
  }
  const next = () => {
    dismiss()
    return (shown = `dictation:${++shownCount}`)
  }
  return {
    dismiss,
    logIn: () => void toast.info('Log in to dictate', { id: next(), description: `Dictation comes with a ${APP_NAME} account.` }),
    // Has a fixed id and bypasses `next`, so it neither replaces the current notice nor goes when
    // that is dismissed.
    missing: ({ label }) =>
      void toast.info('Using the system default microphone', {
        id: 'dictation:microphone-missing',
        description: `“${microphoneName(label)}” isn’t connected right now.`,
      }),
    show(problem, retry) {
      const { action, description, title, tone } = describeDictationProblem(problem, currentOs())
      // `next` dismisses the earlier notice as it makes the id. A toast with a retry or a restart
      // stays until it is dismissed, since its button would vanish with it.
      const options = {
        id: next(),
        description,
        action: buttonOf(action, retry),
        ...((retry || action === 'reopen') && { duration: Infinity }),
      }
      if (tone === 'info') toast.info(title, options)
      else toast.error(title, options)
    },
  }
}

/**
 * Without a retry, the problems that need one get no button. Logging in runs the retry once the
 * login is completed.
 */
function buttonOf(action: ProblemNotice['action'], retry: (() => void) | undefined) {
  switch (action) {
    case 'retry':
      return retry && { label: 'Try again', onClick: retry }
    case 'sign-in':
      return retry && { label: 'Log in', onClick: () => logInToDictate(retry) }
    case 'open-settings':
      return { label: SETTINGS_LABEL, onClick: openMicrophoneSettings }
    case 'reopen':
      return { label: 'Reopen', onClick: reopenApp }
    case undefined:
      return undefined
  }
}
