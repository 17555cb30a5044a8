/*
 * Runs the real window fitting through request preparation, with chats stored in a real workspace
 * on disk and no provider. Tests write messages directly or take steps, where a step prepares a
 * request, estimates its size and saves a reply carrying that size as its usage. The next request
 * then reads those records, so the order of writes and requests matters. Assertions look at the
 * text of the prepared messages, the files in the work folder and the session's records. Summaries
 * come from stubs, which also show how often one was requested.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { chatDir, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { handoffNotesFile } from '@tesselwick/workspace/lib/files/handoff-notes-file.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { ModelMessage } from 'ai'
import { beforeEach, expect, test, vi } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import type { Summarize } from '../contracts.ts'
import { createAgent } from '../request/agent.ts'
import { createPrepareMessages } from '../request/prepare-messages.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { windowFitting } from './fit-window.ts'
import { agentHandoffNotesPath, readHandoffNotes } from './handoff-notes.ts'

const rootDir = newFolder()
const WINDOW = 32_000
const small = { ...listedModel('quill', { provider: 'openrouter' }), contextLength: WINDOW }

// Opens the workspace again for each test and points the configured folders into the shared root.
// The tests stay apart because they each start a new chat, whose work folder is found by its id.
beforeEach(async () => {
  await openWorkspace({ rootDir })
  const at = (name: string) => path.join(rootDir, name)
  setWorkspaceConfig({
    ...getWorkspaceConfig(),
    runtimeDir: at('runtime'),
    systemSkillsDir: at('system-skills'),
    userDataDir: at('user-data'),
    workFoldersDir: at('work'),
    workspaceMachineDir: at('machine'),
  } as WorkspaceConfig)
})

type Of = { chatId: ChatId; sessionId: SessionId }

/**
 * Saves one message with its parts, all sharing one creation time. The given metadata is spread
 * last, so it can add usage, a model or an error. A failed save throws through unwrap instead of
 * leaving a gap in the history. Passing an id matters for replies, which must be stored under the
 * id that their request was given.
 */
async function write(
  { chatId, sessionId }: Of,
  role: 'assistant' | 'user',
  parts: { type: string }[],
  metadata = {},
  id = StoreId.newMessageId(),
) {
  const createdAt = new Date()
  const message: SessionMessage = {
    id,
    role,
    metadata: { createdAt, sessionId, ...metadata },
    parts: parts.map((part) =>
      SessionMessagePart.coerce({ ...part, metadata: { id: StoreId.newPartId(), createdAt, messageId: id, sessionId } }),
    ),
  }
  unwrap(await ChatWrites.saveMessageWithParts(message, chatId))
}

const text = (words: string) => ({ type: 'text', state: 'done', text: words })
const call = (output: string) => ({
  type: 'tool-bash',
  // Some providers name every call like this.
  toolCallId: 'functions.bash:0',
  state: 'output-available',
  input: { command: 'cat notes' },
  output: { command: 'cat notes', commands: ['cat'], exitCode: 0, output, durationMs: 1 },
})

const prepare = createPrepareMessages({ fitting: windowFitting })
/**
 * Prepares a request as a turn would, but writes no reply. It can still change the session: unless
 * readOnly is set, fitting may record a clearing or a cut, which later requests in the same test
 * will see.
 */
const request = async (
  of: Of,
  {
    model = small,
    readOnly = false,
    summarize = async () => ({ summary: 'Notes were read.', usage: {} }),
  }: { model?: typeof small; readOnly?: boolean; summarize?: Summarize } = {},
) =>
  unwrap(
    await prepare({
      ...of,
      agent: createAgent(),
      model,
      readOnly,
      signal: new AbortController().signal,
      summarize,
    }),
  )

/** Estimates a provider's count: four characters for each token, plus the tools. */
const TOOLS = 3000
/**
 * For example, 8000 characters of JSON count as 2000 tokens, and the tools bring that to 5000.
 */
