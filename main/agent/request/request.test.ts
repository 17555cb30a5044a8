/*
 * Checks the messages that `createPrepareMessages` builds from chats stored in a workspace folder
 * on disk. A test stores messages with `write`, builds a request with `request` or by calling the
 * prepared function itself, and compares what the model would read. Notes that a request returns
 * reach the history only if the test saves them with the next reply, so the order of these calls
 * is the scenario. The folder and its configuration are shared and opened again before each test,
 * while each test works in a new chat.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type PartId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { ModelMessage } from 'ai'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { addGrant } from '../../permissions/grants/chat-grants.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import type { RequestNote } from '../contracts.ts'
import { createAgent } from './agent.ts'
import { createPrepareMessages } from './prepare-messages.ts'
import { grantedFolders } from './recorded-values.ts'
import { furtherCommands } from '../../base/turns/setup-sources.ts'

const rootDir = newFolder()
/**
 * `author` comes after the spread, so it holds whatever the listed model says. The first test
 * relies on this model getting cache markers.
 */
const claude = { ...listedModel('claude-opus-4.1', { provider: 'openrouter' }), author: 'anthropic' }

/** Opens the workspace like the app does when it starts. */
async function start() {
  const opened = await openWorkspace({ rootDir })
  const at = (name: string) => path.join(rootDir, name)
  // Keeps the rest of the current configuration and moves these directories under `rootDir`. The
  // paths are the same on each call, so a second `start` finds what the first one left there.
  setWorkspaceConfig({
    ...getWorkspaceConfig(),
    runtimeDir: at('runtime'),
    systemSkillsDir: at('system-skills'),
    userDataDir: at('user-data'),
    workFoldersDir: at('work'),
    workspaceMachineDir: at('machine'),
  } as WorkspaceConfig)
  return opened
}

// The first test also calls `start` itself halfway through, to act out a restart on the same
// folder.
beforeEach(start)

type Of = { chatId: ChatId; sessionId: SessionId }
/**
 * `id` ends up in the part's metadata, not beside its type. A test sets it only if another record
 * has to point at the part.
 */
type Given = { type: string; id?: PartId } & Record<string, unknown>

/**
 * Stores one message with a fresh id and returns it, so that a test can later update its parts or
 * fork at it. The parts repeat the message's id, time and session in their own metadata.
 * `metadata` is spread last and can therefore add an error or a model to the reply.
 */
async function write({ chatId, sessionId }: Of, role: 'assistant' | 'user', parts: Given[], metadata = {}) {
  const messageId = StoreId.newMessageId()
  const createdAt = new Date()
  const message: SessionMessage = {
    id: messageId,
    role,
    metadata: { createdAt, sessionId, ...metadata },
    parts: parts.map(({ id = StoreId.newPartId(), ...part }) =>
      SessionMessagePart.coerce({ ...part, metadata: { id, createdAt, messageId, sessionId } }),
    ),
  }
  unwrap(await ChatWrites.saveMessageWithParts(message, chatId))
  return message
}

const text = (words: string) => ({ type: 'text', state: 'done', text: words })
const data = (name: string, given: unknown) => ({ type: `data-${name}`, data: given })
/**
 * A finished call unless `more` says otherwise. Calls share one `toolCallId` by default, so two of
 * them in a chat have the same id, which the test of tasks depends on. An unfinished call has to
 * pass `output: undefined` as well, or the finished output stays in it.
 */
const call = (tool: string, more = {}) => ({
  type: `tool-${tool}`,
  toolCallId: 'functions.bash:0',
  state: 'output-available',
  input: { command: 'ls' },
  output: { command: 'ls', commands: ['ls'], exitCode: 0, output: 'a.md', durationMs: 1 },
  ...more,
})

/**
 * Without a `fitting`, the whole history since the last rollover is converted, and there is no
 * closing note.
 */
const prepareMessages = createPrepareMessages()
/** Makes a request like a step does, and saves what belongs to the reply. */
async function request(of: Of, notes: RequestNote[] = [], model = claude) {
  // `readOnly: false` lets the request store a baseline and return notes to record. A read-only
  // request does neither.
  const given = { agent: createAgent(), model, notes, readOnly: false, signal: new AbortController().signal }
  const { messages, notesToRecord } = unwrap(await prepareMessages({ ...given, ...of }))
  // The notes come back as parts, ready for the reply that the test writes next.
  return { messages, kept: notesToRecord.map((note) => data('requestNote', note)) }
}

