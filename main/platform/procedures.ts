import type { PlatformSignIn } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { distinct, liveRead, type Subscribe } from '../base/live-read.ts'
import { procedure, toProcedureError } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { isExpectedNetworkError } from '../base/expected-network-error.ts'
import { KeysNotSavableError } from '../base/keys/key-protector.ts'
import { platformServices } from './from-above.ts'
import { getToken, hasToken, sessionReadable } from './session/session-store.ts'
import { readSignedInUser } from './session/signed-in-user.ts'
import { cancelSignIn, signInSocial, signOut } from './sign-in/desktop-sign-in.ts'

// What windows ask of the person's account with the platform. No token goes out to them.

/** Another person, or nobody any more. Sessions behind a locked keyring come with the other connections. */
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

/** What a person reads in place of words that are for the log. */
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
  /** The platform's own sign-in, in the person's browser. A window that closes, or gives its call up, ends it. */
  signInSocial: procedure.handler(async ({ errors, signal }): Promise<PlatformSignIn> => {
    try {
      return await signInSocial(signal)
    } catch (cause) {
      // The person reads why.
      throw errors.UNKNOWN({ message: wordsOf(cause), cause })
    }
  }),
  /** Ends a sign-in that waits on the browser: it answers "canceled". */
  cancelSignIn: procedure.handler(cancelSignIn),
  signOut: procedure.handler(({ errors }) =>
    signOut().catch((error: unknown) => {
      throw toProcedureError(error, errors)
    }),
  ),
  /** Whether this build has accounts of its own, and the website that goes with them; empty where it has none. */
  platform: procedure.handler(() => {
    const { apiBaseUrl, websiteBaseUrl } = platformServices()
    return { hasAccounts: apiBaseUrl() !== '', website: websiteBaseUrl() }
  }),
  live: { hasToken: procedure.handler(({ signal }) => live(hasToken, signal)) },
}

export const user = {
  live: {
    /** Who is signed in, or null. It ends with an error while the platform can't tell. */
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
