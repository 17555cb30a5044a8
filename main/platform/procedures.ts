import type { PlatformSignIn } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { distinct, liveRead, type Subscribe } from '../base/live-read.ts'
import { procedure, toProcedureError } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { isExpectedNetworkError } from '../base/expected-network-error.ts'
import { KeysNotSavableError } from '../base/keys/key-protector.ts'
import { platformServices } from './services.ts'
import { getToken, hasToken, sessionReadable } from './session/session-store.ts'
import { readSignedInUser } from './session/signed-in-user.ts'
import { cancelSignIn, signInSocial, signOut } from './sign-in/desktop-sign-in.ts'

// The procedures by which windows use the person's platform account. They never return a token.

/**
 * Calls back when another person signs in, or nobody is signed in any more. Sessions behind a locked keyring appear together with the other
 * connections.
 */
const onTokenChange: Subscribe = (onChange) => {
  let last = getToken()
  const look = () => {
    const now = getToken()
    if (now === last) return
    last = now
    onChange()
  }
  const stops = [publisher.subscribe('session.apiBearerToken.updated', look), publisher.subscribe('provider-config.updated', look)]
  return () => stops.forEach((stop) => stop())
}

async function* live<Value>(read: () => Value | Promise<Value>, signal?: AbortSignal) {
  await sessionReadable()
  yield* distinct(liveRead({ changes: [onTokenChange], read, signal }))
}

/** What the person reads in place of messages meant for the log. */
const FOR_PERSON: Record<string, string | undefined> = {
  'Auth server port is not set': 'Your browser couldn’t come back to Tesselwick. Restart Tesselwick and try again.',
  'Login failed': 'Tesselwick’s servers didn’t finish the sign-in. Try again.',
}

function wordsOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  if (error.cause instanceof KeysNotSavableError) return error.cause.message
  return isExpectedNetworkError(error.cause)
    ? 'Tesselwick’s servers can’t be reached right now. Check your connection and try again.'
    : (FOR_PERSON[error.message] ?? error.message)
}

export const auth = {
  /** Signs in to the platform in the person's browser. Ends if the window closes or cancels the call. */
  signInSocial: procedure.handler(async ({ errors, signal }): Promise<PlatformSignIn> => {
    try {
      return await signInSocial(signal)
    } catch (cause) {
      throw errors.UNKNOWN({ message: wordsOf(cause), cause })
    }
  }),
  /** Cancels a sign-in that waits for the browser. That call then returns "canceled". */
  cancelSignIn: procedure.handler(cancelSignIn),
  signOut: procedure.handler(({ errors }) =>
    signOut().catch((error: unknown) => {
      throw toProcedureError(error, errors)
    }),
  ),
  /** Whether this build has accounts of its own, and the address of their website, or an empty one. */
  platform: procedure.handler(() => {
    const { apiBaseUrl, websiteBaseUrl } = platformServices()
    return { hasAccounts: apiBaseUrl() !== '', website: websiteBaseUrl() }
  }),
  live: { hasToken: procedure.handler(({ signal }) => live(hasToken, signal)) },
}

export const user = {
  live: {
    /** Who is signed in, or null. Throws while the platform can't say. */
    me: procedure.handler(({ errors, signal }) =>
      live(async () => {
        try {
          return await readSignedInUser(signal)
        } catch (cause) {
          throw errors.GATEWAY_FETCH_ERROR({ message: 'Your account can’t be loaded right now.', cause })
        }
      }, signal),
    ),
  },
}
