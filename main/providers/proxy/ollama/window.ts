import { baseURLWithDefault, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { z } from 'zod'
import { askServer } from '../ask-server.ts'

/** With this, there is room for a chat's first request and some work. Each doubling takes more of the computer's memory. */
const SMALLEST = 16_384
/** What Ollama recommends for agents, and most computers can hold. A larger window is only used if the person has set one. */
const LARGEST = 32_768
/** Room for the reply. */
const REPLY_TOKENS = 4096
/** Code and most languages need fewer tokens than this says. In Chinese, for example, a character of three bytes can be a token. */
const BYTES_PER_TOKEN = 3

/** `parameters` are lines such as `num_ctx 8192`. */
const ShownSchema = z.object({ model_info: z.record(z.string(), z.unknown()), parameters: z.string().default('') })
const RunningSchema = z.object({ models: z.array(z.object({ name: z.string(), context_length: z.number().optional() })) })

type OllamaWindow = {
  /** The window to ask for with the request. */
  tokens: number
  /** How far it can grow with the chat. */
  largest: number
}

/**
 * Chooses the window for a request. By default, Ollama reads only the last 4,096 tokens. A window that a running model already has is kept if
 * it is large enough, because the model would have to be loaded again. Undefined if the server isn't an Ollama that can tell.
 */
export async function windowFor(config: AIProviderConfig, model: string, bytes: number): Promise<OllamaWindow | undefined> {
  const address = baseURLWithDefault(config).replace(/\/v1$/, '')
  const shown = ShownSchema.safeParse(await askServer(config, `${address}/api/show`, { model }))
  if (!shown.success) return undefined
  const running = RunningSchema.safeParse(await askServer(config, `${address}/api/ps`))
  const loaded = running.data?.models.find(({ name }) => name === model || name === `${model}:latest`)?.context_length ?? 0
  const set = Number(/^num_ctx\s+(\d+)/m.exec(shown.data.parameters)?.[1] ?? 0)
  const [, most] = Object.entries(shown.data.model_info).find(([name]) => name.endsWith('.context_length')) ?? []
  const largest = Math.min(typeof most === 'number' ? most : Infinity, Math.max(LARGEST, loaded, set))
  const needed = bytes / BYTES_PER_TOKEN + REPLY_TOKENS
  if (loaded >= Math.min(needed, largest)) return { tokens: loaded, largest }
  let tokens = Math.max(SMALLEST, set)
  while (tokens < needed && tokens < largest) tokens *= 2
  return { tokens: Math.min(tokens, largest), largest }
}
