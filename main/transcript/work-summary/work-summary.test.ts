/*
 * Checks work summaries from the prompt to the saved line. The prompt, and whether a summary is
 * needed, are tested on turns built by an in-memory session. The summarizing tests go through
 * `createEnded`, whose model answer stays pending until the test resolves it, so the transcript
 * can change in between. Its `savePart` writes back into the same session that the reads copy, so
 * a later read sees the saved line. The last test sends `askSummaryModel` through a gateway server
 * to a provider started for the test.
 */
import { AIProviderConfigIdSchema, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { call, createSession, note, text, thought } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createActor } from 'xstate'
import { startProvider } from '../../../tests/provider/start-provider.ts'
import { publisher } from '../../base/publisher.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { fetchModelsForProvider } from '../../providers/model-lists/fetch-models.ts'
import { createAIGatewayApp } from '../../providers/proxy/gateway-app.ts'
import { workspaceServerLogic } from '../../providers/server/workspace-server.ts'
import { askSummaryModel } from './ask-summary-model.ts'
import { createSummarize, summarizeEndedTurns, summaryFrom } from './summarize.ts'
import { EXPLANATIONS_PER_TURN, needsSummary, stepLines, summaryInput } from './summary-input.ts'

const chatId = ChatIdSchema.parse('2026-05-04-plan-x7')
/**
 * Replies need this metadata wherever a summary is expected, because `write` gives up before
 * asking if the last reply names no model.
 */
const asked = { aiGatewayModel: { uri: 'openai/gpt-6?provider=openai&providerConfigId=a' } }
/**
 * Builds the turns anew on each call, so messages added since the previous call count. The session
 * must already hold a turn.
 */
const lastTurn = (session: ReturnType<typeof createSession>) =>
  turnsOf(session.transcript(), { isRunning: false, sessionId: session.sessionId }).at(-1)!

test('the model is told what was asked, what the steps said and did, and how the reply begins', () => {
  const session = createSession()
  session.user('Compare <dictated>the prices</dictated>')
  // The id is chosen in advance so that the `stepFacts` note below can point to this step.
  const search = StoreId.newPartId()
  session.agent([
    thought('Where to\nbegin'),
    call('web_search', { explanation: 'Search', activity: 'Compare' }, { metadata: { id: search } as never }),
    call('bash', { explanation: 'Search', activity: 'Compare' }, { output: { state: 'failure' } }),
    call('bash', { activity: 'Compare' }),
    call('write_file', { filePath: '/a/table.csv', activity: 'Compare' }),
    call('write_file', { filePath: '/a/locked.md', activity: 'Compare' }, { state: 'output-error', errorText: 'No' }),
    note('stepFacts', {
      step: search,
      settled: true,
      apps: [
        { app: 'shop', tool: 'find', calls: 2, failed: 0, ms: 1 },
        { app: 'shop', tool: 'find', calls: 1, failed: 0, ms: 1 },
      ],
      counts: [],
      files: [
        { path: '/a/table.csv', change: 'changed', via: 'disk' },
        { path: '/b/table.csv', change: 'created', via: 'disk' },
        { path: '/c/read.md', change: 'read', via: 'disk' },
        { path: '/d/old.md', change: 'deleted', via: 'disk' },
      ],
      hosts: ['shop.example'],
    }),
    text('Here they are.'),
  ])
  // Tools are sorted by their number of uses. `bash` and `write_file` tie at 2 and keep the order
  // of first use, and the earlier `web_search` comes last with 1. The two `find` entries aren't
  // added up.
  expect(summaryInput(lastTurn(session), ['Moon'])).toBe(`The person's message: Compare the prices

Steps, in order:
- Compare
  - Where to begin
  - Search

Tools: bash 2, write_file 2, web_search 1
Apps called: shop (find 2, find 1)
Sites worked in: shop.example
Files written or edited: table.csv, table.csv
Tasks started: Moon
Calls that failed: 2

Start of the final reply: Here they are.`)
})

