import { namesSameModel } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { classifyProviderError } from '@tesselwick/ai-gateway/lib/provider-failure/classify-provider-error.ts'
import type { LanguageModelUsage, Telemetry, TelemetryOptions } from 'ai'
import { recordActivity, type RequestCall, type RequestEntry } from './record-activity.ts'

/** Has the model client write every call of a generation into the log of requests, without a word of what was said. */
export const activityTelemetry = (call: RequestCall): TelemetryOptions => ({
  integrations: [activityRecorder(call)],
  recordInputs: false,
  recordOutputs: false,
})

export function activityRecorder(call: RequestCall, record = recordActivity): Telemetry {
  const underWay = new Map<string, { startedAt: number; modelId: string }>()

  const settle = (callId: string, end: (modelRequested: string | undefined) => Omit<RequestEntry, 'startedAt'>) => {
    const begun = underWay.get(callId)
    if (!begun) return
    underWay.delete(callId)
    const { startedAt, modelId } = begun
    record(call, { durationMs: Date.now() - startedAt, modelRequested: modelId, startedAt, ...end(modelId) })
  }
  /** The client hands over a failure of a step, and then that of the whole call. */
  const fail = (event: unknown) => {
    const { callId, error } = event as { callId: string; error: unknown }
    settle(callId, () => failureOf(error))
  }

  return {
    onLanguageModelCallStart({ callId, modelId }) {
      underWay.set(callId, { startedAt: Date.now(), modelId })
    },
    onStepEnd({ callId, finishReason, model, response, usage }) {
      settle(callId, (modelRequested = model.modelId) => ({
        // An error in the middle of the stream ends the step like any other.
        status: finishReason === 'error' ? 'failed' : 'finished',
        finishReason,
        modelServed: response.modelId && !namesSameModel(modelRequested, response.modelId) ? response.modelId : null,
        responseId: response.id,
        ...usageColumns(usage),
      }))
    },
    onStepError: fail,
    onError: fail,
    onAbort: ({ callId }) => settle(callId, () => ({ status: 'stopped' })),
  }
}

function failureOf(error: unknown): Pick<RequestEntry, 'error' | 'status'> {
  if (error instanceof Error && error.name === 'AbortError') return { status: 'stopped' }
  const status = classifyProviderError(error).kind === 'usage-limit' ? 'limited' : 'failed'
  return { status, error: error instanceof Error ? error.message : String(error) }
}

export function usageColumns(usage: LanguageModelUsage | undefined) {
  return {
    inputTokens: usage?.inputTokens ?? null,
    cacheReadTokens: usage?.inputTokenDetails.cacheReadTokens ?? null,
    cacheWriteTokens: usage?.inputTokenDetails.cacheWriteTokens ?? null,
    outputTokens: usage?.outputTokens ?? null,
    reasoningTokens: usage?.outputTokenDetails.reasoningTokens ?? null,
  }
}
