/*
 * Checks the reason and the countdown shown while a turn waits for a provider, with the current
 * time fixed at 0.
 */
import { expect, test } from 'vitest'
import { waitWords } from './provider-wait.ts'

const busy = { kind: 'api-call', classification: 'rate-limit', message: 'slow', statusCode: 429 } as const
const down = { kind: 'api-call', classification: 'transient', message: 'fetch failed' } as const

// 8200 ms left is shown as 0:09, because a started second counts as whole. An end that is missing
// or already reached gives no time. The last case adds a status code to the same failure, which
// turns "can’t be reached" into "has a problem".
test.each([
  [{ error: busy, provider: 'openai', until: new Date(8200) }, 'OpenAI limits requests', 'trying again in 0:09'],
  [{ error: busy, provider: 'openai', providerName: 'Work' }, 'Work limits requests', 'trying again'],
  [{ error: down, provider: 'anthropic', until: new Date(0) }, 'Anthropic can’t be reached', 'trying again'],
  [{ error: down, provider: 'ollama', until: new Date(61_000) }, 'Ollama doesn’t answer', 'trying again in 1:01'],
  [{ error: { ...down, statusCode: 503 } }, 'The provider has a problem', 'trying again'],
])('waiting for a provider is shown with its reason and its end: %j', (wait, why, next) => {
  expect(waitWords(wait, 0)).toEqual({ why, next })
})

test('a provider that sends nothing is named', () => {
  expect([{ provider: 'openai' }, {}].map((wait) => waitWords(wait, 0).why)).toEqual(['Waiting for OpenAI', 'Waiting for the provider'])
})
