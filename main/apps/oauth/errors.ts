import type { AppManifest } from '../../../src/shared/apps/manifest.ts'
import { webInsteadCommand } from '../../agent/notes/texts/sign-ins.ts'
import { webInsteadUrl } from '../icons/app-site.ts'

// The errors that send the agent back to the person. Callers recognize them by class.

const onTheWeb = (slug: string, manifest: AppManifest) =>
  `sign in on the web instead: \`${webInsteadCommand(slug, webInsteadUrl(slug, manifest))}\`, then connect_app.`

/** The app's sign-in is no longer valid, and only the person can sign in again. */
export class SignInAgainError extends Error {
  override name = 'SignInAgainError'
  constructor(slug: string, manifest: AppManifest) {
    super(
      `This app needs the user to sign in again. Ask with connect_app; if that sign-in fails or is refused, ${onTheWeb(slug, manifest)}`,
    )
  }
}

/** The app has no usable sign-in. */
export class SignInNeededError extends Error {
  override name = 'SignInNeededError'
  constructor(slug: string, cause?: unknown) {
    super(`"${slug}" needs the user to sign in. Ask with connect_app.`, { cause })
  }
}

/** The service couldn't refresh a sign-in that is still valid. */
export class RefreshFailedError extends Error {
  override name = 'RefreshFailedError'
  constructor({ cause, description, manifest, slug }: { slug: string; manifest: AppManifest; description: string; cause: unknown }) {
    super(
      `Refreshing ${slug}'s sign-in failed: ${description}. Signing in again does not change this. Try again in a minute; if it keeps failing, ${onTheWeb(slug, manifest)}`,
      { cause },
    )
  }
}