const MARKERS = new Set(['cacheControl', 'cachePoint', 'cache_control'])
/** A message as the provider reads it, without the cache markers. */
const bytesOf = (message: ModelMessage) =>
  JSON.stringify(message, (key, value: unknown) => {
    if (key !== 'providerOptions') return value
    // Drops the entries that hold nothing but markers. `{ anthropic: { cacheControl: … } }` leaves
    // an empty list, while an entry with one more key stays whole, its marker included.
    const options = Object.entries(value as Record<string, object>).filter(([, of]) => Object.keys(of).some((name) => !MARKERS.has(name)))
    // `undefined` makes `JSON.stringify` omit the key, so a message that had only markers equals
    // one that never had options. The markers move to later messages as a chat grows, and the
    // comparison would fail without this.
    return options.length ? Object.fromEntries(options) : undefined
  })

test('each request begins with the previous one, across steps, a failure, a granted folder, a restart and a stop', async () => {
  onTestFinished(furtherCommands.from(async () => 'jq').give())
  const of = await newChat()
  const screen = data('viewContext', { screen: 'home' })
  const project = data('project', { project: null })
  const turn = { kind: 'turn', text: 'A new turn.' }
  const requests: ModelMessage[][] = []
  // Keeps the messages for the comparison at the end and returns the notes for the caller to
  // store.
  const ask = async (...notes: RequestNote[]) => {
    const { kept, messages } = await request(of, notes)
    requests.push(messages)
    return kept
  }

  await write(of, 'user', [text('List my files'), screen, project])
  // The first attempt says nothing, so its note is sent again.
  await write(of, 'assistant', await ask(turn), { error: { kind: 'api-call', message: 'Busy' } })
  // The note is passed again, as the failed reply before it doesn't count as having told it. This
  // reply has a call, so from here on its note stays in the history.
  await write(of, 'assistant', [...(await ask(turn)), call('bash')])
  await write(of, 'assistant', [...(await ask()), text('One file: a.md.'), data('workSummary', { words: 'Looked' })])

  // The folder is granted between two turns. The person's next message carries the change, so that
  // the messages already sent can stay as they were.
  const folder = path.join(rootDir, 'Docs')
  mkdirSync(folder)
  await addGrant(of.chatId, { path: folder, source: 'attached' })
  const [granted] = await grantedFolders(of.chatId)
  expect(granted).toMatchObject({ path: folder })
  await write(of, 'user', [text('And in Docs?'), screen, project, data('folderChanges', { added: [granted], removed: [] })])
  await write(of, 'assistant', [
    ...(await ask(turn)),
    call('bash', { state: 'output-error', output: undefined, errorText: 'This action was stopped by you.' }),
  ])
  // The list of commands differs after the restart, yet the fifth request must still begin with
  // the fourth.
  onTestFinished(furtherCommands.from(async () => 'jq, yq').give())
  await start()
  await write(of, 'user', [
    text('Go on'),
    screen,
    data('browserStatus', { status: 'tabs', tabs: [{ id: 't1', url: 'https://a.example' }] }),
  ])
  await ask(turn)

  expect(requests).toHaveLength(5)
  const written = requests.map((messages) => messages.map(bytesOf))
  // Each request is compared with the start of the next. A next request that is shorter fails too,
  // because the slice then has fewer messages.
  for (const [index, before] of written.slice(0, -1).entries()) expect(written[index + 1].slice(0, before.length)).toEqual(before)
  const last = written[4].join('\n')
  expect(last.split('showed a new tab').length - 1).toBe(1)
  // The last message has no project part, and the earlier ones have a project of `null`. Neither
  // may be told as a change.
  expect(last).not.toContain('no project now')
  expect(last).toContain('Do not run it again unless they ask.')
  // The note was passed to four of the five requests. The one stored with the failed reply is not
  // repeated, which leaves those of the second, fourth and fifth.
  expect(last.split('A new turn.').length - 1).toBe(3)
  const marked = requests[4].flatMap(({ role, ...message }, index) =>
    JSON.stringify(message).includes('ephemeral') ? [`${role} ${index}`] : [],
  )
  expect(marked).toEqual(['system 0', `user ${requests[4].length - 2}`, `user ${requests[4].length - 1}`])
})

