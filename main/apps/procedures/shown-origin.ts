import type { AppInfo } from '../../../src/shared/apps/manifest.ts'
import { credentialOrigin } from '../connections/credentials.ts'
import { loadApp } from '../records/read-apps.ts'
import { appChanged } from '../stores/app-changed.ts'
import type { AppErrors } from './errors.ts'

export async function requireApp(errors: AppErrors, slug: string): Promise<AppInfo> {
  const loaded = await loadApp(slug)
  if (loaded.ok) return loaded.value
  throw errors.NOT_FOUND({ message: loaded.error.message, cause: loaded.error })
}

/**
 * Checks that the app still sends to the place that the person saw when they gave their key or sign-in. If the agent has since changed the
 * app's setup, nothing is accepted and the card shows the new place.
 */
export async function requireShownOrigin(errors: AppErrors, shown: string, slug: string): Promise<AppInfo> {
  const app = await requireApp(errors, slug)
  const current = credentialOrigin(app.manifest)
  if (current === shown) return app
  appChanged(slug)
  const message = `The app now points at ${current} instead of ${shown}. Check the new address before going on.`
  throw errors.API_ERROR({ message, cause: undefined })
}
