/*
 * Drives the real agent through conversations that outgrow a small model window and checks that
 * its first task survives the cuts. A scripted provider decides from a request's text whether it
 * is too long, asks for a summary or is an ordinary step, and answers accordingly. The tests start
 * that provider first, open the turns on it, set the window and the answers, and only then say
 * something and wait for rest. The expectations come from counters that the answering function
 * fills and from the stored transcript.
 */
import { ok } from '@tesselwick/shared/result.ts'
import { afterEach, expect, test } from 'vitest'
import { describeMessageError } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { startProvider, type Provider, type ProviderRequest, type RawAnswer, type Reply } from '../../../tests/provider/start-provider.ts'
import { createAgent } from '../request/agent.ts'
import { openTurns } from '../session/turns.fixture.ts'
import { createTurnStages } from '../turn-stages.ts'

/**
 * Assigned inside the tests, so that the hook below closes the turns even if an expectation fails.
 */
let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
afterEach(() => turns.close())

/**
 * Measured in the units of `sizeOf`, so a request may hold 128,000 characters.
 */
const WINDOW = 32_000
const STEPS = 36
/**
 * 26 characters repeated 400 times make 10,400, or 2,600 tokens by `sizeOf`. About a dozen such
 * results fill the window.
 */
const RESULT = 'What stands in the notes. '.repeat(400)

/** The real agent, with a shell that returns a lot of text at once. */
function agentThatReads() {
  const agent = createAgent()
  let calls = 0
  // The copy inherits everything but `execute` from the real tool, which itself stays unchanged.
  // Spreading the tool instead would lose whatever it inherits.
  const bash = Object.assign(Object.create(agent.agentTools.bash) as typeof agent.agentTools.bash, {
    // Every fifth result is three times as long, 7,800 tokens instead of 2,600, so the window also
    // has to cope with a sudden jump.
    execute: async () => ok({ command: 'cat', commands: ['cat'], durationMs: 1, exitCode: 0, output: RESULT.repeat(++calls % 5 ? 1 : 3) }),
  })
  return { ...agent, agentTools: { ...agent.agentTools, bash } }
}

const sizeOf = ({ text }: ProviderRequest) => Math.ceil(text.length / 4)
/**
 * Recognizes the request by a phrase of the agent's own prompt. If that wording changes, summaries
 * would be answered like ordinary steps.
 */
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
      // The same estimate decides on refusals and is reported as usage, so the two can't
      // contradict each other.
      const input = sizeOf(request)
      const usage = model.counts ? { input, output: 50 } : { input: 0, output: 0 }
      if (input > WINDOW) {
        refused++
        // With an unknown window, this text is the only place where the agent can find the limit.
        const message = `This model's maximum context length is ${WINDOW} tokens. Your messages resulted in ${input} tokens.`
        return { status: 400, body: { error: { code: 'context_length_exceeded', message } } }
      }
      // The number lets the next check tell the latest summary from older ones. The lower-case
      // "lighthouse" can't be mistaken for the task, because that check respects case.
      if (isForSummary(request)) return { parts: [`SUMMARY ${++summaries}. ${'The lighthouse is not found yet. '.repeat(9)}`], usage }
      // Before the first summary the second search is for an empty string, which always matches,
      // so only the task counts. The final dot keeps "SUMMARY 1." from matching "SUMMARY 10.".
      if (!request.text.includes('Find the LIGHTHOUSE') || !request.text.includes(summaries ? `SUMMARY ${summaries}.` : ''))
        forgot.push(steps)
      // Fails the first ordinary request after a summary, once: with one summary, 0 < 1 fails, and
      // the retry finds 1 < 1. The check above has already run, so both attempts must contain
      // everything.
      if (failedAfter < summaries) {
        failedAfter = summaries
        return { status: 503, body: 'overloaded' }
      }
      // Requests 1 to 36 get a tool call. The 37th gets plain text, which ends the turn, hence
      // `STEPS + 1` below.
      if (++steps > STEPS) return { parts: ['Found it.'], usage }
      return { parts: [{ tool: 'bash', input: { command: 'cat', explanation: 'Reads', activity: 'Reading' } }], usage }
    },
  )
  await turns.say('Find the LIGHTHOUSE')
  await turns.rest()
  expect({ forgot, steps }).toEqual({ forgot: [], steps: STEPS + 1 })
  expect(refused).toBeLessThanOrEqual(model.refused)
  expect(summaries).toBeGreaterThan(0)
  // At most 8 summaries for 36 steps, so a cut has to free room for several more steps.
  expect(summaries).toBeLessThan(STEPS / 4)
})

