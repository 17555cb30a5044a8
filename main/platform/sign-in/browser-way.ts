import { createHash, randomBytes } from 'node:crypto'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { z } from 'zod'
import { platformServices } from '../from-above.ts'
import { canSaveKeys, keyProtector, KeysNotSavableError } from '../../base/keys/key-protector.ts'

// What the sign-ins that leave for the person's browser have in common.

/** How long a sign-in waits for the person. */
export const BROWSER_TIMEOUT_MS = 10 * 60_000

/** Why a sign-in ended, in words for the person. */
export class SignInError extends Error {
  override name = 'SignInError'
}

export const randomSecret = () => randomBytes(32).toString('base64url')
/** Only who holds the verifier can use the code that its challenge was sent with. */
export const challengeOf = (verifier: string) => createHash('sha256').update(verifier).digest('base64url')

/** Throws where a sign-in could not be kept: before the person goes through it. */
export async function mustBeKeepable(): Promise<void> {
  await keyProtector().answered?.()
  if (!canSaveKeys()) throw new KeysNotSavableError()
}

/** Said while the server that browsers come back to is not there. */
export const NO_WAY_BACK = 'Your browser couldn’t come back to Tesselwick. Restart Tesselwick and try again.'

export async function openInBrowser(address: string): Promise<void> {
  const { protocol } = new URL(address)
  const isPage = protocol === 'https:' || protocol === 'http:'
  let reason = ''
  try {
    if (isPage && (await platformServices().openExternal(address))) return
  } catch (error) {
    // What to install, where that is missing.
    if (error instanceof Error) reason = ` ${error.message}`
  }
  throw new SignInError(`Your browser couldn’t be opened.${reason}`)
}

/** An error's words for the person: ours as they are, others in ours. */
export function wordsOf(error: unknown, provider: string): string {
  if (error instanceof SignInError || error instanceof KeysNotSavableError) return error.message
  if (error instanceof Error && error.message === 'Sign-in timed out') return error.message
  const isUnreachable = error instanceof TypeError || (error instanceof DOMException && error.name === 'TimeoutError')
  if (isUnreachable) return `${provider} can’t be reached right now. Check your connection and try again.`
  if (['EDQUOT', 'ENOSPC'].includes(codeOf(error) ?? '')) return 'The disk is full, so your sign-in couldn’t be kept.'
  if (error instanceof z.ZodError) return `${provider} answered in a way that Tesselwick doesn’t know.`
  return messageOf(error)
}