const tokensOf = (messages: readonly ModelMessage[]) => Math.ceil(JSON.stringify(messages).length / 4) + TOOLS
/**
 * Turns each message into a string so that requests can be compared message by message. Provider
 * options are dropped, so a difference in them alone doesn't count as a changed message.
 */
const spelled = (messages: readonly ModelMessage[]) =>
  messages.map((message) => JSON.stringify(message, (key, value: unknown) => (key === 'providerOptions' ? undefined : value)))

/** Takes one step of the agent, and records its cost and what its call returned. */
async function step(of: Of, output: string, given: Parameters<typeof request>[1] = {}) {
  const { messages, notesToRecord, replyId } = await request(of, given)
  // The usage has to describe the messages that were really prepared, because the next request's
  // fitting takes recorded usage as its measurement of how full the window is.
  const usage = { inputTokens: tokensOf(messages), outputTokens: 50 }
  const notes = notesToRecord.map((data) => ({ type: 'data-requestNote', data }))
  const metadata = { finishedAt: new Date(), modelId: (given.model ?? small).canonicalId, providerId: 'openrouter', usage }
  await write(of, 'assistant', [...notes, call(output)], metadata, replyId)
  return messages
}

test('a chat with many steps stays within a small context window, and each request begins with the previous one until it is cut', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Find the LIGHTHOUSE in my notes, however long it takes')])
  const asked: number[] = []
  const summarize: Summarize = async (messages) => {
    asked.push(tokensOf(messages))
    return { summary: `Summary ${asked.length}: read many notes.`, usage: {} }
  }
  let before: string[] = []
  let changed = 0
  const steps = 160
  for (let index = 0; index < steps; index++) {
    // Every 17th result has 30,000 characters, about 7500 tokens, and the others 2500. Over 160
    // steps that makes 675,000 characters, or roughly 169,000 tokens, so the chat outgrows its
    // window more than five times.
    const large = index % 17 === 0 ? 30_000 : 2500
    const messages = await step(of, `Note ${index} ${'and so on '.repeat(large / 10)}`, { summarize })
    expect(tokensOf(messages)).toBeLessThan(WINDOW)
    const now = spelled(messages)
    // Compares by position with the previous request. Messages added at the end don't count as a
    // change, but a replaced or missing one does, since a missing position reads as undefined.
    if (before.some((message, at) => now[at] !== message)) changed++
    // Only one request ends with the notice about the remaining space.
    before = messages.at(-1)?.role === 'user' && JSON.stringify(messages.at(-1)).includes('context-budget') ? now.slice(0, -1) : now
    expect(now.join('\n')).toContain('LIGHTHOUSE')
  }
  // The summariser runs on a model with a window too, so what it is asked to read is held to the
  // same limit as the requests.
  expect(Math.max(...asked)).toBeLessThan(WINDOW)
  // Fewer than 40 of the 160 requests may break the shared beginning, and fewer than 20 summaries
  // may be requested. Cutting a little at every step would keep the size down but fail here.
  expect(changed).toBeLessThan(steps / 4)
  expect(asked.length).toBeLessThan(steps / 8)
  const last = spelled((await request(of, { summarize })).messages).join('\n')
  // The count is read after the last request was prepared, so it is still right if that request
  // asked for one more summary.
  expect(last).toContain(`Summary ${asked.length}: read many notes.`)
})

