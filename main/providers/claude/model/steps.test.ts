/*
 * Runs chat turns and single model requests against a fake Claude Code program, and checks the
 * replies, the log, the transcripts on disk and the conversation that the model was asked with.
 * Chat tests use `say`, which sets the program's script, sends a message and waits for the turn to
 * end. The later tests use `ask`, which calls the language model directly with a history and
 * session options written out by hand. Each test gets a new program and config folder, while the
 * log is shared and emptied in between.
 */
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { call } from '@orpc/server'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMessage } from '../../../agent/procedures.ts'
import { openTurns } from '../../../agent/session/turns.fixture.ts'
import { createTurnStages } from '../../../agent/turn-stages.ts'
import { addLogTransport } from '../../../base/logger.ts'
import { signOutOfClaude } from '../account/status.ts'
import { TRANSIENT } from '../continuation/request-view.ts'
import { createFakeProgram, type FakeProgram, type FakeScript } from '../driver/fake-program.fixture.ts'
import type { PromptMessage } from '../session/prompt.ts'
import { createClaudeAccountLanguageModel, endClaudeSessions } from './language-model.ts'

let turns: Awaited<ReturnType<typeof openTurns>>
let program: FakeProgram
let configDir: string
/**
 * The transport is added once for all tests and writes to this very array, so it is emptied in
 * place and never replaced.
 */
const log: string[] = []
addLogTransport({ name: 'test', level: 'info', write: ({ data }) => void log.push(data.join(' ')) })

beforeEach(async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'claude-'))
  program = createFakeProgram(path.join(folder, 'program'))
  configDir = path.join(folder, 'config')
  const connection = {
    id: AIProviderConfigIdSchema.parse('claude-account'),
    type: 'claude-account' as const,
    apiKey: 'NOT_NEEDED',
    cacheIdentifier: 'claude-account',
    configDir,
    executablePath: program.executablePath,
  }
  turns = await openTurns({ address: '', stop: async () => {} }, { connection, stages: createTurnStages() })
  log.length = 0
})
afterEach(async () => {
  // Processes outlive the turn that started them, so without this they would run on into the next
  // test.
  await endClaudeSessions()
  await turns.close()
})

/**
 * Returns the assistant messages of the whole chat, not just those of this turn. Tests that send
 * several messages therefore look at the last one.
 */
async function say(prompt: string, script: Partial<FakeScript> = {}) {
  program.change(script)
  const context = { workspaceConfig: turns.actor.workspaceConfig, workspaceRef: turns.actor }
  await call(createMessage, { id: turns.chatId, modelURI: turns.model.uri, prompt }, { context })
  await turns.rest()
  return (await turns.transcript()).filter(({ role }) => role === 'assistant')
}
/** The processes that had a conversation. */
const conversations = () => program.notesOf('start').filter(({ args }) => !args.includes('--model=default') && !args.includes('auth'))
/** The whole conversation in the last request to the model. */
const wordsAsked = () => JSON.stringify(program.notesOf('asked').at(-1)?.conversation)
/**
 * Looks into the first project folder only, and throws if no conversation has been written yet.
 */
const transcripts = () => {
  const projects = path.join(configDir, 'projects')
  return readdirSync(path.join(projects, readdirSync(projects)[0]))
}

test('a turn uses the app’s tools, searches the web, and keeps its process from message to message', async () => {
  const file = path.join(chatDir(turns.chatId), 'plan.txt')
  writeFileSync(file, 'Monday: rest')
  const input = { explanation: 'Reading the plan', activity: 'Reading the plan', filePath: file }
  const sources = [{ title: 'Days', url: 'https://days.test/' }]
  // Each `when` is met by what the step before brings: the question, then the file's content from
  // `read_file`, then the summary of the search.
  const replies = [
    {
      when: 'What is on Monday?',
      thinking: 'The plan says it.',
      text: 'Let me see.',
      calls: [{ id: 'toolu_1', name: 'read_file', input }],
    },
    { when: 'Monday: rest', search: { id: 'toolu_2', query: 'monday', summary: 'A day.', sources } },
    { when: 'A day.', text: 'You rest on Monday.' },
  ]
  const messages = await say('What is on Monday?', { replies, rateLimit: { status: 'allowed', utilization: 40 } })
  // Three scripted replies make two messages. Only `read_file` hands control to the app, while the
  // search and the answer after it are read as one reply.
  expect(messages.map(textForMessage)).toEqual(['Let me see.', 'You rest on Monday.'])
  expect(messages.map(({ metadata }) => metadata.finishReason)).toEqual(['tool-calls', 'stop'])
  // Usage starts again with each message of the model, so these are the counts of the last one and
  // not a sum with the search's.
  expect(messages[1].metadata.usage).toMatchObject({ inputTokens: 35, outputTokens: 7 })
  const [read, search] = messages.flatMap(({ parts }) => parts.filter(isToolPart))
  expect(read).toMatchObject({ type: 'tool-read_file', state: 'output-available' })
  expect(search).toMatchObject({
    type: 'tool-web_search',
    input: { query: 'monday' },
    output: { state: 'success', results: { text: 'A day.', sources } },
  })

  // Without a scripted reply, the fake program repeats the question in its answer.
  expect((await say('Sure?', { replies: [] })).map(textForMessage).at(-1)).toContain('Sure?')
  // The second message started no further process, so it was told to the one that was kept.
  expect(conversations()).toHaveLength(1)
  expect(program.notesOf('out-of-order')).toEqual([])
  expect(log.filter((line) => line.includes('starts over'))).toEqual([])
})

