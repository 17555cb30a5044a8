import { unwrap } from '@tesselwick/shared/result.ts'
import { afterEach, expect, test } from 'vitest'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import { openTurns } from '../session/turns.fixture.ts'
import { modelClientOf } from './model-client.ts'
import { CUT_OFF_NOTE, summarizeBeforePriceStep } from './price-step-summary.ts'

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
afterEach(() => turns.close())

test('an unusable summary is requested once more, both requests are counted, and a busy provider is waited for', async () => {
  turns = await openTurns(await startProvider())
  const ask = async () => {
    const errors: unknown[] = []
    const summary = await summarizeBeforePriceStep({
      captureException: (error) => void errors.push(error),
      headers: {},
      messages: [
        { role: 'system', content: 'You help.' },
        { role: 'user', content: 'Hello' },
      ],
      model: unwrap(await modelClientOf(turns.model)),
      providerOptions: {},
      signal: new AbortController().signal,
      tools: {},
    })
    return { errors: errors.length, summary }
  }
  const words = 'The user wants a plan for Monday. '.repeat(10)
  turns.provider.answer(
    { parts: ['Sure.'], usage: { input: 100, output: 2, cachedInput: 90 } },
    { parts: [words], stop: 'length', usage: { input: 110, output: 50, cachedInput: 100 } },
  )
  const { summary } = await ask()
  expect(summary?.summary).toBe(`${words.trim()}\n\n${CUT_OFF_NOTE}`)
  expect(summary?.usage).toMatchObject({ inputTokens: 210, outputTokens: 52, cacheReadTokens: 190 })

  turns.provider.answer('No.', 'No.')
  expect(await ask()).toEqual({ errors: 0, summary: undefined })
  const busy = { status: 503, body: 'busy', headers: { 'retry-after-ms': '1' } }
  turns.provider.answer(busy, words)
  expect(await ask()).toMatchObject({ errors: 0, summary: { summary: words.trim() } })
  turns.provider.answer(busy, busy, busy)
  expect(await ask()).toEqual({ errors: 1, summary: undefined })
  expect(turns.provider.requests.filter(({ method }) => method === 'POST')).toHaveLength(9)
})