test('the oldest results are cleared first, once they have been saved in the work folder', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Read them all')])
  // Four results of about 3500 tokens each. Together with the tools they stay below the window, so
  // what happens here is clearing and not a cut.
  const outputs = Array.from({ length: 4 }, (_, index) => `Note ${index} ${'x'.repeat(14_000)}`)
  for (const output of outputs) await step(of, output)

  // Fails just the first attempt to save a part. The request must then go out whole and leave no
  // output folder behind, because a result may be replaced by a pointer only once that is on
  // record.
  const save = vi.spyOn(ChatWrites, 'savePart').mockResolvedValueOnce({ ok: false, error: new Error('Full') as never })
  const whole = spelled((await request(of)).messages).join('\n')
  save.mockRestore()
  expect(whole).not.toContain('cleared from context')
  expect(existsSync(path.join(workDir(of.chatId), 'tool-output'))).toBe(false)
  // A read-only question about the session doesn't clear anything either.
  expect(spelled((await request(of, { readOnly: true })).messages).join('\n')).not.toContain('cleared from context')

  const first = spelled((await request(of)).messages)
  expect(first.join('\n')).toMatch(/This bash result \(\d+ characters\) was cleared from context/)
  // The three newest results stay word for word, so only the first of the four has been replaced.
  for (const output of outputs.slice(-3)) expect(first.join('\n')).toContain(output)
  const [saved] = readdirSync(path.join(workDir(of.chatId), 'tool-output'))
  expect(readFileSync(path.join(workDir(of.chatId), 'tool-output', saved), 'utf8')).toContain(outputs[0])
  expect(first.join('\n')).toContain(`tool-output/${saved}`)
  // Preparing the request again without new messages must give the same text, since the clearing
  // is read from the record and not decided anew.
  expect(spelled((await request(of)).messages)).toEqual(first)
})

test('a task clears its own results while the call that started it is still running', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Read them all')])
  const first = `First ${'x'.repeat(1000)}`
  await write(of, 'assistant', [call(first)])
  // The later properties override those of the finished call, which leaves a call that has begun
  // and has no output yet.
  const starting = { ...call(''), state: 'input-available', output: undefined }
  await write(of, 'assistant', [starting])
  // The last message in the history is the one with the running call. Its part id is what links
  // the assignment below to that call.
  const { id: messageId, parts } = unwrap(await ChatReads.history(of)).at(-1)!
  const partId = parts[0].metadata.id
  // The chat has continued since then, and cleared what it had.
  const metadata = { createdAt: new Date(), id: StoreId.newPartId(), messageId, sessionId: of.sessionId }
  // This record covers everything up to and including the message with the running call, so it
  // also covers the first result.
  unwrap(await ChatWrites.savePart({ type: 'data-toolResultsCleared', data: { results: 1, through: messageId }, metadata }, of.chatId))
  await write(of, 'user', [
    { type: 'data-fromChat', data: { kind: 'assignment', text: 'Read', call: { handle: 't1', partId } } } as { type: string },
  ])
  // The first result is still there although the chat's record covers it, so that clearing doesn't
  // reach into the task's request.
  expect(spelled((await request(of)).messages).join('\n')).toContain(first)
  const outputs = Array.from({ length: 4 }, (_, index) => `Note ${index} ${'x'.repeat(14_000)}`)
  for (const output of outputs) await step(of, output)
  const cleared = spelled((await request(of)).messages).join('\n')
  expect(cleared).toContain('Started task t1')
  // Exactly the oldest of the task's own four results is gone. The line before shows that the call
  // which started the task is presented as started, even though it has no result.
  expect(outputs.filter((output) => cleared.includes(output))).toEqual(outputs.slice(1))
  const folder = path.join(workDir(of.chatId), 'tool-output')
  expect(readdirSync(folder).some((name) => readFileSync(path.join(folder, name), 'utf8').includes(outputs[0]))).toBe(true)
})

/**
 * The sources share one address. Repeats are recognised by address and text together, so in these
 * tests the text alone decides whether two excerpts are the same.
 */
const search = (query: string, ...texts: string[]) => ({
  type: 'tool-web_search',
  toolCallId: query,
  state: 'output-available',
  input: { query },
  output: { state: 'success', results: { kind: 'excerpts', sources: texts.map((each) => ({ text: each, url: 'https://a.example' })) } },
})
const excerpt = `The ferry leaves at nine. ${'So they say. '.repeat(100)}`