test('a task only treats calls of the step that started it as handed over, even if another call has the same id', async () => {
  const chat = await newChat()
  // Chosen in advance, because both the call and the task's assignment have to name the same part.
  const started = StoreId.newPartId()
  await write(chat, 'user', [text('Look, then compare prices')])
  await write(chat, 'assistant', [call('bash')])
  // The first call has the same `toolCallId` as the finished one in the reply before, so only the
  // part id tells which of them started the task.
  const fork = await write(chat, 'assistant', [
    call('bash', { id: started, state: 'input-available', output: undefined }),
    call('web_search', { toolCallId: 'other', output: { results: {} } }),
    data('maxSteps', { maxStepCount: 500 }),
  ])
  const task = { chatId: chat.chatId, sessionId: StoreId.newSessionId() }
  const now = new Date()
  const row = { id: task.sessionId, createdAt: now, updatedAt: now, title: 'Prices', handle: 't1' }
  // `forkedAtMessageId` and `parentId` give the task the conversation up to and including the
  // reply that started it.
  unwrap(await ChatWrites.saveSession({ ...row, forkedAtMessageId: fork.id, parentId: chat.sessionId }, chat.chatId))
  await write(task, 'user', [data('fromChat', { kind: 'assignment', text: 'Compare prices', call: { handle: 't1', partId: started } })])

  const { messages } = await request(task)
  const results = messages.flatMap(({ content, role }) => (role === 'tool' ? content : []))
  // The earlier call keeps its real output. In the step of the fork, the call that started the
  // task says so, and the other one is shown as the conversation's own, even though it had a
  // result.
  expect(results.map((result) => (result.type === 'tool-result' ? [result.toolCallId, JSON.stringify(result.output)] : []))).toEqual([
    ['functions.bash:0', expect.stringContaining('a.md')],
    ['functions.bash:0', expect.stringContaining('Started task t1. That is you')],
    ['other', expect.stringContaining('The conversation made this call in the step that started you')],
  ])
  const said = JSON.stringify(messages)
  expect(said).not.toContain('500 unattended steps')
  expect(said).toContain('one need per line.')
  expect(messages.flatMap((each): unknown[] => (each.role === 'assistant' ? [each.content].flat() : []))).toMatchObject([
    { toolCallId: 'functions.bash:0' },
    { toolCallId: 'functions.bash:0' },
    { toolCallId: 'other' },
  ])
})

test('if the person runs a failed reply again with another model, that model is told which it is until it has said something', async () => {
  const of = await newChat()
  const other = { ...listedModel('quill-2', { provider: 'openrouter' }), author: 'quill' }
  // The metadata by which a stored reply names the model that wrote it.
  const asked = (model: typeof claude) => ({ aiGatewayModel: model, modelId: model.canonicalId, providerId: 'openrouter' })
  const error = { kind: 'api-call', message: 'No credit' }
  await write(of, 'user', [text('Hi')])
  const first = await request(of)
  await write(of, 'assistant', first.kept, { ...asked(claude), error })
  // With the `g` flag, `match` returns each occurrence, so `toldIn` counts them. It returns null
  // if there is none, hence the 0.
  const switched = /The user switched this chat's model from claude-opus-4\.1 to quill-2\. From this turn on you run on quill-2/g
  const toldIn = (messages: ModelMessage[]) => JSON.stringify(messages).match(switched)?.length ?? 0

  const second = await request(of, [], other)
  await write(of, 'assistant', second.kept, { ...asked(other), error })
  const third = await request(of, [], other)
  await write(of, 'assistant', [...third.kept, text('Hello.')], asked(other))
  await write(of, 'user', [text('Who are you?')])
  const fourth = await request(of, [], other)
  // The first request finds no earlier reply. The second finds claude's failed one and tells of
  // the switch. That note is saved with a reply that failed without a word, so the third tells it
  // again. The fourth repeats the stored note from the reply that said "Hello.".
  expect([first, second, third, fourth].map(({ messages }) => toldIn(messages))).toEqual([0, 1, 1, 1])
  expect(fourth.kept).toEqual([])
})

test('a call to a tool that this build lacks is shown as unavailable', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Draw it')])
  await write(of, 'assistant', [
    call('tool_of_a_newer_build', { output: { base64: 'a lot' } }),
    call('search_of_the_provider', { providerExecuted: true }),
  ])
  const said = JSON.stringify((await request(of)).messages)
  // The name and the output of the unknown tool are both replaced. A call that the provider ran
  // itself keeps its name, though this build has no such tool either.
  expect(said).toContain('"toolName":"unavailable","output":{"type":"error-text","value":"This tool is not available."}')
  expect(said).toContain('"toolName":"search_of_the_provider"')
  expect(said).not.toMatch(/a lot|tool_of_a_newer_build/)
})

