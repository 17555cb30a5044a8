import { createHash } from 'node:crypto'
import { appKey } from './app-record.ts'
import { appsStore } from './apps-store.ts'

/** Another one as soon as anything that the workspace keeps of the app is another: sessions are told by it what changed. */
export async function appFingerprint(slug: string): Promise<string> {
  const stored = (await appsStore()).get(appKey(slug))
  return createHash('sha256')
    .update(JSON.stringify(stored) ?? '')
    .digest('base64url')
}
