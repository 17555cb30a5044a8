/*
 * Runs the summary request against a test provider whose answers are set in advance. One call may
 * send several requests, so the answers must be given in the order in which they are used up.
 */
import { unwrap } from '@tesselwick/shared/result.ts'
import { afterEach, expect, test } from 'vitest'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import { openTurns } from '../session/turns.fixture.ts'
import { modelClientOf } from './model-client.ts'
import { CUT_OFF_NOTE, summarizeBeforePriceStep } from './price-step-summary.ts'

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
afterEach(() => turns.close())

test('a summary that is too short is requested once more, and a failure is left to the step', async () => {
  turns = await openTurns(await startProvider())
  const ask = async () =>
    summarizeBeforePriceStep({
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
  // This is 339 characters when trimmed, above the minimum of 200, so it counts as a summary even
  // though it is cut off.
  const words = 'The user wants a plan for Monday. '.repeat(10)
  turns.provider.answer(
    { parts: ['Sure.'], usage: { input: 100, output: 2, cachedInput: 90 } },
    { parts: [words], stop: 'length', usage: { input: 110, output: 50, cachedInput: 100 } },
  )
  const { isShort, summary, usage } = await ask()
  expect({ isShort, summary }).toEqual({ summary: `${words.trim()}\n\n${CUT_OFF_NOTE}` })
  // Both requests are paid for, so their counts are added: 100 + 110, 2 + 50 and 90 + 100.
  expect(usage).toMatchObject({ inputTokens: 210, outputTokens: 52, cacheReadTokens: 190 })

  // Both answers are too short, so the longer one is kept, here the first.
  turns.provider.answer('A plan for Monday.', 'No.')
  expect(await ask()).toMatchObject({ isShort: true, summary: 'A plan for Monday.' })
  turns.provider.answer({ status: 503, body: 'busy' })
  await expect(ask()).rejects.toMatchObject({ statusCode: 503 })
  turns.provider.answer({ status: 400, body: { error: { message: 'max_tokens is too large: 8000' } } }, words)
  expect(await ask()).toMatchObject({ summary: words.trim() })
  const requests = turns.provider.requests.filter(({ method }) => method === 'POST')
  // The calls sent 2, 2, 1 and 2 requests. The 503 wasn't repeated, and only the repeat after the
  // 400 has no limit.
  expect(requests.map(({ body }) => body.max_tokens)).toEqual([8000, 8000, 8000, 8000, 8000, 8000, undefined])
})
