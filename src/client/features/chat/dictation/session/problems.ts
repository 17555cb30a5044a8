/*
 * Maps each reason for a failed or shortened dictation to its wording, tone and possible next
 * step. It holds no state: the result depends only on the problem and the operating system.
 * Failures of the transcription and of the microphone share one union, so a single switch answers
 * for both.
 */
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import type { DictationFailure } from '../../../../../../main/platform/dictation/dictation-failure.ts'
import type { OperatingSystem } from '../../../../../shared/os-conventions.ts'
import type { MicrophoneFailure } from './microphone.ts'

/** Why a dictation produced no text, or ended too early. */
export type DictationProblem =
  | Exclude<DictationFailure['kind'], 'canceled' | 'no-audio'>
  | MicrophoneFailure
  | 'limit'
  | 'microphone-reopen'
  | 'nothing-heard'
  | 'too-short'

export type ProblemNotice = {
  title: string
  description?: string
  /**
   * Chooses between an info and an error toast in `show`; `keep` uses an error toast regardless.
   */
  tone: 'info' | 'error'
  /** The recording is kept, because trying again may work. */
  keepsRecording?: boolean
  action?: 'retry' | 'sign-in' | 'open-settings' | 'reopen'
}

/**
 * Has no description, since `keep` shows its own text about the kept recording.
 */
const again = (title: string): ProblemNotice => ({ title, tone: 'error', keepsRecording: true, action: 'retry' })

/** The message for a problem, and what the person can do about it. */
export function describeDictationProblem(problem: DictationProblem, os: OperatingSystem): ProblemNotice {
  // There is no default case, so under strict type checks a new problem without a case here is a
  // compile error.
  switch (problem) {
    case 'too-short':
      return { title: 'That was too short', description: 'Press the microphone, speak, and press Stop when you’re done.', tone: 'info' }
    case 'nothing-heard':
      return { title: 'Nothing was heard', description: 'Settings shows which microphone is in use.', tone: 'info' }
    case 'limit':
      return { title: 'Dictation stopped at its time limit', description: 'Press the microphone again to continue.', tone: 'info' }
    case 'server':
      return again('Couldn’t turn your recording into text')
    case 'connection':
      return again(`${APP_NAME}’s servers can’t be reached`)
    case 'rate-limited':
      return again('You’ve reached the dictation limit for now')
    case 'signed-out':
      // `keep` uses only the title and the action, so this description appears only through
      // `show`.
      return { title: 'You’re logged out', description: 'Log in to dictate.', tone: 'error', keepsRecording: true, action: 'sign-in' }
    case 'too-large':
      // Has no `keepsRecording`, as the same audio would be just as long on a second try.
      return { title: 'Your recording is too long', description: 'Dictate it in shorter parts.', tone: 'error' }
    case 'unsupported-audio':
    case 'rejected':
      return { title: 'Your recording can’t be turned into text', tone: 'error' }
    case 'microphone-refused':
      // Linux gets a sentence and no button. For any other system the description is undefined and
      // the action is 'open-settings', which `buttonOf` turns into a button labelled with
      // `SETTINGS_LABEL`.
      return {
        title: `${APP_NAME} isn’t allowed to use the microphone`,
        description: os === 'linux' ? 'Allow it in your system’s settings.' : undefined,
        tone: 'error',
        ...(os !== 'linux' && { action: 'open-settings' }),
      }
    // The 'reopen' action also makes `show` give the toast an infinite duration, so it doesn't
    // time out before the person has restarted the app.
    case 'microphone-reopen':
      return {
        title: `Reopen ${APP_NAME} to use the microphone`,
        description: 'What you allowed in System Settings takes effect when it reopens.',
        tone: 'info',
        action: 'reopen',
      }
    case 'no-microphone':
      return { title: 'No microphone found', description: 'Connect one and try again.', tone: 'error' }
    case 'microphone-busy':
      return { title: 'The microphone can’t be used right now', description: 'Another app may be using it.', tone: 'error' }
    case 'capture-failed':
      return { title: 'Couldn’t record', tone: 'error' }
  }
}
