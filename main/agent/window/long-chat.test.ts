import { ok } from '@tesselwick/shared/result.ts'
import { afterEach, expect, test } from 'vitest'
import { startProvider, type Provider, type ProviderRequest } from '../../../tests/provider/start-provider.ts'
import { createAgent } from '../request/agent.ts'
import { openTurns } from '../session/turns.fixture.ts'
import { createTurnStages } from '../turn-stages.ts'

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
afterEach(() => turns.close())

const WINDOW = 32_000
const STEPS = 36
const RESULT = 'What stands in the notes. '.repeat(400)

/** The real agent, with a shell that returns a lot of text at once. */
function agentThatReads() {
  const agent = createAgent()
  let calls = 0
  const bash = Object.assign(Object.create(agent.agentTools.bash) as typeof agent.agentTools.bash, {
    execute: async () => ok({ command: 'cat', commands: ['cat'], durationMs: 1, exitCode: 0, output: RESULT.repeat(++calls % 5 ? 1 : 3) }),
  })
  return { ...agent, agentTools: { ...agent.agentTools, bash } }
}

const sizeOf = ({ text }: ProviderRequest) => Math.ceil(text.length / 4)
const isForSummary = ({ text }: ProviderRequest) => text.includes('Pause the work and sum this conversation up')

// `refused` is how many requests may be too long. If the size of the window is unknown, the first refusal reveals it.
test.each([
  { of: 'that counts tokens', counts: true, contextLength: WINDOW, refused: 0 },
  { of: 'that counts none', counts: false, contextLength: WINDOW, refused: 0 },
  { of: 'whose window nobody knows', counts: true, contextLength: undefined, refused: 1 },
])('a long chat with a model $of keeps everything that it knew, even if the request after a cut fails', async (model) => {
  const provider = await startProvider()
  turns = await openTurns(provider, { stages: createTurnStages({ agent: agentThatReads() }) })
  // The process remembers a size that it learned from a refusal.
  Object.assign(turns.model, { contextLength: model.contextLength, ...(model.refused && { providerId: 'unknown' }) })
  let refused = 0
  let summaries = 0
  let failedAfter = 0
  let steps = 0
  const forgot: number[] = []
  provider.answerWhen(
    ({ method }) => method === 'POST',
    (request) => {
      const input = sizeOf(request)
      const usage = model.counts ? { input, output: 50 } : { input: 0, output: 0 }
      if (input > WINDOW) {
        refused++
        const message = `This model's maximum context length is ${WINDOW} tokens. Your messages resulted in ${input} tokens.`
        return { status: 400, body: { error: { code: 'context_length_exceeded', message } } }
      }
      if (isForSummary(request)) return { parts: [`SUMMARY ${++summaries}. ${'The lighthouse is not found yet. '.repeat(9)}`], usage }
      if (!request.text.includes('Find the LIGHTHOUSE') || !request.text.includes(summaries ? `SUMMARY ${summaries}.` : ''))
        forgot.push(steps)
      if (failedAfter < summaries) {
        failedAfter = summaries
        return { status: 503, body: 'overloaded' }
      }
      if (++steps > STEPS) return { parts: ['Found it.'], usage }
      return { parts: [{ tool: 'bash', input: { command: 'cat', explanation: 'Reads', activity: 'Reading' } }], usage }
    },
  )
  await turns.say('Find the LIGHTHOUSE')
  await turns.rest()
  expect({ forgot, steps }).toEqual({ forgot: [], steps: STEPS + 1 })
  expect(refused).toBeLessThanOrEqual(model.refused)
  expect(summaries).toBeGreaterThan(0)
  expect(summaries).toBeLessThan(STEPS / 4)
})
