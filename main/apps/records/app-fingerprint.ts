import { createHash } from 'node:crypto'
import { appKey } from './app-record.ts'
import { appsStore } from './apps-store.ts'

/**
 * Another one as soon as anything that the workspace keeps of the app is another: sessions are told by it what changed. The account is no
 * part of it: an agent names it right after the app was connected, and has no reason to read the guide anew.
 */
export async function appFingerprint(slug: string): Promise<string> {
  const stored = (await appsStore()).get(appKey(slug))
  return createHash('sha256')
    .update(JSON.stringify(stored, withoutAccount) ?? '')
    .digest('base64url')
}

const withoutAccount = (name: string, value: unknown) => (name === 'account' ? undefined : value)
