import { createHash, randomBytes } from 'node:crypto'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { z } from 'zod'
import { platformServices } from '../services.ts'
import { canSaveKeys, keyProtector, KeysNotSavableError } from '../../base/keys/key-protector.ts'

// Shared by all sign-ins that go through the person's browser.

/** How long a sign-in waits for the person. */
export const BROWSER_TIMEOUT_MS = 10 * 60_000

/** Why a sign-in ended, worded for the person. */
export class SignInError extends Error {
  override name = 'SignInError'
}

export const randomSecret = () => randomBytes(32).toString('base64url')
/** The code can be used only with the verifier that matches this challenge. */
export const codeChallengeOf = (verifier: string) => createHash('sha256').update(verifier).digest('base64url')

/** Throws if a sign-in couldn't be stored. Call it before the person signs in. */
export async function mustBeKeepable(): Promise<void> {
  await keyProtector().answered?.()
  if (!canSaveKeys()) throw new KeysNotSavableError()
}

/** Shown if the server to which browsers return isn't running. */
export const NO_WAY_BACK = 'Your browser couldn’t come back to Tesselwick. Restart Tesselwick and try again.'

export async function openInBrowser(address: string): Promise<void> {
  const { protocol } = new URL(address)
  const isPage = protocol === 'https:' || protocol === 'http:'
  let reason = ''
  try {
    if (isPage && (await platformServices().openExternal(address))) return
  } catch (error) {
    // The message may say which program to install.
    if (error instanceof Error) reason = ` ${error.message}`
  }
  throw new SignInError(`Your browser couldn’t be opened.${reason}`)
}

/** An error's message for the person. Our own errors keep theirs, and others get a suitable one. */
export function signInProblem(error: unknown, provider: string): string {
  if (error instanceof SignInError || error instanceof KeysNotSavableError) return error.message
  if (error instanceof Error && error.message === 'Sign-in timed out') return error.message
  const isUnreachable = error instanceof TypeError || (error instanceof DOMException && error.name === 'TimeoutError')
  if (isUnreachable) return `${provider} can’t be reached right now. Check your connection and try again.`
  if (isDiskFull(error)) return 'The disk is full, so your sign-in couldn’t be kept.'
  if (error instanceof z.ZodError) return `${provider} sent an answer that Tesselwick doesn’t understand.`
  return messageOf(error)
}
