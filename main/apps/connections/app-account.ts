import type { AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { serviceHomePage } from '../directory/entry.ts'
import { publicServiceOfApp } from '../directory/lookup.ts'

// An app's account has up to two names. One is the person's own, stored in the manifest for all computers. The other is what the service or an
// agent said about the account that this computer is signed in to, and belongs to the connection.

export function accountOfConnection(slug: string): string | undefined {
  const connection = getWorkspaceConfig().apps?.connections.get(slug)
  return connection?.status === 'connected' ? connection.account : undefined
}

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

/** Where a web app opens: at its account's own address, if the service has such addresses and the account's email address is known. */
export function webAddressOf(slug: string, manifest: AppManifestOf<'web'>): string {
  const entry = publicServiceOfApp(slug, manifest)
  if (!entry?.accountHome) return manifest.url
  const email = [accountOfConnection(slug), manifest.account].find((account) => account !== undefined && EMAIL.test(account))
  if (email) return entry.accountHome.replace('{account}', () => encodeURIComponent(email))
  // Earlier builds stored the account's address as the app's own.
  const [start = '', end = ''] = entry.accountHome.split('{account}')
  return manifest.url.startsWith(start) && manifest.url.endsWith(end) ? serviceHomePage(entry) : manifest.url
}
