import { getDefaultStore } from 'jotai'
import { ostrelModalAtom } from './ostrel-modal.ts'

export type LoginModalProps = {
  /** Only the app's own account will do. */
  isOwnAccountOnly?: boolean
  /** What the person wanted to do, such as "dictation". */
  reason?: string
}
export type LoginModalState = { props?: LoginModalProps; onCompleted?: () => void }

/** The app-wide log-in modal, while it is open. */
export const loginModalAtom = ostrelModalAtom<LoginModalState>()

/** Opens the log-in modal from anywhere; `onCompleted` is called when the person has signed in. */
export function openLogin(props?: LoginModalProps, onCompleted?: () => void): void {
  getDefaultStore().set(loginModalAtom, { onCompleted, props })
}
