import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { readText } from '../../base/files/read-text.ts'
import { setProviderAuthHeaders } from './headers.ts'
import { sendToProvider } from './send-to-provider.ts'

/** What the person is waiting for must not be held up for long. */
const ASK_WITHIN_MS = 3000
/** Ollama also returns a model's licence and vocabulary. */
const MAX_ANSWER_BYTES = 20 * 1024 * 1024

/** Asks a server what only its kind can tell. Returns its answer, or undefined if there is none. */
export async function askServer(config: AIProviderConfig, url: string, body?: object): Promise<unknown> {
  const headers = new Headers({ accept: 'application/json', 'content-type': 'application/json' })
  setProviderAuthHeaders(headers, config)
  try {
    const response = await sendToProvider({
      url,
      headers,
      method: body ? 'POST' : 'GET',
      signal: AbortSignal.timeout(ASK_WITHIN_MS),
      ...(body && { body: JSON.stringify(body) }),
    })
    if (response.ok) return JSON.parse(await readText(response, MAX_ANSWER_BYTES)) as unknown
    await response.body?.cancel()
  } catch {
    // An older server, or another one at this address. Callers manage without the answer.
  }
  return undefined
}
