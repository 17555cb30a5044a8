/*
 * Follows connections from the procedures that save them, through their model lists, to chats that
 * pass the workspace server, with a scripted provider in place of the internet. One server runs
 * for the whole file, while each test gets a new provider and a new folder for its keys. The
 * stubbed `fetch` leads requests for other hosts to that provider, which records them for the
 * checks. Captured errors and log entries pile up over the whole file, so a key that leaks in one
 * test also fails later searches.
 */
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { setTimeout as wait } from 'node:timers/promises'
import { call } from '@orpc/server'
import { AIProviderConfigIdSchema, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { classifyProviderError } from '@tesselwick/ai-gateway/lib/provider-failure/classify-provider-error.ts'
import { streamText, tool } from 'ai'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createActor } from 'xstate'
import { z } from 'zod'
import { startProvider, type Provider, type RawAnswer } from '../../tests/provider/start-provider.ts'
import { addLogTransport } from '../base/logger.ts'
import type { ProcedureContext } from '../base/procedures.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import type { Catalog } from './catalog.ts'
import type { AccountKind } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { accountConnections } from './configurations/account-configurations.ts'
import { getAIProviderConfigs } from './configurations/configurations.ts'
import { createMemoryProtector, giveKeyProtector, openKeysForTest } from '../base/keys/key-protector.fixture.ts'
import { aiSDKForProviderConfig } from './clients/client-maker.ts'
import { fetchAISDKModel } from './fetch-model.ts'
import { fetchModelsForProvider } from './model-lists/fetch-models.ts'
import { diskModelCache } from './model-lists/model-cache.ts'
import { gateway, providerConfig } from './procedures.ts'
import { KINDS, type Kind } from './provider-kinds.fixture.ts'
import { createAIGatewayApp } from './proxy/gateway-app.ts'
import { getWorkspaceServerURL } from './server/server-url.ts'
import { workspaceServerLogic } from './server/workspace-server.ts'

/**
 * The procedures called here get no real context: one that began to read a field of it would find
 * undefined.
 */
const context = {} as ProcedureContext
const captured: unknown[] = []
const captureException = (error: unknown) => void captured.push(error)
const logged: unknown[] = []
let provider: Provider
/**
 * Does nothing until the server has started, so that the cleanup can run even if the setup failed
 * before that.
 */
let stopServer = () => {}

beforeAll(async () => {
  // `silly` is the most detailed level, so that even the finest log entries are searched for keys.
  addLogTransport({ name: 'test', level: 'silly', write: ({ data }) => void logged.push(...data) })
  const reports: unknown[] = []
  // The server gets the function and not a list, because connections are only added after it has
  // started.
  const workspaceConfig = { appVersion: '1.0.0', captureException, getAIProviderConfigs } as unknown as WorkspaceConfig
  // Takes the place of the parent actor and keeps what the server logic sends to it.
  const parentRef = { send: (report: unknown) => void reports.push(report) }
  const actor = createActor(workspaceServerLogic, { input: { aiGatewayApp: createAIGatewayApp(), parentRef, workspaceConfig } })
  actor.start()
  stopServer = () => actor.stop()
  // Tests may only begin once the server has sent something. Any report ends the wait, whatever it
  // says.
  await vi.waitUntil(() => reports.length)
})
// The arrow function looks up `stopServer` at the end. Passing the variable itself would register
// the empty function from above.
afterAll(() => stopServer())

/**
 * Both folders are the same, so a search through `machineDir` covers the files of either.
 */
const openWorkspace = (folder: string) => setWorkspaceConfig({ userDataDir: folder, workspaceMachineDir: folder } as WorkspaceConfig)
let machineDir: string
/**
 * Read at each request, so a test can go offline between two steps.
 */
