import { getDefaultStore } from 'jotai'
import { ostrelModalAtom } from './ostrel-modal.ts'

export type LoginModalProps = {
  /** Only the app's own account will do. */
  tesselwickOnly?: boolean
  /** What the person wanted to do, such as "dictation". */
  reason?: string
}
export type LoginModalState = { props?: LoginModalProps; onCompleted?: () => void }

/** The app-wide log-in modal, while it is open. */
export const loginModalAtom = ostrelModalAtom<LoginModalState>()

/**
 * Opens the log-in modal from anywhere: without props with all ways to models, among them the person's own accounts and keys.
 * `onCompleted` is called when the person has signed in or added something.
 */
export function openLogin(props?: LoginModalProps, onCompleted?: () => void): void {
  getDefaultStore().set(loginModalAtom, { onCompleted, props })
}
