import { getDefaultStore } from 'jotai'
import { ostrelModalAtom } from './ostrel-modal.ts'

export type LoginModalProps = {
  /** Only offers to sign in with the app's own account. */
  tesselwickOnly?: boolean
  /** What the person wanted to do, such as "dictation". */
  reason?: string
}
export type LoginModalState = { props?: LoginModalProps; onCompleted?: () => void }

export const loginModalAtom = ostrelModalAtom<LoginModalState>()

/**
 * Opens the log-in modal from anywhere. Without props, it offers all ways to get models, including the person's own accounts and keys.
 * `onCompleted` is called when the person has signed in or added something.
 */
export function openLogin(props?: LoginModalProps, onCompleted?: () => void): void {
  getDefaultStore().set(loginModalAtom, { onCompleted, props })
}