test('a search that repeated an earlier one is saved completely once both are cleared', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Look it up')])
  const long = 'x'.repeat(9000)
  await write(of, 'assistant', [search('ferry', excerpt, long)])
  await write(of, 'assistant', [search('boat', excerpt)])
  // The excerpt was the first source of the first search, hence result 1. The second search sends
  // a pointer to it instead of the text.
  expect(spelled((await request(of)).messages).join('\n')).toContain('The same excerpt as result 1 of the earlier search')
  // These four results are large enough to push both searches into the cleared part.
  for (let index = 0; index < 4; index++) await step(of, `Note ${index} ${'x'.repeat(14_000)}`)

  expect(spelled((await request(of)).messages).join('\n')).not.toContain('The ferry leaves')
  const saved = path.join(workDir(of.chatId), 'tool-output')
  const texts = readdirSync(saved).map((name) => readFileSync(path.join(saved, name), 'utf8'))
  // Both files must hold the full excerpt. A pointer saved for the second search would refer to a
  // result that is no longer in the request. This works because messages up to the clearing point
  // are left unmarked before they are converted.
  expect(texts.filter((each) => each.includes(excerpt.trim()))).toHaveLength(2)
})

test('if a cut left only parts of a search’s results, repeating the search returns all of them', async () => {
  const of = await newChat()
  const large = { ...listedModel('scroll', { provider: 'openrouter' }), contextLength: 1_000_000 }
  await write(of, 'user', [text('Look it up')])
  // Twelve results of 20,000 characters come to about 60,000 tokens. That fits the large model
  // easily but is nearly twice the small one's window, so the first request to the small model has
  // to cut.
  for (let index = 0; index < 12; index++) await step(of, `Note ${index} ${'x'.repeat(20_000)}`, { model: large })
  // The sentence that the test looks for sits in the middle, with 11,700 characters on either
  // side.
  const last = `${'So they say. '.repeat(900)}The ferry leaves at nine. ${'So they say. '.repeat(900)}`
  await write(of, 'assistant', [search('ferry', last)])
  expect(spelled((await request(of)).messages).join('\n')).toMatch(/characters left out here to save space/)
  await write(of, 'assistant', [search('ferry again', last)])
  // A result that was shortened after a cut isn't remembered as shown. Otherwise the repeated
  // search would become a pointer to text that the model can't see in full.
  expect(spelled((await request(of)).messages).join('\n')).toContain('The ferry leaves at nine')
})

test('a smaller model gets a conversation that filled a larger one with its notes, and the larger one gets all of it again', async () => {
  const large = { ...listedModel('scroll', { provider: 'openrouter' }), contextLength: 1_000_000 }
  const of = await newChat()
  await write(of, 'user', [text('Read them all')])
  for (let index = 0; index < 12; index++) await step(of, `Note ${index} ${'x'.repeat(20_000)}`, { model: large })
  // Written after the steps and before the first request to the small model, so that the cut made
  // there finds the notes.
  writeFileSync(handoffNotesFile(chatDir(of.chatId)), 'The key is under the mat.')

  const cut = spelled((await request(of)).messages).join('\n')
  expect(cut.length / 4).toBeLessThan(WINDOW)
  expect(cut).toContain('The key is under the mat.')
  // The newest step must survive the cut next to the notes.
  expect(cut).toContain('Note 11')
  const again = spelled((await request(of, { model: large })).messages).join('\n')
  expect(again).toContain('Note 3 ')
  const { rolloverWindows } = unwrap(await ChatReads.session(of))
  // The cut is kept for each model separately. Asking with the large model lifts it there, while
  // it stays in force for the small one.
  expect(rolloverWindows).toMatchObject({ quill: { lifted: false }, scroll: { lifted: true } })
})

