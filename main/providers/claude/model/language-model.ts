import type { ModelClient } from '../../clients/client-maker.ts'
import { collect } from './collect.ts'

/** The connection for which a model's steps run. */
export type ClaudeAccountConnection = { configDir?: string; executablePath: string; providerConfigId: string }
export type CallOptions = Parameters<ModelClient['doStream']>[0]
export type StreamPart = Awaited<ReturnType<ModelClient['doStream']>>['stream'] extends ReadableStream<infer Part> ? Part : never

/**
 * Creates clients of the model library for a Claude plan's models. Each step of the agent is one streamed call, as with any other provider.
 */
export function createClaudeAccountLanguageModel(connection: ClaudeAccountConnection): (modelId: string) => ModelClient {
  return (modelId) => {
    const doStream: ModelClient['doStream'] = (options) => Promise.resolve({ stream: streamStep(connection, modelId, options) })
    return {
      specificationVersion: 'v4',
      provider: 'claude-account',
      modelId,
      supportedUrls: {},
      doStream,
      doGenerate: async (options) => collect((await doStream(options)).stream),
    }
  }
}

/** Loaded on demand: the code that drives the program takes a while to load, and the app's start doesn't need it. */
let loaded: Promise<typeof import('./run-step.ts')> | undefined
const load = () => (loaded ??= import('./run-step.ts'))

/** Ends the processes of all sessions. Settles once they have written the end of their conversations. */
export async function endClaudeSessions(): Promise<void> {
  if (loaded) await (await import('./processes.ts')).closeClaudeSessions()
}

/** Deletes all that Claude Code keeps of these sessions. */
export async function forgetClaudeSessions(configDir: string, sessions: readonly string[]): Promise<void> {
  if (loaded) (await import('./processes.ts')).endProcessesOf(sessions)
  await (await import('../continuation/sweep.ts')).removeSessionRecords(configDir, sessions)
}

function streamStep(connection: ClaudeAccountConnection, modelId: string, options: CallOptions): ReadableStream<StreamPart> {
  const ending = new AbortController()
  const signal = options.abortSignal ? AbortSignal.any([options.abortSignal, ending.signal]) : ending.signal
  let parts: AsyncGenerator<StreamPart, void, void> | undefined
  return new ReadableStream<StreamPart>({
    async pull(controller) {
      parts ??= (await load()).runStep({ connection, modelId, options, signal })
      const { done, value } = await parts.next()
      if (done) controller.close()
      else controller.enqueue(value)
    },
    async cancel() {
      ending.abort()
      await parts?.return()
    },
  })
}
