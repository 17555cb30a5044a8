import type { AppAuth, AppManifest } from '../../../src/shared/apps/manifest.ts'
import { userInfo } from './credentials.ts'
import { requireAppsConfig } from './standing.ts'

/** A secret as servers echo it: in an address, in a form, in JSON, and packed for a header. */
function formsOf(secret: string): string[] {
  const inAddress = encodeURIComponent(secret)
  const packed = Buffer.from(secret).toString('base64')
  return [
    secret,
    inAddress,
    inAddress.replaceAll(/%[\dA-F]{2}/g, (code) => code.toLowerCase()),
    new URLSearchParams([['', secret]]).toString().slice(1),
    JSON.stringify(secret).slice(1, -1),
    packed,
    packed.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, ''),
  ]
}

/** Takes a credential out of what the agent reads, in every form in which it can stand there. */
export function redactCredential(text: string, credential: string | undefined, auth?: AppAuth): string {
  if (!credential) return text
  const carried = auth?.kind === 'basic' ? [credential, userInfo(auth, credential)] : [credential]
  const forms = Array.from(new Set(carried.flatMap(formsOf))).toSorted((one, other) => other.length - one.length)
  return forms.reduce((left, form) => left.replaceAll(form, '[REDACTED]'), text)
}

/** Goes over everything that an app's answer hands to the agent. */
export function redactorFor(slug: string, manifest: AppManifest, credential: string | undefined): (text: string) => string {
  const auth = manifest.type === 'api' ? manifest.auth : undefined
  const tokens =
    manifest.type === 'mcp' && manifest.auth.kind === 'oauth' ? requireAppsConfig().oauth?.store.getTokens(slug)?.value : undefined
  return (text) => redactCredential(redactCredential(redactCredential(text, credential, auth), tokens?.access_token), tokens?.refresh_token)
}