test('a task uses its chat’s notes until it has its own, and cannot overwrite them', async () => {
  const { chatId, sessionId } = await newChat()
  const task = StoreId.newSessionId()
  const chats = await agentHandoffNotesPath(chatId, sessionId)
  writeFileSync(chats, 'The key is under the mat.')
  const own = await agentHandoffNotesPath(chatId, task)
  // Read before the task's own file exists, which is the case that falls back to the chat's notes.
  expect(await readHandoffNotes(chatId, task)).toBe('The key is under the mat.')
  writeFileSync(own, 'Three rooms are left.')
  expect(await readHandoffNotes(chatId, task)).toBe('Three rooms are left.')
  expect(await readHandoffNotes(chatId, sessionId)).toBe('The key is under the mat.')
  const { rules } = await sessionLayout({ chatId, sessionId: task })
  // The task may write its own file but not the chat's, although it can read the chat's notes as a
  // fallback.
  expect([own, chats].map((file) => reachOf(rules, file, 'write').level === 'allow')).toEqual([true, false])
})

test('thoughts that the provider can no longer read are left out from then on, but newer ones are not', async () => {
  const of = await newChat()
  // The thoughts must carry the model they are sent back to, because reasoning details from other
  // models are removed anyway and would hide what is tested here.
  const own = { finishedAt: new Date(), modelId: small.canonicalId, providerId: 'openrouter' }
  const thought = (sealed: string) => ({
    type: 'reasoning',
    state: 'done',
    text: 'Hm',
    providerMetadata: { openai: { reasoningEncryptedContent: sealed } },
  })
  // Lists the sealed thoughts that reach the request. When there are none, match returns null and
  // not an empty array.
  const asked = async () => JSON.stringify((await request(of)).messages).match(/sealed \w+/g)
  await write(of, 'user', [text('Hello')])
  await write(of, 'assistant', [thought('sealed before'), text('Hi')], own)
  await write(of, 'user', [text('And now?')])
  expect(await asked()).toEqual(['sealed before'])
  const responseBody = JSON.stringify({ error: { code: 'invalid_encrypted_content', message: 'It could not be verified.' } })
  // An empty reply with this error is how the refusal enters the history. Its position matters:
  // thoughts before it are dropped, and those written after it are sent again.
  await write(of, 'assistant', [], { ...own, error: { kind: 'api-call', message: 'No', statusCode: 400, responseBody } })
  expect(await asked()).toBeNull()
  await write(of, 'assistant', [thought('sealed since'), text('Here')], own)
  await write(of, 'user', [text('Good')])
  expect(await asked()).toEqual(['sealed since'])
})

test('a summary is requested only once, even if the cut that needs it cannot be saved at first', async () => {
  const of = await newChat()
  await write(of, 'user', [text('Read them all')])
  const large = { ...listedModel('scroll', { provider: 'openrouter' }), contextLength: 1_000_000 }
  for (let index = 0; index < 12; index++) await step(of, `Note ${index} ${'x'.repeat(20_000)}`, { model: large })
  const summarize = vi.fn<Summarize>(async () => ({ summary: 'All is read.', usage: { inputTokens: 9 } }))

  // Every attempt to save the cut fails until the mock is restored. The first request therefore
  // still contains the old notes, although the summary has already been made.
  const save = vi.spyOn(ChatWrites, 'rollover').mockResolvedValue({ ok: false, error: new Error('Full') as never })
  expect(spelled((await request(of, { summarize })).messages).join('\n')).toContain('Note 3 ')
  save.mockRestore()
  const cut = spelled((await request(of, { summarize })).messages).join('\n')
  expect(cut).toContain('All is read.')
  expect(cut).not.toContain('Note 3 ')
  // The second request has to reuse the summary from the failed attempt, since asking again would
  // cost another model call.
  expect(summarize).toHaveBeenCalledOnce()
  const { value } = (await ChatReads.transcript({ ...of, live: false })) as { value: SessionMessage[] }
  expect(value.flatMap(({ parts }) => parts.filter(({ type }) => type === 'data-contextRollover'))).toHaveLength(1)
})

