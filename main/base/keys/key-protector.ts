import { joint } from '@tesselwick/shared/joint.ts'

/** Encrypts secrets so that only this person can read them on this computer. If that isn't possible, secrets are never written at all. */
export type KeyProtector = {
  /** Settles when the keyring has answered, for which it may have to ask the person. If it didn't answer last time, asks again. */
  answered?(options?: { createsKeyring?: boolean }): Promise<void>
  /** `isNotCreated`: a keyring is created as soon as a key is saved. */
  available(): { ok: true } | { ok: false; why: string; isNotCreated?: boolean }
  /** Encrypts a text. Throws if not available. */
  seal(text: string): string
  /** Decrypts a text. Throws if not available, and for a text that this computer's keyring didn't encrypt. */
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

/** Created from the system's keyring once that can be reached. */
export const systemKeys = joint<() => KeyProtector | undefined>('systemKeys', () => undefined)
export const keyProtector = (): KeyProtector => systemKeys()() ?? none

/** Thrown if keys can't be saved on this computer. The message is for the person. */
export class KeysNotSavableError extends Error {
  override name = 'KeysNotSavableError'
  /** Lets procedures report this error to a window. */
  readonly type = 'gateway-keys-locked-error'
  constructor({ removes = false } = {}) {
    const state = keyProtector().available()
    const what = removes ? 'Saved keys can’t be changed right now.' : 'Keys can’t be saved on this computer right now.'
    super(state.ok ? what : `${what} ${state.why}`)
  }
}

/** Thrown if there are saved keys that can't be read right now. They aren't lost, so nobody is asked for them again. */
export class KeysLockedError extends Error {
  override name = 'KeysLockedError'
}

/** Whether keys can be saved and read on this computer. */
export function canSaveKeys(): boolean {
  return keyProtector().available().ok
}

/** Throws if keys can't be saved. Call it before any other work that a new key requires. */
export function requireSavableKeys(write: { removes?: boolean } = {}) {
  if (!canSaveKeys()) throw new KeysNotSavableError(write)
}