const busy = { status: 503, body: 'overloaded' }
const SUMMARY = `SUMMARY. ${'The lighthouse is not found yet. '.repeat(9)}`
const unpaid = { status: 402, body: { error: { message: 'You have no credits left.' } } }
/** What happens in turn when the agent has to sum up a full window. After `ends`, the person tries again. */
const FAILURES: readonly { of: string; answers: (Reply | RawAnswer | string)[]; ends?: boolean }[] = [
  { of: 'an overloaded provider', answers: [busy, busy, busy, SUMMARY] },
  { of: 'a lost connection', answers: [{ parts: ['Gone'], stream: { dropAt: 0 } }, SUMMARY] },
  { of: 'credits that are used up', answers: [unpaid, SUMMARY], ends: true },
  { of: 'a provider that stays overloaded', answers: [...Array.from({ length: 6 }, () => busy), SUMMARY], ends: true },
  { of: 'a model that says too little', answers: ['I read notes.', 'No.'] },
]

test('an agent still knows its first task after several full windows, however its provider failed when they were full', async () => {
  const provider = await startProvider()
  turns = await openTurns(provider, { stages: createTurnStages({ agent: agentThatReads() }) })
  Object.assign(turns.model, { contextLength: WINDOW })
  // One queue for all failures: only requests for a summary take from it, so a retry gets the next
  // entry.
  const answers = FAILURES.flatMap((failure) => failure.answers)
  let steps = 0
  const forgot: number[] = []
  provider.answerWhen(
    ({ method }) => method === 'POST',
    (request) => {
      if (sizeOf(request) > WINDOW) throw new Error('The request was too long')
      if (isForSummary(request)) return answers.shift() ?? SUMMARY
      steps++
      if (!request.text.includes('Find the LIGHTHOUSE') || request.text.includes('You left no notes')) forgot.push(steps)
      // Once the last failure has been played, the next ordinary request ends the conversation.
      if (!answers.length) return 'Found it.'
      const usage = { input: sizeOf(request), output: 50 }
      return { parts: [{ tool: 'bash', input: { command: 'cat', explanation: 'Reads', activity: 'Reading' } }], usage }
    },
  )
  await turns.say('Find the LIGHTHOUSE')
  await turns.rest()
  const ends: unknown[] = []
  for (const _ of FAILURES.filter(({ ends: isEnd }) => isEnd)) {
    // Must be read before the turn runs again, while the last message is still the one that
    // failed.
    const { error } = (await turns.transcript()).at(-1)!.metadata
    ends.push(error?.statusCode)
    turns.runAgain(turns.model)
    await turns.rest()
  }
  // Three refusals in a row and a lost connection are overcome within the turn, so only the other
  // two errors reach the person.
  expect({ ends, forgot }).toEqual({ ends: [402, 503], forgot: [] })
  const markers = (await turns.transcript()).flatMap(({ parts }) => parts.filter((part) => part.type === 'data-contextRollover'))
  // One marker for each filled window: failed attempts leave none.
  expect(markers).toHaveLength(FAILURES.length)
  const short = markers.at(-1)?.data.summary
  // The last two answers were too short to serve alone. The first task, the previous summary and
  // the tool results must therefore come from what the agent already had.
  for (const known of ['Find the LIGHTHOUSE', 'SUMMARY.', 'What stands in the notes.', 'I read notes.']) expect(short).toContain(known)
})

test('a message that is too long for the model is refused once, and a shorter one is answered', async () => {
  const provider = await startProvider()
  turns = await openTurns(provider, { stages: createTurnStages({ agent: agentThatReads() }) })
  Object.assign(turns.model, { contextLength: WINDOW })
  provider.answerWhen(
    ({ method }) => method === 'POST',
    (request) => {
      if (isForSummary(request)) return `SUMMARY. ${'Much was pasted. '.repeat(20)}`
      return sizeOf(request) > WINDOW
        ? { status: 400, body: { error: { code: 'context_length_exceeded', message: 'Too long' } } }
        : 'Read it.'
    },
  )
  // Counts requests for a summary too, so a hidden attempt to shorten the conversation would show.
  const asked = () => provider.requests.filter(({ method }) => method === 'POST').length
  await turns.say('Find the LIGHTHOUSE')
  await turns.rest()
  for (const sent of [2, 3]) {
    // 240,000 characters are 60,000 tokens, nearly twice the window, in a single message.
    if (sent === 2) await turns.say('A long log. '.repeat(20_000))
    else turns.runAgain(turns.model)
    await turns.rest()
    expect(asked()).toBe(sent)
    const { error } = (await turns.transcript()).at(-1)!.metadata
    expect(error && describeMessageError(error).summary).toBe('This is more than the model can read at once')
  }
  await turns.say('Never mind')
  await turns.rest()
  expect((await turns.transcript()).at(-1)?.metadata.error).toBeUndefined()
  // The earlier conversation reached the model as a summary, which is how the short message fits
  // despite the long one before it.
  expect(provider.requests.at(-1)?.text.includes('SUMMARY.')).toBe(true)
})
