import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { SignInPlace } from '../../../src/shared/apps/listed-app.ts'
import type { AppInfo } from '../../../src/shared/apps/manifest.ts'
import { credentialOrigin } from '../connections/credentials.ts'
import { noteAccount, recordConnection, requireAppsConfig } from '../connections/standing.ts'
import { withMcpClient } from '../mcp/client.ts'
import { describeMcpFailure } from '../mcp/failures.ts'
import { listMcpTools } from '../mcp/lists.ts'
import { loadApp } from '../records/read-apps.ts'
import { runAppTest } from '../checks/run-app-test.ts'
import { SignInError, SupersededSignInError } from './begin-sign-in.ts'
import { closeFlow, type ApiFlow, type McpFlow, type PendingFlow } from './pending-flows.ts'

type CompletedSignIn = { opensIn: SignInPlace; slug: string; toolCount?: number }

/** The person's browser shows an empty page meanwhile. */
const REDEEM_TIMEOUT_MS = 60_000
const API_TEST_TIMEOUT_MS = 20_000
const MCP_LIST_TIMEOUT_MS = 60_000

/**
 * Turns the code that a browser brought back into a sign-in and connects the app. The flow must already be removed from the pending ones,
 * so that it isn't completed twice. `issuer` is the sender according to the browser.
 */
export async function completeMcpOAuth(
  flow: PendingFlow,
  { code, issuer }: { code: string; issuer?: string | undefined },
): Promise<Result<CompletedSignIn, SignInError>> {
  if (flow.kind === 'api') return completeApiOAuth(flow, code)
  const { opensIn, slug } = flow
  try {
    await untilAborted(flow.transport.finishAuth(code, issuer), AbortSignal.timeout(REDEEM_TIMEOUT_MS))
    noteAccount(slug)
    const app = await loadApp(slug)
    if (!app.ok) {
      requireAppsConfig().disconnect(slug)
      return fail(new SignInError('connect', `Signed in, but app "${slug}" no longer exists.`))
    }
    const toolCount = await countTools(app.value, flow)
    if (toolCount === undefined) {
      const message = `Signed in, but app "${slug}" now points at another server. Ask the user to sign in again with connect_app.`
      return fail(new SignInError('unauthorized', message))
    }
    if (flow.givenUp.aborted) return fail(new SupersededSignInError())
    // Pass the manifest that was tested: the agent may have written another one meanwhile.
    recordConnection(slug, { status: 'connected', connectedAt: Date.now(), manifestHash: app.value.manifestHash, toolCount })
    return ok({ opensIn, slug, toolCount })
  } catch (cause) {
    return fail(new SignInError('unauthorized', describeMcpFailure(cause), cause))
  } finally {
    await closeFlow(flow)
  }
}

/** Tests the app's current server. Undefined if the sign-in was for another one. */
async function countTools({ manifest }: AppInfo, { provider, url }: McpFlow): Promise<number | undefined> {
  if (manifest.type !== 'mcp' || credentialOrigin(manifest) !== new URL(url).origin) return undefined
  const signal = AbortSignal.timeout(MCP_LIST_TIMEOUT_MS)
  const listed = await withMcpClient(
    provider,
    { url: manifest.url, auth: { kind: 'none' } },
    (client) => listMcpTools(client, { signal }),
    signal,
  )
  if (!listed.ok) throw listed.error
  return listed.value.length
}

/** An API counts as connected once the app's own test passes with the new token. */
async function completeApiOAuth(flow: ApiFlow, code: string): Promise<Result<CompletedSignIn, SignInError>> {
  const { givenUp, opensIn, slug } = flow
  try {
    await untilAborted(flow.redeem(code), AbortSignal.timeout(REDEEM_TIMEOUT_MS))
    noteAccount(slug)
  } catch (cause) {
    return fail(new SignInError('unauthorized', describeMcpFailure(cause), cause))
  } finally {
    await closeFlow(flow)
  }
  const signal = AbortSignal.any([givenUp, AbortSignal.timeout(API_TEST_TIMEOUT_MS)])
  try {
    givenUp.throwIfAborted()
    const { checks, passed } = await runAppTest(slug, signal)
    if (passed) return ok({ opensIn, slug })
    const why = checks.find(({ status }) => status === 'fail')?.detail ?? 'no check passed'
    return fail(new SignInError('connect', `Signed in, but the app's test failed: ${why}`))
  } catch (cause) {
    return fail(new SignInError('connect', `Signed in, but the app's test failed: ${describeMcpFailure(cause)}`, cause))
  }
}
