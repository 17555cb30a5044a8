import { namesSameModel } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { classifyProviderError } from '@tesselwick/ai-gateway/lib/provider-failure/classify-provider-error.ts'
import { normalize } from '@tesselwick/shared/serialize-error.ts'
import type { LanguageModelUsage, Telemetry, TelemetryOptions } from 'ai'
import { recordActivity, type RequestCall, type RequestEntry } from './record-activity.ts'

/** Makes the model client record every call in the log of requests, but none of its prompts or replies. */
export const activityTelemetry = (call: RequestCall): TelemetryOptions => ({
  integrations: [activityRecorder(call)],
  recordInputs: false,
  recordOutputs: false,
})

type Begun = {
  startedAt: number
  modelId: string
  /** The latest error. Another attempt may still succeed. */
  failure?: unknown
}

export function activityRecorder(call: RequestCall, record = recordActivity): Telemetry {
  const underWay = new Map<string, Begun>()

  const settle = (callId: string, end: (begun: Begun) => Omit<RequestEntry, 'startedAt'>) => {
    const begun = underWay.get(callId)
    if (!begun) return
    underWay.delete(callId)
    const { startedAt, modelId } = begun
    record(call, { durationMs: Date.now() - startedAt, modelRequested: modelId, startedAt, ...end(begun) })
  }
  /** The client reports a failed step first and then the failed call. Only the first report counts. */
  const fail = (event: unknown) => settle((event as { callId: string }).callId, ({ failure }) => failureOf(failure))

  return {
    // Because inputs and outputs aren't recorded, the events below don't carry the reason of a failure. It is caught here.
    async executeLanguageModelCall({ callId, execute }) {
      const begun = underWay.get(callId)
      try {
        const answer = await execute()
        if (begun) watchStream(answer, (failure) => (begun.failure = failure))
        return answer
      } catch (error) {
        if (begun) begun.failure = error
        throw error
      }
    },
    onLanguageModelCallStart({ callId, modelId }) {
      underWay.set(callId, { startedAt: Date.now(), modelId })
    },
    onStepEnd({ callId, finishReason, response, usage }) {
      settle(callId, ({ failure, modelId }) => ({
        // A step also ends normally when an error occurred in the middle of its stream.
        ...(finishReason === 'error' ? failureOf(failure) : { status: 'finished' }),
        finishReason,
        modelServed: response.modelId && !namesSameModel(modelId, response.modelId) ? response.modelId : null,
        responseId: response.id,
        ...usageColumns(usage),
      }))
    },
    onStepError: fail,
    onError: fail,
    onAbort: ({ callId }) => settle(callId, () => ({ status: 'stopped' })),
  }
}

type Part = { type: string; error?: unknown }

/** Reports errors that occur after the reply has begun: an error among its parts, or a lost connection. */
function watchStream(answer: unknown, tell: (failure: unknown) => void) {
  const streamed = answer as { stream?: ReadableStream<Part> }
  const watching = {
    transform(part: Part, controller: TransformStreamDefaultController<Part>) {
      if (part.type === 'error') tell(part.error)
      controller.enqueue(part)
    },
    cancel: tell,
  }
  streamed.stream &&= streamed.stream.pipeThrough(new TransformStream(watching))
}

function failureOf(error: unknown): Pick<RequestEntry, 'error' | 'status'> {
  if (error === undefined) return { status: 'failed' }
  if (error instanceof Error && error.name === 'AbortError') return { status: 'stopped' }
  const status = classifyProviderError(error).kind === 'usage-limit' ? 'limited' : 'failed'
  return { status, error: error instanceof Error ? error.message : typeof error === 'string' ? error : JSON.stringify(normalize(error)) }
}

function usageColumns(usage: LanguageModelUsage | undefined) {
  return {
    inputTokens: usage?.inputTokens ?? null,
    cacheReadTokens: usage?.inputTokenDetails.cacheReadTokens ?? null,
    cacheWriteTokens: usage?.inputTokenDetails.cacheWriteTokens ?? null,
    outputTokens: usage?.outputTokens ?? null,
    reasoningTokens: usage?.outputTokenDetails.reasoningTokens ?? null,
  }
}
