import type { AppManifest } from '../../../src/shared/apps/manifest.ts'
import { serviceHomePage } from '../directory/entry.ts'
import { publicServiceOfApp } from '../directory/lookup.ts'

/** The site whose icon stands for an app: its service's own site, or else that of its address. API hosts have no icon themselves. */
export function appSiteFor(slug: string, manifest: AppManifest): string | undefined {
  const entry = publicServiceOfApp(slug, manifest)
  if (entry) return `https://${entry.domain}`
  const url = manifest.type === 'mcp-local' ? null : URL.parse(manifest.url)
  return url?.protocol === 'https:' ? `https://${url.hostname.replace(/^(?:api|mcp|www)\./, '')}` : undefined
}

/** The page where the person can use the service in the browser if the app's own sign-in fails. */
export function webInsteadUrl(slug: string, manifest: AppManifest): string | undefined {
  const entry = publicServiceOfApp(slug, manifest)
  return entry ? serviceHomePage(entry) : appSiteFor(slug, manifest)
}
