import type { AppEvent } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { signsInDirectly } from '../../../src/shared/apps/manifest.ts'
import { accountOfConnection, webAddressOf } from '../connections/app-account.ts'
import { webInsteadUrl } from '../icons/app-site.ts'
import { loadApp } from '../records/read-apps.ts'

/** Something that happened to an app. `ended` says how a failed sign-in ended. */
export type AppHappening = Pick<AppEvent, 'detail' | 'event'> & { ended?: NonNullable<AppEvent['signIn']>['ended'] }

/** What a chat is told when the person does something to an app. */
export async function appEventOf(slug: string, { detail, ended = 'failed', event }: AppHappening): Promise<AppEvent> {
  const loaded = await loadApp(slug)
  const told = { event, slug, ...(detail !== undefined && { detail }) }
  if (!loaded.ok) return { ...told, name: slug }
  const { manifest, name } = loaded.value
  const web = event === 'failed' && signsInDirectly(manifest) ? webInsteadUrl(slug, manifest) : undefined
  const account = accountOfConnection(slug)
  return {
    ...told,
    name,
    ...(account !== undefined && { account }),
    ...(manifest.type === 'web' && { web: webAddressOf(slug, manifest) }),
    ...(event === 'failed' && signsInDirectly(manifest) && { signIn: { ended, ...(web !== undefined && { web }) } }),
  }
}
