import { joint } from '@tesselwick/shared/joint.ts'

/** Locks secrets so that only this person on this computer can open them. Without one, nothing is ever written in the clear. */
export type KeyProtector = {
  /** Settles with the keyring's answer, which may take a person. One that did not answer a while ago is asked again. */
  answered?(): Promise<void>
  available(): { ok: true } | { ok: false; why: string }
  /** Throws while not available. */
  seal(text: string): string
  /** Throws while not available, and for a text that this computer's keyring never locked. */
  unseal(sealed: string): string
}

const none: KeyProtector = {
  available: () => ({ ok: false, why: 'The system’s keyring has not been asked yet.' }),
  seal: refuse,
  unseal: refuse,
}
function refuse(): never {
  throw new KeysNotSavableError()
}

/** Made from the system's keyring, once that can be asked. */
export const systemKeys = joint<() => KeyProtector | undefined>('systemKeys', () => undefined)
export const keyProtector = (): KeyProtector => systemKeys()() ?? none

/** Keys can't be written here. The message is for the person. */
export class KeysNotSavableError extends Error {
  override name = 'KeysNotSavableError'
  /** By which a procedure tells a window of it. */
  readonly type = 'gateway-keys-locked-error'
  constructor({ removes = false } = {}) {
    const state = keyProtector().available()
    const what = removes ? 'Saved keys can’t be changed right now.' : 'Keys can’t be saved on this computer right now.'
    super(state.ok ? what : `${what} ${state.why}`)
  }
}

/** Whether keys can be saved, and read, on this computer. */
export function canSaveKeys(): boolean {
  return keyProtector().available().ok
}

/** Throws where keys can't be saved, before anything else is done for the sake of the key. */
export function requireSavableKeys(write: { removes?: boolean } = {}) {
  if (!canSaveKeys()) throw new KeysNotSavableError(write)
}
