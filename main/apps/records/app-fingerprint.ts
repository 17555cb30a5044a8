import { createHash } from 'node:crypto'
import { appKey } from './app-record.ts'
import { appsStore } from './apps-store.ts'

/**
 * Changes with anything that the workspace stores about the app, so that sessions notice changes. The account is left out: an agent names
 * it right after the app is connected, and needn't read the guide again.
 */
export async function appFingerprint(slug: string): Promise<string> {
  const stored = (await appsStore()).get(appKey(slug))
  return createHash('sha256')
    .update(JSON.stringify(stored, withoutAccount) ?? '')
    .digest('base64url')
}

const withoutAccount = (name: string, value: unknown) => (name === 'account' ? undefined : value)