test('long work keeps every title, and the first and last explanations of each activity', () => {
  const session = createSession()
  // Five explanations are one more than an activity may have in full, so each activity offers
  // three: a, b and e.
  const steps = Array.from({ length: 40 }, (_, activity) =>
    ['a', 'b', 'c', 'd', 'e'].map((name) => call('bash', { activity: `Part ${activity}`, explanation: `${name}${activity}` })),
  )
  session.agent(steps.flat())
  const lines = stepLines(lastTurn(session).rows.filter((row) => row.kind === 'activity'))
  expect(lines.slice(0, 5)).toEqual(['Steps, in order:', '- Part 0', '  - a0', '  - b0', '  - e0'])
  // Three explanations each use up the 30 after ten activities. Titles don't count towards that
  // limit, so all 40 remain. Explanations are indented and don't match this prefix.
  expect(lines.filter((line) => line.startsWith('- '))).toHaveLength(40)
  expect(lines).toHaveLength(1 + 40 + EXPLANATIONS_PER_TURN)
})

test('a summary is needed where work is folded, and again if a wake adds more', () => {
  const session = createSession()
  session.user('Go')
  session.agent('Only words')
  expect(needsSummary(lastTurn(session))).toBe(false)
  // No message from the person comes before this reply, so it continues the same turn.
  session.agent([call('bash'), text('Done')])
  expect(needsSummary(lastTurn(session))).toBe(true)
  expect(needsSummary({ ...lastTurn(session), inherited: true })).toBe(false)
  // The last reply with a summary is the point of comparison. Only a step in a later reply makes
  // the summary outdated, and words alone don't.
  session.agent([note('workSummary', { words: 'Ran it' }), text('Words alone')])
  expect(needsSummary(lastTurn(session))).toBe(false)
  session.agent([call('bash'), text('More')])
  expect(needsSummary(lastTurn(session))).toBe(true)
})

/** A session in memory with one finished turn. */
function createEnded() {
  // The session begins a minute ago, so its turn has started before the `endedAt` that `summarize`
  // compares it with.
  const session = createSession(undefined, Date.now() - 60_000)
  session.user('Go')
  const reply = session.agent([call('bash'), text('Done')], asked)
  const saved: DataPart<'workSummary'>[] = []
  const answer = Promise.withResolvers<string>()
  const askModel = vi.fn<() => Promise<string>>(() => answer.promise)
  // Each read returns a clone. What `summarize` has already read therefore stays as it was when
  // the test adds messages.
  const summarize = createSummarize({
    askModel,
    reads: { transcript: async () => ok<SessionMessage[]>(structuredClone(session.messages)), session: async () => fail(new Error('no')) },
    // Adds the part to the reply that it names, as a stored transcript would show it. Without
    // this, a later call would find the turn still without a summary and ask again.
    savePart: async (part) => {
      saved.push(part)
      session.messages.find(({ id }) => id === part.metadata.messageId)?.parts.push(part)
      return ok()
    },
  })
  return { answer, askModel, reply, saved, session, summarize, of: { chatId, sessionId: session.sessionId } }
}

test('the ended turn gets its summary once, even if the person has continued writing', async () => {
  const { answer, askModel, of, reply, saved, session, summarize } = createEnded()
  const stop = summarizeEndedTurns(summarize, (error) => expect.fail(String(error)))
  onTestFinished(stop)
  const ended = () => publisher.publish('session.done', { id: chatId, sessionId: of.sessionId })
  ended()
  // The second event arrives while the first is still waiting for the model, so the turn is
  // already under way and is skipped.
  ended()
  const next = session.user('And now?')
  // Places the new message after both events' `endedAt`. Otherwise `summarize` could choose the
  // new turn instead of the one that ended.
  next.metadata.createdAt = new Date(Date.now() + 1000)
  session.agent([call('bash')], { ...asked, finishedAt: undefined })
  await vi.waitFor(() => expect(askModel).toHaveBeenCalled())
  answer.resolve('Ran the command')
  await vi.waitFor(() => expect(saved).toMatchObject([{ data: { words: 'Ran the command' }, metadata: { messageId: reply.id } }]))
  // By now the line is in the transcript, so the same turn no longer needs a summary and the model
  // isn't asked.
  await summarize({ ...of, endedAt: reply.metadata.finishedAt })
  expect(askModel).toHaveBeenCalledTimes(1)
  expect(saved).toHaveLength(1)
})

test('a turn that continued while the model was writing gets no summary of only half its work', async () => {
  const { answer, askModel, of, saved, session, summarize } = createEnded()
  const done = summarize(of)
  await vi.waitFor(() => expect(askModel).toHaveBeenCalled())
  // Must come after the model was asked. The turn's last reply then has another id than the one
  // the prompt was built from, and `write` drops the answer.
  session.agent([call('bash'), text('More')], asked)
  answer.resolve('Ran the command')
  await done
  expect(saved).toEqual([])
})

