import { unwrap } from '@tesselwick/shared/result.ts'
import { signOutWhereReachChanged } from '../command/setting-up/sign-out.ts'
import { recordConnection } from '../connections/standing.ts'
import { catalogEntryForApp, publicServiceOfApp } from '../directory/lookup.ts'
import { webInsteadUrl } from '../icons/app-site.ts'
import { loadApp } from '../records/read-apps.ts'
import { cancelSignInsOf } from './pending-flows.ts'

/**
 * Switches an app to the service's website after its own sign-in failed, on this computer only. Its setup and guide stay as they are for
 * the others, where the sign-in may work. Chats go on waiting for the app until the person says that they are signed in. Errors are worded
 * for the person.
 */
export async function moveAppToWeb(slug: string): Promise<{ name: string; signIn: string }> {
  const { manifest: before, name } = unwrap(await loadApp(slug))
  if (before.type === 'web') return { name, signIn: before.signIn ?? before.url }
  const url = webInsteadUrl(slug, before)
  if (!url) throw new Error(`${name} has no site to sign in on.`)
  const signIn = publicServiceOfApp(slug, before)?.signIn
  const webHere = { url, signIn, service: catalogEntryForApp(slug, before)?.slug }
  cancelSignInsOf(slug)
  signOutWhereReachChanged(slug, before, { type: 'web', ...webHere })
  recordConnection(slug, { status: 'needs-sign-in', webHere })
  return { name, signIn: signIn ?? url }
}