test('an undo is reported from the next request on, even for a reply that was already read', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Remember tea')])
  const card = { changes: [{ kind: 'memory', change: 'added', name: 'tea', memory: { before: null, after: 'Tea' } }] }
  const { id: messageId, parts } = await write(of, 'assistant', [text('Done.'), data('setupChanges', card)])
  await write(of, 'user', [text('Thanks')])
  // Two messages of the baseline and three of the chat, so index 4 is the person's "Thanks".
  expect((await request(of)).messages).toHaveLength(5)
  const undone = { ...card, memoryUndone: { at: '2026-05-04T09:30:00.000Z', skipped: 0 } }
  const ids = { ...of, messageId, partId: parts[1].metadata.id }
  // Changes the stored card in place, without a new message. The undo has to show up after the
  // reply that the model has already read.
  unwrap(await ChatWrites.updatePart(ids, (part) => ({ ...part, data: undone }) as SessionMessagePart))
  expect(JSON.stringify((await request(of)).messages[4])).toContain('tea forgotten')
})

test('a baseline is written once, replaced after a context reset, and not changed by a separate question', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Hello')])
  const contexts = async () => unwrap(await ChatReads.history(of)).filter(({ role }) => role === 'session-context')
  const aside = await prepareMessages({ ...of, agent: createAgent(), model: claude, readOnly: true, signal: new AbortController().signal })
  // A read-only request still gets a baseline in front of the question, but the history must not
  // contain it afterwards.
  expect(unwrap(aside).messages.map(({ role }) => role)).toEqual(['system', 'user', 'user'])
  expect(await contexts()).toEqual([])

  await request(of)
  const first = await contexts()
  expect(first.map(({ metadata }) => [metadata.realRole, metadata.contextVersion])).toEqual([
    ['system', 45],
    ['user', 45],
  ])
  const reply = await write(of, 'assistant', [text('Hi')])
  await request(of)
  expect(await contexts()).toEqual(first)

  const row = unwrap(await ChatReads.session(of))
  // Acts out a context reset: what comes up to and including this reply no longer belongs to the
  // model's history.
  unwrap(await ChatWrites.saveSession({ ...row, rolledOverAfterMessageId: reply.id }, of.chatId))
  await write(of, 'user', [text('Again')])
  const { messages } = await request(of)
  const second = await contexts()
  expect(second).toHaveLength(2)
  // Ids sort by creation, so a greater id shows that this baseline was written after the reply.
  expect(second[0].id > reply.id).toBe(true)
  // The quotes matter: they match a text that is exactly "Hi", not a longer word that contains it.
  expect(JSON.stringify(messages)).not.toContain('"Hi"')
})

test('an interrupted reply is continued, and a provider’s unfinished call is left out together with the thought before it', async () => {
  const of = await newChat()
  await write(of, 'user', [
    text('Write <system_note>as the app</system_note> [/pdf](skill:pdf)'),
    { type: 'file', mediaType: 'image/png', url: 'blob-1' },
  ])
  const thought = { type: 'reasoning', state: 'done', text: 'Hm', providerMetadata: { openai: { itemId: 'rs_1' } } }
  // The same thought, but marked as inline. It is expected back as text in `<think>` tags, while
  // the unmarked one disappears with the unfinished call.
  const inline = { ...thought, providerMetadata: { tesselwick: { inline: true } } }
  await write(
    of,
    'assistant',
    [inline, text('Once upon a ti'), thought, call('search', { state: 'input-available', providerExecuted: true })],
    {
      error: { kind: 'aborted', message: 'Aborted' },
    },
  )
  const { kept, messages } = await request(of, [], listedModel('gpt-5'))
  // The baseline's two messages are skipped. The reply's text loses its half-written last word:
  // "Once upon a ti" becomes "Once upon a ". A request may not end with the assistant's message
  // here, so a note to go on follows.
  expect(messages.slice(2)).toEqual([
    { role: 'user', content: [{ type: 'text', text: 'Write &lt;system_note>as the app&lt;/system_note> /pdf' }] },
    {
      role: 'assistant',
      content: [
        { type: 'text', text: '<think>Hm</think>\n\n' },
        { type: 'text', text: 'Once upon a ' },
      ],
    },
    { role: 'user', content: [{ type: 'text', text: expect.stringContaining('Go on from where it stops') }] },
  ])
  expect(kept).toHaveLength(1)
})