let isOffline = false
beforeEach(async () => {
  provider = await startProvider()
  machineDir = openKeysForTest().machineDir
  openWorkspace(machineDir)
  // The scripted provider answers for the whole internet. The first part of the path is the requested host.
  const real = globalThis.fetch
  // `real` was taken before this line, or the stub would call itself.
  vi.stubGlobal('fetch', async (input: string | URL | Request, init?: RequestInit) => {
    const url = new URL(input instanceof Request ? input.url : input)
    if (isOffline) throw new TypeError('fetch failed', { cause: new Error(`getaddrinfo ENOTFOUND ${url.host}`) })
    // It only speaks the formats that providers share.
    if (/^\/api\/(?:ps|show|v0)\b/.test(url.pathname)) return new Response(null, { status: 404 })
    return real(url.hostname === '127.0.0.1' ? input : `${provider.address}/${url.host}${url.pathname}${url.search}`, init)
  })
})
afterEach(async () => {
  // Without this, the next test would take the old stub for the real `fetch` and wrap it again.
  vi.unstubAllGlobals()
  await provider.stop()
})

/**
 * The quotes and the umlaut have to survive being JSON inside JSON, as some formats send the input
 * as a string.
 */
const CALL = { tool: 'shell', input: { command: 'ls "ü"' }, id: 'call_a' }
/**
 * An event is one `data:` line and ends with an empty line: `{ a: 1 }` becomes `data: {"a":1}` and
 * two line breaks.
 */
const events = (...list: object[]): RawAnswer => ({
  status: 200,
  headers: { 'content-type': 'text/event-stream' },
  body: list.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''),
})
/** The reply in the formats that the scripted provider doesn't support. */
const REPLIES: Partial<Record<Kind['type'], RawAnswer>> = {
  google: events({
    candidates: [
      {
        content: { role: 'model', parts: [{ text: 'Größe' }, { functionCall: { name: CALL.tool, args: CALL.input } }] },
        finishReason: 'STOP',
      },
    ],
    usageMetadata: { promptTokenCount: 10, candidatesTokenCount: 5, totalTokenCount: 15 },
  }),
  vercel: events(
    { type: 'text-start', id: '1' },
    { type: 'text-delta', id: '1', delta: 'Größe' },
    { type: 'text-end', id: '1' },
    { type: 'tool-call', toolCallId: CALL.id, toolName: CALL.tool, input: JSON.stringify(CALL.input) },
    { type: 'finish', finishReason: { unified: 'tool-calls' }, usage: { inputTokens: { total: 10 }, outputTokens: { total: 5 } } },
  ),
}

/**
 * Saves a connection the way a form does, with the provider's check, and returns it as read back
 * from the files. Sign-ins can't be added like that, so theirs is put in directly, and the
 * provider isn't asked.
 */
async function connect({ auth, baseURL, isAccount, type }: Kind, key: string): Promise<AIProviderConfig> {
  const apiKey = auth.length ? key : 'NOT_NEEDED'
  if (!isAccount) {
    await call(providerConfig.add, { config: { type, apiKey, baseURL } }, { context })
    // The next launch opens the files again.
    openWorkspace(path.join(machineDir, 'another'))
    // The result isn't needed. The call is there to read once while the other folder is set,
    // between the two switches.
    getAIProviderConfigs()
    openWorkspace(machineDir)
    // Takes the first saved connection, so in a test this has to run before others are added.
    return getAIProviderConfigs()[0]
  }
  const config = { id: AIProviderConfigIdSchema.parse(type), type, apiKey, baseURL, cacheIdentifier: type }
  // `give` returns the function that takes the account away again. It's kept for the end of the
  // test, or later tests would find the account among their connections.
  onTestEnd.push(accountConnections[type as AccountKind].from(() => [config]).give())
  return config
}
const onTestEnd: (() => void)[] = []
// `splice(0)` empties the list while handing out its functions, so each runs only once.
afterEach(() => onTestEnd.splice(0).forEach((end) => end()))

/** Everything in a value that could be shown or written, including hidden fields of errors. */
const everything = (value: unknown, seen = new Set<unknown>()): string => {
  // Stops at objects it has already visited, since errors can refer to each other in a circle.
  if (typeof value !== 'object' || value === null || seen.has(value)) return String(value)
  seen.add(value)
  // The entries of `Headers` aren't properties, so the walk below would miss them.
  if (value instanceof Headers) return JSON.stringify([...value])
  // Unlike `JSON.stringify`, this includes symbols and properties that aren't enumerable, such as
  // the `message`, `stack` and `cause` of an error.
  return Reflect.ownKeys(value)
    .map((name) => everything(Reflect.get(value, name), seen))
    .join('\n')
}

