import { unwrap } from '@tesselwick/shared/result.ts'
import { AppManifestSchema } from '../../../src/shared/apps/manifest.ts'
import { signOutWhereReachChanged } from '../command/setting-up/sign-out.ts'
import { recordConnection } from '../connections/standing.ts'
import { catalogEntryForApp, publicServiceOfApp } from '../directory/lookup.ts'
import { guideSkeleton } from '../guides/guides.ts'
import { webInsteadUrl } from '../icons/app-site.ts'
import { loadApp } from '../records/read-apps.ts'
import { writeApp } from '../records/write-apps.ts'
import { cancelSignInsOf } from './pending-flows.ts'

/**
 * Switches an app to the service's website after its own sign-in failed. It stays the same app, and chats go on waiting for it until the
 * person says that they are signed in. Errors are worded for the person.
 */
export async function moveAppToWeb(slug: string): Promise<{ name: string; signIn: string }> {
  const { manifest: before, name } = unwrap(await loadApp(slug))
  if (before.type === 'web') return { name, signIn: before.signIn ?? before.url }
  const site = webInsteadUrl(slug, before)
  if (!site) throw new Error(`${name} has no site to sign in on.`)
  const entry = catalogEntryForApp(slug, before)
  const signIn = publicServiceOfApp(slug, before)?.signIn
  const { account } = before
  const manifest = AppManifestSchema.parse({
    type: 'web',
    url: site,
    ...(entry && { service: entry.slug, signIn }),
    ...(account && { account }),
  })
  cancelSignInsOf(slug)
  await writeApp({ slug, name, manifest, guide: await guideSkeleton(manifest, entry, slug), replacesGuide: true })
  signOutWhereReachChanged(slug, before, manifest)
  recordConnection(slug, { status: 'needs-sign-in' })
  return { name, signIn: signIn ?? site }
}
