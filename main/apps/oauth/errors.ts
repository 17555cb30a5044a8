import type { AppManifest } from '../../../src/shared/apps/manifest.ts'
import { webInsteadCommand } from '../../agent/notes/texts/sign-ins.ts'
import { webInsteadUrl } from '../icons/app-site.ts'

// What sends the agent back to the person. Callers tell these from other failures by their classes.

const onTheWeb = (slug: string, manifest: AppManifest) =>
  `sign in on the web instead: \`${webInsteadCommand(slug, webInsteadUrl(slug, manifest))}\`, then connect_app.`

/** The app's sign-in no longer serves, and only the person can make another. */
export class SignInAgainError extends Error {
  override name = 'SignInAgainError'
  constructor(slug: string, manifest: AppManifest) {
    super(
      `This app needs the user to sign in again. Ask with connect_app; if that sign-in fails or is refused, ${onTheWeb(slug, manifest)}`,
    )
  }
}

/** The app has no sign-in that it could use. */
export class SignInNeededError extends Error {
  override name = 'SignInNeededError'
  constructor(slug: string, cause?: unknown) {
    super(`"${slug}" needs the user to sign in. Ask with connect_app.`, { cause })
  }
}

/** The service could not renew a sign-in that still stands. */
export class RefreshFailedError extends Error {
  override name = 'RefreshFailedError'
  constructor({ cause, description, manifest, slug }: { slug: string; manifest: AppManifest; description: string; cause: unknown }) {
    super(
      `Refreshing ${slug}'s sign-in failed: ${description}. Signing in again does not change this. Try again in a minute; if it keeps failing, ${onTheWeb(slug, manifest)}`,
      { cause },
    )
  }
}