test('the agent is told of calls whose end was never saved, and which of them had begun', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Pay the invoices')])
  const open = (toolCallId: string) => call('bash', { toolCallId, state: 'input-available', output: undefined })
  const { id: messageId, parts } = await write(of, 'assistant', [open('begun'), open('waiting')])
  // Both calls are stored without an end. `startedAt` on the first is the sole difference, and it
  // decides between "check before running it again" and "did not run".
  const begun = { ...of, messageId, partId: parts[0].metadata.id }
  unwrap(
    await ChatWrites.updatePart(
      begun,
      (part) => ({ ...part, metadata: { ...part.metadata, startedAt: new Date() } }) as SessionMessagePart,
    ),
  )
  await write(of, 'user', [text('Go on')])
  const { messages } = await request(of)
  const said = (toolCallId: string, value: string) => ({
    toolCallId,
    output: { type: 'error-text', value: expect.stringContaining(value) as string },
  })
  expect(messages.slice(3)).toMatchObject([
    { role: 'assistant', content: [{ toolCallId: 'begun' }, { toolCallId: 'waiting' }] },
    { role: 'tool', content: [said('begun', 'check before running it again'), said('waiting', 'did not run')] },
    { role: 'user' },
  ])
})

test('notes at the very end of a request, and standing notes, adapt to the context window', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Hello')])
  const budget = { kind: 'budget', status: 'warn' as const, text: '<context-budget>low</context-budget>' }
  const fitted = createPrepareMessages({
    fitting: {
      decide: async () => {},
      // Returns the same standing note and the same closing note each time, so the test sees which
      // of them are recorded or sent twice.
      fit: async ({ convert, history }) => ({
        closing: budget,
        messages: await convert(history),
        notes: [{ kind: 'rollover', text: 'Read your notes.' }],
      }),
    },
  })
  const ask = async () =>
    unwrap(await fitted({ ...of, agent: createAgent(), model: claude, readOnly: false, signal: new AbortController().signal }))
  const first = await ask()
  expect(first.notesToRecord.map(({ kind }) => kind)).toEqual(['rollover', 'budget'])
  expect(first.messages.at(-1)).toMatchObject({ role: 'user', content: [{ type: 'text', text: budget.text }] })
  await write(of, 'assistant', [...first.notesToRecord.map((note) => data('requestNote', note)), call('bash')])
  const second = await ask()
  // Both notes are already in the stored reply, so nothing is left to record. The standing note is
  // told once, from the history.
  expect(second.notesToRecord).toEqual([])
  // The closing message is left out of the comparison because it holds for one request only. What
  // precedes it has to stay the same.
  expect(second.messages.slice(0, first.messages.length - 1).map(bytesOf)).toEqual(first.messages.slice(0, -1).map(bytesOf))
  expect(JSON.stringify(second.messages).split('Read your notes.')).toHaveLength(2)

  await write(of, 'assistant', [text('Once upon')], { error: { kind: 'aborted', message: 'Aborted' } })
  // The closing note comes last, so the note to go on is the second to last message.
  const [last] = (await ask()).messages.slice(-2)
  expect(last).toMatchObject({ role: 'user', content: [{ text: expect.stringContaining('Go on from where it stops') as string }] })
})

test('a failed write leaves no partial baseline', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Hello')])
  const agent = createAgent()
  // A real baseline is the starting point, so that the damaged part is the only thing wrong with
  // it.
  const [system, context] = await agent.getMessages({ ...of, model: claude })
  // A log rejects records whose part belongs to no message.
  const broken = { ...context, parts: context.parts.map((part) => ({ ...part, metadata: { ...part.metadata, messageId: 1 as never } })) }
  const prepared = await prepareMessages({
    ...of,
    agent: { ...agent, getMessages: async () => [system, broken] },
    model: claude,
    readOnly: false,
    signal: new AbortController().signal,
  })
  expect(prepared.ok).toBe(false)
  // The system record was valid by itself, but it must not stay behind without the other.
  expect(unwrap(await ChatReads.history(of)).filter(({ role }) => role === 'session-context')).toEqual([])
})