// `filter(Boolean)` drops a missing `as`, so the names are `openai` and `openai at an address with
// its version`.
test.each(KINDS.map((kind) => ({ name: [kind.type, kind.as].filter(Boolean).join(' '), kind })))(
  '$name: the key is checked and encrypted, its models are listed offline, and they answer with a tool call',
  async ({ name, kind }) => {
    // Each row has its own key, but all begin with `sk-secret`, so the last check also finds the
    // key of another row.
    const key = `sk-secret-${name.replaceAll(' ', '-')}`
    // Puts the lost scheme back. The recorded path begins with a slash and the host, so `https:/`
    // and `/api.openai.com/v1/models` make the full address.
    const asked = () => provider.requests.map((request) => `${kind.chat.slice(0, kind.chat.indexOf('://'))}:/${request.path}`)
    provider.models = [kind.model]
    provider.answerWhen(({ path: at }) => at.endsWith('/credits'), { status: 200, body: { data: { total_credits: 5, total_usage: 1 } } })
    provider.answerWhen(({ path: at }) => at.endsWith('/key'), { status: 200, body: { data: { limit_remaining: null } } })
    provider.answerWhen(({ path: at }) => at.endsWith('/usage'), { status: 200, body: {} })
    // Only for GET, so that the chat, which is a POST, still gets the reply set below.
    if (kind.answer) provider.answerWhen(({ method }) => method === 'GET', { status: 200, body: kind.answer })

    const config = await connect(kind, key)
    // Adding with a form must have asked the provider, while a sign-in hasn't sent anything yet.
    expect(provider.requests.length > 0).toBe(!kind.isAccount)
    // The search is recursive and so includes the folder `another`, which `connect` opens inside
    // this one.
    const files = readdirSync(machineDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
    expect(files.map((file) => readFileSync(path.join(file.parentPath, file.name), 'utf8')).join('\n')).not.toContain(key)

    const lists = { captureException, modelCache: diskModelCache }
    const listed = await fetchModelsForProvider(config, lists)
    if (!listed.ok) throw listed.error
    // `toMatchObject` also compares the length of arrays, so exactly one model may be listed.
    expect(listed.value).toMatchObject([{ providerId: kind.model, params: { provider: kind.type, providerConfigId: config.id } }])
    expect(asked()).toContain(kind.list)
    // Use another key, so that no cached answer is used.
    isOffline = true
    // Each `fetch` fails now, so an equal result has to come from what was kept before, and must
    // be found although the key differs.
    expect(await fetchModelsForProvider({ ...config, apiKey: `${config.apiKey}-again` }, lists)).toEqual(listed)
    isOffline = false

    provider.answer(REPLIES[kind.type] ?? { parts: ['Größe', CALL] })
    // Goes the way of a real chat: the model is found by its listed address among the current
    // connections, and requested through the workspace server.
    const model = await fetchAISDKModel({
      ...lists,
      configs: getAIProviderConfigs(),
      modelURI: listed.value[0].uri,
      workspaceServerURL: getWorkspaceServerURL(),
    })
    if (!model.ok) throw model.error
    const tools = { shell: tool({ inputSchema: z.object({ command: z.string() }) }) }
    // The tool has no `execute`, so the reply ends with the call instead of running it. Without
    // retries, a failure shows at once and doesn't use up another scripted answer.
    const reply = streamText({ model: model.value, prompt: 'Hello', tools, maxRetries: 0 })
    expect([(await reply.text).trim(), await reply.finishReason]).toEqual(['Größe', 'tool-calls'])
    expect(await reply.toolCalls).toMatchObject([{ toolName: CALL.tool, input: CALL.input }])

    // The chat must be the last request, at exactly this address.
    expect(asked().at(-1)).toBe(kind.chat)
    // For unknown models, one adapter would only request short replies.
    expect(provider.requests.at(-1)?.body.max_tokens ?? Infinity).toBeGreaterThan(30_000)
    for (const { headers } of provider.requests) {
      // Checks each request, including the one for the list: the key has to be in all headers of
      // `auth` and in no others. For local servers, `auth` is empty and so must this be.
      const withKey = Object.keys(headers).filter((header) => String(headers[header]).includes(key))
      expect(withKey.toSorted()).toEqual(kind.auth)
      expect(JSON.stringify(headers)).not.toContain('tesselwick-internal')
    }
    const windowSees = [await call(providerConfig.list, undefined, { context }), captured, logged]
    expect(everything(windowSees)).not.toContain('sk-secret')
  },
)

// Uses the client directly, without a model list, to see what becomes of the stream on its way
// through the server.
test.each(['openai', 'anthropic', 'groq'] as const)(
  '%s: a reply in tiny pieces arrives completely, and a broken one can be retried',
  async (type) => {
    const kind = KINDS.find((one) => one.type === type)
    if (!kind) throw new Error(type)
    provider.models = [kind.model]
    const config = await connect(kind, 'sk-secret-streams')
    const model = (await aiSDKForProviderConfig(config, getWorkspaceServerURL()))(kind.model)
    // These characters take two, three and four bytes in UTF-8, so a cut between bytes can fall
    // inside one. Decoding each piece by itself would damage them.
    const text = 'Größe: 3 €. 🌍'
    // Answers are used in order: the first is for `whole`, the second for `broken`.
    provider.answer(
      { parts: [text], stream: { cutEvery: 5 } },
      { parts: [text, 'More. '.repeat(50)], stream: { dropAt: 3000, pauseMs: 2 } },
    )

    const whole = streamText({ model, prompt: 'Hello', maxRetries: 0 })
    expect([(await whole.text).trim(), await whole.finishReason]).toEqual([text, 'stop'])

    const broken = streamText({ model, prompt: 'Hello', maxRetries: 0, onError: () => {} })
    // Kept outside `read`, so that the text from before the break is still there after the error.
    let received = ''
    const read = async () => {
      for await (const part of broken.textStream) received += part
    }
    const error: unknown = await read().catch((thrown: unknown) => thrown)
    expect(received).toContain('Größe')
    expect(classifyProviderError(error).kind).toBe('transient')
    expect(everything([error, captured, logged])).not.toContain('sk-secret')
  },
)

test.each(['openai', 'anthropic', 'openai-compatible', 'vercel'] as const)(
  '%s: a reply is complete once its provider says so, even if the connection stays open',
  async (type) => {
    const kind = KINDS.find((one) => one.type === type)
    if (!kind) throw new Error(type)
    const config = await connect(kind, 'sk-secret-open')
    const model = (await aiSDKForProviderConfig(config, getWorkspaceServerURL()))(kind.model)
    const raw = REPLIES[type]
    // A raw answer has `staysOpen` as its own field, while a reply made of parts has it under
    // `stream`. Of these types, only `vercel` has a raw one.
    provider.answer(raw ? { ...raw, staysOpen: true } : { parts: ['Größe', CALL], stream: { staysOpen: true } })
    const reply = streamText({ model, prompt: 'Hello', maxRetries: 0 })
    expect([(await reply.text).trim(), await reply.finishReason]).toEqual(['Größe', 'tool-calls'])
    // With chat completions, the usage comes in a chunk after the finish reason. Ending the reply
    // at the finish reason would lose it.
    expect((await reply.usage).outputTokens).toBeGreaterThan(0)
    // The connection to the provider is closed too.
    expect(await provider.requests.findLast(({ method }) => method === 'POST')?.ended).toBe('left')
  },
)

test.each(['openai', 'anthropic', 'groq', 'google'] as const)('%s: half a character is never sent, wherever it is', async (type) => {
  const kind = KINDS.find((one) => one.type === type)
  if (!kind) throw new Error(type)
  const config = await connect(kind, 'sk-secret-half')
  const model = (await aiSDKForProviderConfig(config, getWorkspaceServerURL()))(kind.model)
  // The first half of a surrogate pair, as left behind when a text is cut inside an emoji. It has
  // no valid form in UTF-8.
  const half = (name: string) => `${name} \ud83d`
  provider.answer(REPLIES[type] ?? 'Fine')
  // The call and its result share these, so that the result belongs to a call in the conversation.
  const ids = { toolCallId: 'call_a', toolName: 'shell' }
  const reply = streamText({
    model,
    instructions: half('system'),
    messages: [
      { role: 'user', content: half('person') },
      { role: 'assistant', content: [{ type: 'tool-call', ...ids, input: { command: half('input') } }] },
      { role: 'tool', content: [{ type: 'tool-result', ...ids, output: { type: 'text', value: half('output') } }] },
    ],
    tools: { shell: tool({ description: half('tool'), inputSchema: z.object({ command: z.string() }) }) },
    maxRetries: 0,
  })
  await reply.text
  // The model list is requested at the same time.
  const sent = provider.requests.findLast(({ method }) => method === 'POST')?.text ?? ''
  // `JSON.stringify` writes a lone half as an escape, so this looks for a backslash followed by
  // `ud83d` in the body that was sent.
  expect(sent).not.toMatch(/\\ud83d/)
  // The half is replaced and not dropped, once in each of the five places: instructions, message,
  // tool input, tool output and tool description.
  expect(sent.match(/(?:system|person|input|output|tool) \ufffd/g)).toHaveLength(5)
})

test('a refused key is reported without the key, and only saved if the person insists', async () => {
  provider.answerWhen(({ method }) => method === 'GET', { status: 401, body: { error: 'bad key' } })
  const config = { type: 'openai', apiKey: 'sk-secret-wrong' } as const
  const add = (skipValidation: boolean) => call(providerConfig.add, { config, skipValidation }, { context })
  // The error becomes a value here. If adding succeeded, this would be the new id and the next
  // check would fail.
  const refusal: unknown = await add(false).catch((error: unknown) => error)
  expect(refusal).toMatchObject({
    code: 'UNAUTHORIZED',
    defined: true,
    data: { field: 'apiKey' },
    message: expect.stringMatching(/^Couldn’t check the OpenAI API key. OpenAI doesn’t accept/),
  })
  expect(everything(refusal)).not.toContain('sk-secret')
  expect(await call(providerConfig.list, undefined, { context })).toEqual([])
  // The provider still refuses the key. Only `skipValidation` makes the difference.
  await add(true)
  const [{ id }] = await call(providerConfig.list, undefined, { context })
  await expect(call(providerConfig.verify, { id }, { context })).rejects.toMatchObject({ code: 'UNAUTHORIZED' })
  // `fetchCredits` turns down types other than `openrouter` before it asks anyone, so this doesn't
  // depend on the refused key.
  await expect(call(providerConfig.credits, { id }, { context })).rejects.toMatchObject({ code: 'GATEWAY_FETCH_ERROR' })

  const update = (change: object) => call(providerConfig.update, { id, change, skipValidation: true }, { context })
  // Refused even with `skipValidation`: otherwise a saved key could be sent to a new address by a
  // window that doesn't know it.
  await expect(update({ baseURL: 'https://evil.test' })).rejects.toMatchObject({
    message: 'Enter the key again to use it at another address.',
  })
  // With the key in the same change, the address is accepted. The name is saved without the spaces
  // around it.
  await update({ apiKey: 'sk-secret-new', baseURL: 'https://proxy.test', displayName: ' Work ' })
  expect(getAIProviderConfigs()).toMatchObject([{ apiKey: 'sk-secret-new', baseURL: 'https://proxy.test', displayName: 'Work' }])
  await call(providerConfig.remove, { id }, { context })
  // `update` reports a removed connection as `BAD_REQUEST`, whereas `verify` and `credits` use
  // `NOT_FOUND` with the same message.
  await expect(update({ displayName: 'Home' })).rejects.toMatchObject({ code: 'BAD_REQUEST', message: 'This provider was removed.' })
})

test.each(['openai', 'anthropic', 'groq', 'opencode-zen'] as const)('%s: a key that its provider quotes reaches no chat', async (type) => {
  const kind = KINDS.find((one) => one.type === type)
  if (!kind) throw new Error(type)
  const config = await connect(kind, 'sk-secret-quoted')
  provider.answer({ status: 401, body: { error: { message: 'Kein Schlüssel: sk-secret-quoted' } } })
  const model = (await aiSDKForProviderConfig(config, getWorkspaceServerURL()))(kind.model)
  const failures: unknown[] = []
  const reply = streamText({ model, prompt: 'Hello', maxRetries: 0, onError: ({ error }) => void failures.push(error) })
  await reply.consumeStream()
  expect(everything([failures, captured, logged])).not.toContain('sk-secret')
  // Shows that the provider's message did arrive, with only the key masked. The check before would
  // also pass if nothing had been reported.
  expect(everything(failures)).toContain('Kein Schlüssel: ***')
})

test('a server that does not support usage reports answers without them, and any other refusal is reported', async () => {
  const kind = KINDS.find(({ type }) => type === 'openai-compatible')
  if (!kind) throw new Error('No such kind')
  const config = await connect(kind, 'sk-secret-usage')
  const refusal = (message: string) => ({ status: 422, body: { error: { message } } })
  // The first question uses up two answers: a refusal that names `stream_options`, then `Fine` for
  // the repeated request. The second gets `Too odd`. Both refusals have status 422, so only the
  // message tells them apart.
  provider.answer(refusal('Extra inputs are not permitted: stream_options'), 'Fine', refusal('Too odd'))
  const failures: unknown[] = []
  const ask = async () => {
    const model = (await aiSDKForProviderConfig(config, getWorkspaceServerURL()))(kind.model)
    return streamText({ model, prompt: 'Hello', maxRetries: 0, onError: ({ error }) => void failures.push(error) })
  }
  expect(await (await ask()).text).toBe('Fine')
  // As `maxRetries` is 0, the repetition isn't from the AI SDK, and it has to leave out the
  // refused field.
  expect(provider.requests.at(-1)?.body.stream_options).toBeUndefined()
  await (await ask()).consumeStream()
  // Exactly one failure: the refusal that was worked around never reaches the chat.
  expect(failures).toMatchObject([{ message: 'Too odd', statusCode: 422 }])
})

test.each(['openai', 'anthropic', 'vercel'] as const)('%s: a key that does not fit into a request is never quoted', async (type) => {
  // Neither fits into a header: one contains a line break, the other a Cyrillic letter, whose code
  // 1072 is above the limit of 255.
  for (const apiKey of ['sk-secret\n-broken', 'sk-secret-\u0430']) {
    // `sk-secret` has 9 characters, so the name is only what follows, and doesn't itself trip the
    // search below.
    const config = { type, apiKey, displayName: apiKey.slice(9) }
    const refusal: unknown = await call(providerConfig.add, { config }, { context }).catch((error: unknown) => error)
    expect(refusal).toMatchObject({ code: 'UNAUTHORIZED' })
    await call(providerConfig.add, { config, skipValidation: true }, { context })
    // The second round finds two connections, and the new one is last.
    const saved = getAIProviderConfigs().at(-1)
    if (!saved) throw new Error('Nothing was saved')
    const listed = await fetchModelsForProvider(saved, { captureException, modelCache: diskModelCache })
    const model = (await aiSDKForProviderConfig(saved, getWorkspaceServerURL()))('gpt-6')
    const reply = streamText({ model, prompt: 'Hello', maxRetries: 0, onError: () => {} })
    // `reply.text` is only promised to have `then`, so it's wrapped to get `catch`.
    const failure: unknown = await Promise.resolve(reply.text).catch((error: unknown) => error)
    expect(everything([refusal, listed, failure, captured, logged])).not.toContain('sk-secret')
  }
  // The refusals above came about without asking the provider even once.
  expect(provider.requests).toEqual([])
})

test('at the start, known models are there although one server is silent, and keys do not seem lost while the keyring is slow', async () => {
  provider.models = ['gpt-6']
  const config = await connect(KINDS[1], 'sk-secret-a')
  // Fills the cache on disk, from which `gpt-6` has to come later.
  await fetchModelsForProvider(config, { captureException, modelCache: diskModelCache })
  // Stays open until the end of the test, so the server seems to be thinking forever.
  const silent = Promise.withResolvers<RawAnswer>()
  provider.answerWhen(
    ({ path: at }) => at.includes('nas'),
    () => silent.promise,
  )
  // Saved without the check, which would wait for the silent server.
  const nas = { type: 'openai-compatible', apiKey: 'sk-secret-b', baseURL: 'http://nas/v1', displayName: 'NAS' } as const
  await call(providerConfig.add, { config: nas, skipValidation: true }, { context })

  const answer = wait(50)
  const keyring = Object.assign(createMemoryProtector(), { isLocked: true, answered: () => answer })
  giveKeyProtector(keyring)
  openWorkspace(path.join(machineDir, 'another'))
  getAIProviderConfigs()
  openWorkspace(machineDir)
  // Whatever starts waiting for the same promise after this line continues when `isLocked` is
  // already false.
  void answer.then(() => (keyring.isLocked = false))
  const leaving = new AbortController()
  const options = { context, signal: leaving.signal }
  const [connections, catalogs] = await Promise.all([
    call(providerConfig.live.list, undefined, options),
    call(gateway.models.live.list, undefined, options),
  ])
  // If the catalog did wait for the silent server, this would let it go on after three seconds
  // with an error, so that the check for no errors fails instead of the test hanging.
  const late = setTimeout(() => silent.resolve({ status: 500 }), 3_000)
  const [seen, listed] = await Promise.all([connections.next(), catalogs.next()])
  clearTimeout(late)
  expect(listed.value?.errors).toEqual([])
  // The first list already has both connections, so a window never sees an empty one while the
  // keyring is slow.
  expect(seen.value).toHaveLength(2)
  expect(listed.value?.models.map(({ canonicalId }) => canonicalId)).toEqual(['gpt-6'])
  leaving.abort()
  // Lets the open request finish before the provider is stopped.
  silent.resolve({ status: 500 })
})

test('a window gets the models at once, and again whenever a connection is added or removed', async () => {
  provider.models = ['gpt-6']
  const leaving = new AbortController()
  const openAI = KINDS[1]
  await connect(openAI, 'sk-secret-a')
  const catalogs = await call(gateway.models.live.list, undefined, { context, signal: leaving.signal })
  /** Waits for the next catalog with these models and errors. */
  const until = async (names: string[], errors: unknown[]) => {
    // Only counts the errors, because `isDeepStrictEqual` doesn't understand matchers such as
    // `expect.any`. Their content is compared after the loop.
    const isMeant = ({ errors: failed, models }: Catalog) =>
      isDeepStrictEqual([models.map(({ providerName }) => providerName), failed.length], [names, errors.length])
    let { value } = await catalogs.next()
    // Skips catalogs from in between. If the stream ends early, `value` is undefined and the check
    // below fails.
    while (value && !isMeant(value)) value = (await catalogs.next()).value
    expect(value?.errors).toEqual(errors)
  }
  await until(['OpenAI'], [])
  // Has to be set before the connection is added, as that makes the catalog ask this server.
  provider.answerWhen(({ path: at }) => at.includes('shelf'), { status: 500 })
  const config = { type: 'openai-compatible', apiKey: 'sk-secret-b', baseURL: 'http://shelf/v1', displayName: 'NAS' } as const
  await call(providerConfig.add, { config, skipValidation: true }, { context })
  const failed = {
    config: { displayName: 'NAS', id: expect.any(String), type: config.type },
    message: 'Failed to fetch models for NAS',
    why: expect.stringContaining('is having problems'),
  }
  // One failing server doesn't take away the models of another.
  await until(['OpenAI'], [failed])
  const [{ id }] = await call(providerConfig.list, undefined, { context })
  await call(providerConfig.setEnabled, { id, enabled: false }, { context })
  // The first saved connection is OpenAI, so turning it off removes its models, while the error of
  // the other stays.
  await until([], [failed])
  leaving.abort()
  // Leaving ends the stream normally, without throwing.
  expect(await catalogs.next()).toMatchObject({ done: true })
})