test('a chat continues after a sign-out, a stop and a restart of the app, and keeps one transcript', async () => {
  await say('One')
  await signOutOfClaude()
  expect(transcripts()).toHaveLength(1)
  await say('Two')
  // The sign-out left the transcript but no process to go on with, so the second message has to
  // resume from disk.
  expect(log.at(-1)).toContain('resumed its Claude Code transcript at its last finished step, replaying')
  expect(wordsAsked()).toMatch(/One.*You said.*One.*Two/s)

  program.change({ replies: [{ when: 'Three', text: 'Well', trouble: 'hangs' }] })
  // Not awaited yet, because the scripted reply hangs and the turn ends only when it is stopped.
  const stopped = say('Three')
  // Makes sure that the stop hits a request that has already reached the model.
  await vi.waitFor(() => expect(wordsAsked()).toContain('Three'))
  turns.stop()
  expect((await stopped).at(-1)?.metadata.error).toMatchObject({ kind: 'aborted' })
  await say('Four', { replies: [] })
  // The question whose answer was stopped remains part of the conversation.
  expect(wordsAsked()).toMatch(/Two.*Three.*Four/s)
  expect(log.filter((line) => line.includes('starts over'))).toEqual([])
  await endClaudeSessions()
  await vi.waitFor(() => expect(transcripts()).toHaveLength(1))
})

test.each([
  ['a plan that ran out', { kind: 'rate_limit', status: 429, message: 'You’ve hit your limit' }, { classification: 'usage-limit' }],
  ['a sign-in that ended', { kind: 'authentication_failed', status: 401, message: 'Please run /login' }, { classification: 'auth' }],
])('%s is reported as such, and requested once', async (_, failure, error) => {
  const replies = [{ text: 'Well', failure }]
  // Both cases come with a report of a used-up plan, so the second also shows that such a report
  // doesn't turn a sign-in failure into a usage limit.
  const [reply, ...others] = await say('Hello', { replies, rateLimit: { status: 'rejected', resetsAt: 1_800_000_000 } })
  // A retry after the failure would show up as a further message.
  expect(others).toEqual([])
  expect(reply.metadata.error).toMatchObject({ ...error, message: failure.message })
})

const user = (text: string): PromptMessage => ({ role: 'user', content: [{ type: 'text', text }] })
/**
 * Worded like the fake program's unscripted answer, so that a history written by hand agrees with
 * the transcript.
 */
const made = (text: string): PromptMessage => ({ role: 'assistant', content: [{ type: 'text', text: `You said: ${text}` }] })
const connection = () => ({ configDir, executablePath: program.executablePath, providerConfigId: 'claude-account' })
/**
 * Makes a new language model for each request, so whatever continues between requests is found by
 * the session's id and shape and not through this object.
 */
const ask = (prompt: PromptMessage[], own: Record<string, string | boolean | string[]> = {}, modelId = 'opus') =>
  createClaudeAccountLanguageModel(connection())(modelId).doGenerate({ prompt, providerOptions: { 'claude-account': own } })

