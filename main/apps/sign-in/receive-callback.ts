import path from 'node:path'
import type { SignInPlace } from '../../../src/shared/apps/listed-app.ts'
import { readFile } from '../../base/files/own-data.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import type { AuthCallbackReceiver, LandingPage } from '../../platform/sign-in/callbacks.ts'
import { redactorFor } from '../connections/redaction.ts'
import { MAX_REFUSAL_LENGTH, settleConnection } from '../connections/standing.ts'
import { appEventOf } from '../guides/app-event.ts'
import { loadApp } from '../records/read-apps.ts'
import { appChanged } from '../stores/app-changed.ts'
import { closeFlow, forgetFlow } from './pending-flows.ts'
import { catalogEntryForApp } from '../directory/lookup.ts'
import { catalogIconFor, getDirectoryIconsDir } from '../icons/directory-icons.ts'
import { findAppIcon } from '../icons/own-icon.ts'

type CallbackOutcome =
  | { outcome: 'connected' | 'declined' | 'refused'; slug: string; opensIn: SignInPlace }
  | { outcome: 'failed'; slug: string; opensIn: SignInPlace; error: string }
  | { outcome: 'expired' }
type Query = Partial<Record<'code' | 'error' | 'error_description' | 'iss' | 'state', string>>

/** Handles a browser that returns from an app's sign-in page. It changes nothing unless its state belongs to a pending sign-in. */
export async function receiveAppCallback({ code, error, error_description: description, iss, state }: Query): Promise<CallbackOutcome> {
  // Remove the flow before the first `await`, so that a browser that returns twice finds nothing the second time.
  const flow = state && hasWorkspaceConfig() ? forgetFlow(state) : undefined
  if (!flow) return { outcome: 'expired' }
  const { givenUp, opensIn, slug } = flow
  const failed = async (words: string): Promise<CallbackOutcome> => {
    const app = await loadApp(slug)
    // Agents read the message, and a server may quote the new token in it.
    const error = app.ok ? redactorFor(slug, app.value.manifest, undefined)(words) : words
    // If another computer has removed the app meanwhile, nothing is recorded.
    if (app.ok && !givenUp.aborted) await settleConnection(slug, { status: 'failed', error })
    return { outcome: 'failed', slug, opensIn, error }
  }
  if (error || !code) {
    await closeFlow(flow)
    if (!error) return failed('The service sent the sign-in back without finishing it.')
    const words = (description ? `${error}: ${description}` : error).slice(0, MAX_REFUSAL_LENGTH)
    switch (whoRefusedSignIn(error, description)) {
      case 'person':
        await settleConnection(slug, { status: 'declined' })
        return { outcome: 'declined', slug, opensIn }
      case 'service':
        await settleConnection(slug, { status: 'failed', ended: 'refused', error: words })
        return { outcome: 'refused', slug, opensIn }
      case 'nobody':
        return failed(words)
    }
  }
  const { completeMcpOAuth } = await import('./complete-sign-in.ts')
  const completed = await completeMcpOAuth(flow, { code, issuer: iss })
  // Meanwhile the person disconnected, declined, moved or removed the app. Leave it that way.
  if (givenUp.aborted) return { outcome: 'expired' }
  if (!completed.ok) return failed(completed.error.message)
  appChanged(slug, await appEventOf(slug, { event: 'connected' }))
  return { outcome: 'connected', slug, opensIn }
}

/** Server faults, not refusals: the same sign-in may work in a minute. */
const FAULTS = new Set(['server_error', 'temporarily_unavailable'])
/** Services use the same code when an organization blocks the app as when a person presses Cancel. The description tells them apart. */
const OF_ORGANIZATION = /\b(?:admin|administrator|approv\w*|blocked|not allowed|organi[sz]ation|policy|restricted|workspace)\b/i

export function whoRefusedSignIn(error: string, description = ''): 'nobody' | 'person' | 'service' {
  if (FAULTS.has(error)) return 'nobody'
  const isCancel = /^(?:access_denied|consent_required|(?:user_)?(?:cancell?ed|denied)(?:_\w+)?)$/i.test(error)
  return isCancel && !OF_ORGANIZATION.test(description) ? 'person' : 'service'
}

/** Called by the callback server. Returns the page that the browser shows. */
export const receiveAppSignIn: AuthCallbackReceiver = async (params) => {
  const ended = await receiveAppCallback(params)
  return ended.outcome === 'expired' ? { kind: 'expired' } : { ...(await landingPageOf(ended)), isInApp: ended.opensIn === 'tab' }
}

async function landingPageOf({ outcome, slug }: Exclude<CallbackOutcome, { outcome: 'expired' }>): Promise<LandingPage> {
  const app = await loadApp(slug)
  const name = app.ok ? app.value.name : slug
  if (outcome === 'failed') return { kind: 'failed', connecting: name }
  const mark = await appMark(slug)
  const service = { name, ...(mark && { mark }) }
  if (outcome === 'declined') return { kind: 'declined', service }
  if (outcome === 'refused') return { kind: 'declined', headline: `${name} won’t let this account connect directly`, service }
  return { kind: 'connected', service }
}

/** An app's picture as a data address, for pages outside the app's windows. */
async function appMark(slug: string): Promise<string | undefined> {
  const loaded = await loadApp(slug)
  if (!loaded.ok) return undefined
  const own = await findAppIcon(slug).catch(() => undefined)
  if (own) return dataAddress(own.bytes, own.fileName)
  const entry = catalogEntryForApp(slug, loaded.value.manifest)
  const icon = entry && (await catalogIconFor(entry))
  if (!icon) return undefined
  const name = path.posix.basename(icon)
  return readFile(path.join(getDirectoryIconsDir(), name)).then(
    (bytes) => dataAddress(bytes, name),
    () => undefined,
  )
}

const dataAddress = (bytes: Uint8Array, name: string) =>
  `data:${name.endsWith('.svg') ? 'image/svg+xml' : 'image/png'};base64,${Buffer.from(bytes).toString('base64')}`