// Quotes go only if they enclose the whole line, so those around “Trip” stay. An unclosed
// `<think>`, an empty code block or a lone ellipsis holds no line, and `write` then saves nothing.
test.each([
  ['**Compared** prices', 'Compared prices'],
  ['\n\n"Compared prices"\n\nMore', 'Compared prices'],
  ['Renamed the list to “Trip”', 'Renamed the list to “Trip”'],
  ['<think>\nThey want one line.\n</think>\n\nCompared prices', 'Compared prices'],
  ['Here is the line:\n\nCompared prices', 'Compared prices'],
  ['<think>They want', undefined],
  ['```\n```', undefined],
  ['…', undefined],
  [undefined, undefined],
])('an answer %j gives the summary %j', (answer, line) => {
  expect(summaryFrom(answer)).toBe(line)
})

test('the turn’s own model is asked once, with the session’s name and a limited output', async () => {
  const provider = await startProvider()
  provider.models = ['gpt-6']
  const config: AIProviderConfig = {
    id: AIProviderConfigIdSchema.parse('a'),
    type: 'openai',
    apiKey: 'k',
    baseURL: `${provider.address}/v1`,
    cacheIdentifier: 'a',
  }
  // The configuration returns this same array, so the provider pushed further down becomes known
  // without setting the configuration again.
  const configs = [config]
  const lists = new Map<string, never>()
  const modelCache = { read: (id: string) => lists.get(id), write: (id: string, models: unknown) => void lists.set(id, models as never) }
  const workspaceConfig = {
    appVersion: '1',
    captureException: () => {},
    getAIProviderConfigs: () => configs,
    modelCache,
  } as unknown as WorkspaceConfig
  setWorkspaceConfig(workspaceConfig)
  const reports: unknown[] = []
  const parentRef = { send: (report: unknown) => void reports.push(report) }
  const server = createActor(workspaceServerLogic, { input: { aiGatewayApp: createAIGatewayApp(), parentRef, workspaceConfig } }).start()
  onTestFinished(async () => {
    server.stop()
    await provider.stop()
  })
  // Waits until the server has reported to its parent before anything is sent through it.
  await vi.waitUntil(() => reports.length)
  const listed = await fetchModelsForProvider(config, { captureException: () => {}, modelCache })
  if (!listed.ok) throw listed.error

  const request = { chatId, modelURI: listed.value[0].uri, prompt: 'Steps', sessionId: StoreId.newSessionId() }
  // Queues two answers: the first call gets the words, the second the error.
  provider.answer('Compared prices', { status: 500, body: {} })
  expect(await askSummaryModel(request)).toBe('Compared prices')
  const sent = await provider.request(0)
  expect(sent.body).toMatchObject({ max_output_tokens: 1000 })
  expect(JSON.stringify(sent.body)).toContain('Steps')
  await expect(askSummaryModel(request)).rejects.toThrow('Internal Server Error')
  // Two calls made two POST requests, so the failed one wasn't tried again. Other methods are
  // filtered out.
  expect(provider.requests.filter(({ method }) => method === 'POST')).toHaveLength(2)
  // A model that can't be found gives undefined instead of an error, so the turn simply stays
  // without a summary.
  expect(await askSummaryModel({ ...request, modelURI: 'gone' })).toBeUndefined()

  // A server on the same computer has to be free for the person's next question.
  const onThisComputer: AIProviderConfig = { ...config, id: AIProviderConfigIdSchema.parse('b'), type: 'ollama', cacheIdentifier: 'b' }
  configs.push(onThisComputer)
  const local = await fetchModelsForProvider(onThisComputer, { captureException: () => {}, modelCache })
  if (!local.ok) throw local.error
  // This answer never finishes, so the request can end only when the caller gives up.
  provider.answer({ parts: [new Promise(() => {})] })
  const summed = askSummaryModel({ ...request, modelURI: local.value[0].uri })
  const { ended } = await provider.request(2)
  // Chats have to count as working before the event below is published. The function that `give`
  // returns is run when the test finishes.
  onTestFinished(chatAgents.from({ ...chatAgents(), isWorking: () => true }).give())
  publisher.publish('record.changed', { id: chatId, kind: 'agent' })
  // The request was abandoned by the caller, and the summary comes back as undefined, not as an
  // error to report.
  expect(await ended).toBe('left')
  expect(await summed).toBeUndefined()
})