test('a question about a session reads its conversation and leaves no trace, a task branches off, and another model continues', async () => {
  await ask([user('One')], { sessionId: 'chat' })
  const before = transcripts()
  const history = [user('One'), made('One')]
  // An aside names its session to read the conversation, but `runStep` doesn't treat it as
  // persistent and keeps no reply for it.
  await ask([...history, { ...user('What next?'), providerOptions: TRANSIENT }], { sessionId: 'chat', aside: true })
  expect(log.at(-1)).toContain('an aside read its session')
  // Without a session id, the request is a one-off that neither reads nor leaves a record.
  await ask([user('A title?')])
  expect(transcripts()).toEqual(before)

  await ask([user('One'), user('The half of it')], { sessionId: 'task', parentSessionId: 'chat' })
  expect(log.at(-1)).toContain('forked its parent')
  // Model and effort are not part of the slot's key, so the same transcript is found again and
  // both are passed to the new process as arguments.
  await ask([...history, user('Two')], { sessionId: 'chat', effort: 'low' }, 'sonnet')
  expect(log.at(-1)).toContain('session chat/')
  expect(log.at(-1)).toContain('resumed its Claude Code transcript')
  expect(conversations().at(-1)?.args).toEqual(expect.arrayContaining(['--model=sonnet', '--effort=low']))
  // Neither the aside nor the task that branched off has got into the chat's own conversation.
  expect(wordsAsked()).not.toMatch(/What next|half/)

  const changed: PromptMessage = { role: 'system', content: 'Be brief.' }
  // The system prompt is part of the slot's key, so the new one leads to a slot without a record.
  // The conversation starts over, and the log names the part that changed.
  await ask([changed, ...history, user('Two'), made('Two'), user('Three')], { sessionId: 'chat' })
  expect(log.findLast((line) => line.includes('starts over'))).toContain("(shape): the session's system prompt changed since its last step")
})

test('a task that is started after a search branches off before it, so the model is told about the search once', async () => {
  const search = { id: 'toolu_1', query: 'rain', summary: 'It stays dry.', sources: [] }
  const calls = [{ id: 'toolu_2', name: 'look', input: {} }]
  // The summary of the search sets off the call of `look`, so the first request ends with both a
  // finished search and a call that waits for the app.
  program.change({
    replies: [
      { when: 'Does it rain?', search },
      { when: 'stays dry', calls },
    ],
  })
  const asked = user('Does it rain?')
  const builtInTools = ['WebSearch']
  await ask([asked], { builtInTools, sessionId: 'chat' })
  const searched = { toolCallId: 'toolu_1', toolName: 'web_search' }
  const looked = { toolCallId: 'toolu_2', toolName: 'look' }
  const output = { type: 'text' as const, value: 'Done' }
  // The search's result stands beside its call, since the provider ran it. The result of `look`
  // comes from the app and follows in a tool message.
  const reply: PromptMessage = {
    role: 'assistant',
    content: [
      { type: 'tool-call', ...searched, input: { query: 'rain' }, providerExecuted: true },
      { type: 'tool-result', ...searched, output },
      { type: 'tool-call', ...looked, input: {} },
    ],
  }
  const result: PromptMessage = { role: 'tool', content: [{ type: 'tool-result', ...looked, output }] }
  await ask([asked, reply, result, user('Your part')], { builtInTools, sessionId: 'task', parentSessionId: 'chat' })
  expect(log.at(-1)).toContain('forked its parent')
  // If the branch also kept the parent's search, `toolu_1` would appear twice. The quote before
  // `id` in the pattern keeps `tool_use_id` in results from being counted.
  expect(wordsAsked().match(/"id":"toolu_\d"/g)).toEqual(['"id":"toolu_1"', '"id":"toolu_2"'])
})

test('a complete answer contains texts and calls in order, and throws its error', async () => {
  const calls = [{ id: 'toolu_1', name: 'look', input: { at: 'x' } }]
  // The second reply has no `when`, so it serves the request that doesn't match the first.
  program.change({
    replies: [{ when: 'Look', text: 'Looking', calls }, { failure: { kind: 'invalid_request', status: 400, message: 'No' } }],
  })
  expect(await ask([user('Look')])).toMatchObject({
    content: [
      { type: 'text', text: 'Looking' },
      { type: 'tool-call', toolCallId: 'toolu_1', toolName: 'look', input: '{"at":"x"}' },
    ],
    finishReason: { unified: 'tool-calls' },
  })
  // The stream reports a failure as an error part, but a complete answer has no place for one, so
  // the call rejects.
  await expect(ask([user('Hello')])).rejects.toMatchObject({ message: 'No', statusCode: 400 })
})
