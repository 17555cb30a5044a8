/*
 * Asks a model for one tiny answer and sorts the result into a state that tells what the person
 * can do next. The model is first resolved through the workspace server, then asked once, and a
 * failure of either step goes through the same classifier. An abort by the caller is kept apart
 * from these failures: it is thrown and doesn't become a state.
 */
import { readModelURI, type AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { classifyProviderError } from '@tesselwick/ai-gateway/lib/provider-failure/classify-provider-error.ts'
import { PLAN_NOT_ELIGIBLE_CODES, UNPAID_CODES } from '@tesselwick/ai-gateway/lib/provider-failure/codes.ts'
import { providerErrorCodes } from '@tesselwick/ai-gateway/lib/provider-failure/evidence.ts'
import { refusesCredentials } from '@tesselwick/ai-gateway/lib/provider-failure/refusals.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { activityTelemetry } from '@tesselwick/workspace/lib/activity/requests/activity-telemetry.ts'
import { z } from 'zod'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { fetchAISDKModel } from '../fetch-model.ts'
import { reachWorkspaceServer } from '../server/server-url.ts'

/** Whether a model answers on the person's own account. */
export type AccountCheck =
  | { state: 'ready'; plan?: string }
  | { state: 'not-eligible'; plan?: string }
  | { state: 'out-of-usage'; resetsAt?: string }
  | { state: 'signed-out' }
  | { state: 'unknown'; message: string }

type Checking = {
  modelURI: AIGatewayModelURI
  signal: AbortSignal
  workspaceConfig: Pick<WorkspaceConfig, 'captureException' | 'getAIProviderConfigs' | 'modelCache'>
}

/** Sends a model the smallest possible request, in the same way as a chat. Rejects only if the caller aborts, with the caller's reason. */
export async function checkAccountWithRequest({ modelURI, signal, workspaceConfig }: Checking): Promise<AccountCheck> {
  // Without a cache from the config, each read misses and each write is dropped.
  const { captureException, getAIProviderConfigs, modelCache = { read: () => undefined, write: () => {} } } = workspaceConfig
  const configs = getAIProviderConfigs?.() ?? []
  try {
    const model = await fetchAISDKModel({
      captureException,
      configs,
      modelCache,
      modelURI,
      workspaceServerURL: await reachWorkspaceServer(),
    })
    // Resolving the model doesn't receive the signal, so an abort during it is noticed here,
    // before a request is spent.
    signal.throwIfAborted()
    if (!model.ok) return readAccountCheckFailure(model.error)
    const { generateText } = await import('ai')
    const named = readModelURI(modelURI)?.providerConfigId
    // A refusal is already the answer that is sought, so a retry would only cost time and
    // allowance. The reply's text is ignored; finishing without an error is enough.
    await generateText({
      abortSignal: signal,
      maxRetries: 0,
      model: model.value,
      prompt: 'Reply with OK.',
      telemetry: activityTelemetry({ connection: configs.find(({ id }) => id === named), purpose: 'account-check' }),
    })
    signal.throwIfAborted()
    return { state: 'ready' }
  } catch (error) {
    // Must come before the classifier, which would otherwise report the aborted request as a
    // failure of the account.
    signal.throwIfAborted()
    return readAccountCheckFailure(error)
  }
}

export function readAccountCheckFailure(error: unknown): AccountCheck {
  // Plan codes win over the tests below, so a 429 with `plan_not_eligible` is a matter of the
  // plan, not of used-up allowance.
  if (providerErrorCodes(error).some((code) => PLAN_NOT_ELIGIBLE_CODES.has(code))) return { state: 'not-eligible' }
  const { kind } = classifyProviderError(error)
  if (kind === 'usage-limit' || providerErrorCodes(error).some((code) => UNPAID_CODES.has(code))) {
    const resetsAt = resetsAtOf(error)
    return { state: 'out-of-usage', ...(resetsAt !== undefined && { resetsAt }) }
  }
  if (refusesCredentials(error)) return { state: 'signed-out' }
  return { state: 'unknown', message: messageOf(error) }
}

/**
 * Both fields are `unknown` so that an odd value in one doesn't make the whole body fail to parse.
 */
const RefusalSchema = z.object({
  error: z.object({ resets_at: z.unknown().optional(), resets_in_seconds: z.unknown().optional() }),
})

/** When used-up allowance is renewed, as an ISO time, if the provider's refusal says so. */
function resetsAtOf(error: unknown): string | undefined {
  const body = typeof error === 'object' && error !== null && 'responseBody' in error ? error.responseBody : undefined
  if (typeof body !== 'string') return undefined
  let refusal: z.infer<typeof RefusalSchema>['error']
  try {
    // A body that isn't JSON, such as an HTML page, or has another shape only costs the time; the
    // state stays `out-of-usage`.
    refusal = RefusalSchema.parse(JSON.parse(body)).error
  } catch {
    return undefined
  }
  const { resets_at, resets_in_seconds } = refusal
  // An absolute time goes before a relative one. A string is passed on unread, while a number
  // counts epoch seconds: 1767225600 gives 2026-01-01T00:00:00.000Z.
  if (typeof resets_at === 'string') return resets_at
  if (typeof resets_at === 'number') return isoTime(resets_at * 1000)
  return typeof resets_in_seconds === 'number' ? isoTime(Date.now() + resets_in_seconds * 1000) : undefined
}

/**
 * `toISOString` throws on a date out of range, so a value such as 1e300 has to be caught first.
 */
function isoTime(milliseconds: number): string | undefined {
  const date = new Date(milliseconds)
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString()
}