test('long messages from the person do not fill a small context window again right after a cut', async () => {
  const of = await newChat()
  const summarize = vi.fn<Summarize>(async () => ({ summary: 'Much was pasted.', usage: {} }))
  for (let index = 0; index < 30; index++) {
    // Each text is about 1400 tokens, so 30 of them come to 42,000 and can't all be kept in a
    // window of 32,000. The newest one must still be in its request.
    await write(of, 'user', [text(`Text ${index} ${'of mine '.repeat(700)}`)])
    const messages = await step(of, 'Read it.', { summarize })
    expect(spelled(messages).join('\n')).toContain(`Text ${index} `)
    expect(tokensOf(messages)).toBeLessThan(WINDOW)
  }
  expect(summarize.mock.calls.length).toBeGreaterThan(1)
  // Between two and five summaries are accepted. If a cut kept too many of the long texts, the
  // window would fill up again at once and the count would rise with nearly every message.
  expect(summarize.mock.calls.length).toBeLessThan(6)
})

test('screen descriptions around many short messages do not fill a small context window forever', async () => {
  const of = await newChat()
  const summarize: Summarize = async () => ({ summary: 'Much was said.', usage: {} })
  for (let index = 0; index < 50; index++) {
    // The title alone is 3900 characters, nearly 1000 tokens, beside a message of two words. Fifty
    // of these come to about 49,000 tokens, so old screen descriptions can't all be kept.
    const viewing = { screen: 'home', tabs: [{ at: `https://example.com/${index}`, title: 'A long title '.repeat(300) }] }
    await write(of, 'user', [{ type: 'data-viewContext', data: viewing } as { type: string }, text(`Word ${index}.`)])
    const messages = await step(of, 'Read it.', { summarize })
    expect(tokensOf(messages)).toBeLessThan(WINDOW)
    expect(spelled(messages).join('\n')).toContain(`https://example.com/${index}`)
  }
  // The words of the very first message are still there after the cuts, unlike the bulk that
  // surrounded them.
  expect(spelled(await step(of, 'Read it.')).join('\n')).toContain('Word 0.')
})

test('a conversation that is much too long for a smaller model is summarised as far as it fits', async () => {
  const of = await newChat()
  const large = { ...listedModel('scroll', { provider: 'openrouter' }), contextLength: 1_000_000 }
  await write(of, 'user', [text('Read them all')])
  for (let index = 0; index < 150; index++) {
    const metadata = { finishedAt: new Date(), modelId: large.canonicalId, providerId: 'openrouter' }
    // The input is larger than the result here. The inputs alone come to about 187,000 tokens, so
    // clearing results could not make this fit. The replies also carry no usage, so there is no
    // measured size to go by.
    const written = { ...call(`Note ${index} ${'y'.repeat(2000)}`), input: { command: `cat <<EOF\n${'z'.repeat(5000)}` } }
    await write(of, 'assistant', [written], metadata)
  }
  const summarize = vi.fn<Summarize>(async () => ({ summary: 'Notes were read.', usage: {} }))
  expect(spelled((await request(of, { summarize })).messages).join('\n')).toContain('Notes were read.')
  const [[asked]] = summarize.mock.calls
  expect(tokensOf(asked)).toBeLessThan(WINDOW)
  // The first tool message must come after the first assistant message. Shortening the history at
  // the wrong place could leave a result at the start without the call it belongs to.
  expect(asked.findIndex(({ role }) => role === 'tool')).toBeGreaterThan(asked.findIndex(({ role }) => role === 'assistant'))
  // The newest step is part of what is summarised, so the material left out to make it fit has to
  // be older.
  expect(spelled(asked).join('\n')).toContain('Note 149 ')
})
