/*
 * Tests the account checks against a local issuer, which handles sign-ins, and a local provider,
 * which lists models and answers requests. The workspace server and the callback server start once
 * for all tests, while the issuer, the provider and the key directory are new for each. The tests
 * with real sign-ins queue the provider's answers, connect the account and compare the outcome,
 * and some also look at the default model. The Claude tests and the last table skip the sign-in
 * and hand their data straight to the functions.
 */
import { call } from '@orpc/server'
import type { ClaudeAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createActor } from 'xstate'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { start as startCallbackServer, stop as stopCallbackServer } from '../../platform/callback-server/callback-server.ts'
import { authCallbacks } from '../../platform/sign-in/callbacks.ts'
import { accountConnections } from '../configurations/account-configurations.ts'
import { getAIProviderConfigs } from '../configurations/configurations.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { getDefaultModelURI, setDefaultModelURI } from '../default-model-preference.ts'
import { diskModelCache } from '../model-lists/model-cache.ts'
import { createAIGatewayApp } from '../proxy/gateway-app.ts'
import { workspaceServerLogic } from '../server/workspace-server.ts'
import { readAccountCheckFailure } from './account-check.ts'
import { checkClaude, connectAccount, unspentModel } from './account-checks.ts'
import type { ClaudeUsageWindow } from '../claude/account/plan-usage.ts'
import { chatGPTAccountProviderConfigs, chatGPTAccountsStatus, chatGPTRegistrations } from './chatgpt/accounts.ts'
import { receiveChatGPTCallback } from './chatgpt/sign-in.ts'
import { grokAccountProviderConfigs } from './grok/accounts.ts'
import { startIssuer } from './issuer.fixture.ts'
import { accountCheck, chatgptAccount, grokAccount } from './procedures.ts'
import { credentialsRefused, refreshExpiredCredentials } from './start-accounts.ts'

const context = {} as ProcedureContext
let issuer: Awaited<ReturnType<typeof startIssuer>>
let provider: Provider
/**
 * Starts as a no-op so that `afterAll` can call it even if `beforeAll` fails before the actor
 * exists.
 */
let stopServer = () => {}

/**
 * The cast hides absent fields: code that begins to read another part of the config gets undefined
 * here, not a type error.
 */
const config = (machineDir: string) =>
  ({
    appVersion: '1.0.0',
    captureException: vi.fn<() => void>(),
    credentialsRefused,
    getAIProviderConfigs,
    modelCache: diskModelCache,
    refreshExpiredCredentials,
    userDataDir: machineDir,
    workspaceMachineDir: machineDir,
  }) as unknown as WorkspaceConfig

beforeAll(async () => {
  accountConnections['chatgpt-account'].from(chatGPTAccountProviderConfigs).give()
  accountConnections['grok-account'].from(grokAccountProviderConfigs).give()
  authCallbacks.chatgpt.from(receiveChatGPTCallback).give()
  // The port depends on the process id, so test processes that run side by side rarely want the
  // same one. Process 45000 starts at 20000 + 5000 = 25000, and the range ends at 39999.
  await startCallbackServer({ basePort: 20_000 + (process.pid % 20_000) })
  const reports: unknown[] = []
  const parentRef = { send: (report: unknown) => void reports.push(report) }
  const actor = createActor(workspaceServerLogic, {
    input: { aiGatewayApp: createAIGatewayApp(), parentRef, workspaceConfig: config('') },
  })
  actor.start()
  stopServer = () => actor.stop()
  // `parentRef` only collects what the actor reports. The first report ends the wait, whatever it
  // says, so that no test runs before the server has got that far.
  await vi.waitUntil(() => reports.length)
})
afterAll(() => {
  stopServer()
  stopCallbackServer()
})

beforeEach(async () => {
  issuer = await startIssuer()
  provider = await startProvider()
  // The provider's address is known only once it has started, so the issuer's setups are completed
  // here. ChatGPT and Grok both end up at the same provider.
  issuer.setup.resource = `${provider.address}/v1`
  issuer.grokSetup.apiBaseURL = `${provider.address}/v1`
  // A new key directory keeps the accounts and the default model of one test out of the next.
  // Tests that expect no default rely on this.
  setWorkspaceConfig(config(openKeysForTest().machineDir))
  // The model lists are answered by path, which leaves the answers that a test queues for the
  // requests to the models themselves.
  const lists = { '/v1/models': [{ slug: 'gpt-9-sol' }, { slug: 'gpt-9-terra' }], '/v1/language-models': [{ id: 'grok-9', created: 1 }] }
  for (const [path, models] of Object.entries(lists))
    provider.answerWhen((request) => request.path === path, { status: 200, body: { models } })
})
afterEach(async () => {
  await issuer.close()
  await provider.stop()
})

/**
 * Returns the input that `accountCheck.connect` takes. If the sign-in gives no account, the error
 * carries its whole result, so the failing test shows why.
 */
async function signIn() {
  const signedIn = await call(chatgptAccount.signIn, {}, { context })
  if (!('account' in signedIn)) throw new Error(JSON.stringify(signedIn))
  return { accountId: signedIn.account.id, provider: 'chatgpt' as const }
}

test('a working account gives new chats its usual model, after its expired token is replaced', async () => {
  const named = await signIn()
  const [account] = chatGPTRegistrations.all()
  // Dates the expiry back to 1970, so `checkChatGPT` has to refresh the token before it asks a
  // model. `account` keeps the old token for the comparison at the end.
  chatGPTRegistrations.saveUnlessReplaced({ next: { ...account, expiresAt: 0 }, spent: account })
  provider.answer('OK')
  expect(await call(accountCheck.connect, named, { context })).toEqual({
    modelName: 'GPT 9 Terra',
    outcome: { kind: 'ready', plan: 'plus' },
  })
  expect(getDefaultModelURI()).toContain('gpt-9-terra')
  const asked = await provider.request(0)
  // The two expectations belong together: the request carried the token that is now stored, and
  // that token isn't the one from the sign-in.
  expect(asked.headers.authorization).toBe(`Bearer ${chatGPTRegistrations.all()[0].accessToken}`)
  expect(asked.headers.authorization).not.toBe(`Bearer ${account.accessToken}`)
})

test('signing in again keeps the main model that the person chose, unless nothing serves it', async () => {
  provider.answerWhen(({ method }) => method === 'POST', 'OK')
  const connect = async () => (await call(accountCheck.connect, await signIn(), { context })).modelName
  expect(await connect()).toBe('GPT 9 Terra')
  const chosen = getDefaultModelURI()!.replace('gpt-9-terra', 'gpt-9-sol') as AIGatewayModelURI
  setDefaultModelURI(chosen)
  // The account is already known and its default still works, so `chooseDefaultModel` returns
  // nothing and the result has no `modelName`.
  expect(await connect()).toBeUndefined()
  expect(getDefaultModelURI()).toBe(chosen)
  // No connection has the id `removed`, so this default can't work. The account then sets its
  // usual model again, although it is already known.
  setDefaultModelURI(AIGatewayModelURI.Schema.parse('anthropic/opus?provider=anthropic&providerConfigId=removed'))
  expect(await connect()).toBe('GPT 9 Terra')
})

test('the browser returns to the app by itself, and an account that was signed out elsewhere is noticed at its first request', async () => {
  const pages: Promise<string>[] = []
  // Plays the browser: approves the page and follows the redirect to the app's callback server.
  // The fetch is stored rather than awaited, and its page is read after the sign-in is done.
  issuer.browse = (page) => {
    const back = new URLSearchParams(issuer.approve(page))
    pages.push(fetch(`${page.searchParams.get('redirect_uri')}?${back}`).then((answer) => answer.text()))
  }
  // Sends the model requests to the issuer too, where the test can change the answers midway.
  issuer.setup.resource = `${issuer.url}/v1`
  const named = await signIn()
  expect(await Promise.all(pages)).toEqual([expect.stringContaining('robin@example.com')])
  // The model list works until the first request to a model. From then on both refuse, and a 401
  // for the list is what `verifyAccount` takes as the end of a session.
  issuer.answer('/v1/responses', () => {
    issuer.answer('/v1/models', { status: 401 })
    return { status: 401, body: { error: { message: 'Session ended' } } }
  })
  expect(await connectAccount(named)).toEqual({ outcome: { kind: 'signed-out' } })
  // The stored state may change only after the check has returned, so it is polled.
  await vi.waitFor(() => expect(chatGPTAccountsStatus()).toMatchObject([{ state: 'signed-out' }]))
})

// Without an `accountId`, `checkGrok` takes the first Grok account. The plan in the outcome comes
// from that account's status, not from the model's answer.
test('Grok: the account is tested with its default model', async () => {
  const signedIn = await call(grokAccount.signIn, undefined, { context })
  expect(signedIn).toMatchObject({ outcome: 'signed-in' })
  provider.answer('OK')
  expect(await call(accountCheck.connect, { provider: 'grok' }, { context })).toEqual({
    modelName: 'Grok 9',
    outcome: { kind: 'ready', plan: 'SuperGrok Monthly' },
  })
})

// Each row holds the provider's status, its body and the outcome. 3600 seconds count from the
// current time, so that row only expects some string. The `plus` of the 403 row comes from the
// access token, and `withPlan` adds it to `ready` and `no-plan` alone, which is why the other rows
// have no plan.
test.each([
  [429, { error: { type: 'usage_limit_reached', resets_in_seconds: 3600 } }, { kind: 'out-of-usage', resetsAt: expect.any(String) }],
  [403, { error: { code: 'usage_not_included' } }, { kind: 'no-plan', plan: 'plus' }],
  [401, { error: { message: 'No' } }, { kind: 'signed-out' }],
  [400, { error: { message: 'Not like this' } }, { kind: 'failed', message: 'Not like this' }],
])('a refusal with %i uses the common message, and the default stays', async (status, body, outcome) => {
  const named = await signIn()
  provider.answer({ status, body })
  // `toEqual` with the outcome alone also proves that no `modelName` was returned: a default is
  // chosen only after `ready`.
  expect(await call(accountCheck.connect, named, { context })).toEqual({ outcome })
  expect(getDefaultModelURI()).toBeUndefined()
})

test('an account state that needs no request sends none', async () => {
  expect(await connectAccount({ provider: 'chatgpt' })).toEqual({ outcome: { kind: 'signed-out' } })
  // Without the plan's scope the account is stored, but its state is `plan-disabled`, which
  // `checkChatGPT` reports as `declined` before it reads any models.
  issuer.scopes = 'openid'
  const named = await call(chatgptAccount.signIn, {}, { context })
  expect(named).toMatchObject({ outcome: 'plan-off' })
  expect(await connectAccount({ provider: 'chatgpt' })).toEqual({ outcome: { kind: 'declined' } })
  issuer.answer('/xai/user', { body: { subscriptionTier: null } })
  await call(grokAccount.signIn, undefined, { context })
  expect(await connectAccount({ provider: 'grok' })).toEqual({ outcome: { kind: 'no-plan' } })
  // Covers all three checks above: each was decided from stored state before the provider was
  // asked for anything.
  expect(provider.requests).toEqual([])
})

test('a check ends with a newer one, with its caller, or when its time is up', async () => {
  const named = await signIn()
  const never = () => new Promise<string>(() => {})
  // One answer for each of the four checks below, in order. Only the second check gets a reply;
  // the others hang until something ends them.
  provider.answer(never, 'OK', never, never)
  const first = connectAccount(named)
  // Waits until the first request has arrived, so the second check interrupts it in flight.
  // `whileRunning` then aborts the first, as both are for the same provider.
  await provider.request(0)
  expect(await Promise.all([first, connectAccount(named)])).toMatchObject([
    { outcome: { kind: 'canceled' } },
    { outcome: { kind: 'ready' } },
  ])
  const caller = new AbortController()
  const left = connectAccount(named, caller.signal)
  // Index 2 is the third request, after the one that hung and the one that was answered.
  await provider.request(2)
  caller.abort()
  expect(await left).toEqual({ outcome: { kind: 'canceled' } })
  // Nothing aborts this check, so its own limit of 300 ms ends it. `connectAccount` tests for an
  // abort first, which keeps `timed-out` apart from `canceled`.
  expect(await connectAccount({ ...named, timeoutMs: 300 })).toEqual({ outcome: { kind: 'timed-out' } })
})

/**
 * Without a `family`, a window applies to the whole account, and it counts as spent from 100
 * upwards.
 */
const spent = (used: number, resetsAt?: string): ClaudeUsageWindow => ({ label: 'Weekly', used, resetsAt })
// In `spent twice` the latest time among the spent windows wins, since the plan is usable only
// when all of them are renewed. The window at 120 has no time to offer, and the one at 99 isn't
// spent, so its date in 2027 is ignored. The two `failed` rows get past the usage test, because
// neither one family's spent allowance nor unknown usage settles the matter, and they fail further
// on.
test.each<{ name: string; status: ClaudeAccountStatus; usage?: ClaudeUsageWindow[]; kind: object }>([
  { name: 'not installed', status: { kind: 'not-installed', canInstall: true }, kind: { kind: 'signed-out' } },
  { name: 'signed in with a key', status: { kind: 'not-a-plan' }, kind: { kind: 'no-plan' } },
  { name: 'spent without a time', status: { kind: 'signed-in' }, usage: [spent(100)], kind: { kind: 'out-of-usage' } },
  {
    name: 'spent twice',
    status: { kind: 'signed-in' },
    usage: [
      spent(100, '2026-01-02T00:00:00.000Z'),
      spent(120),
      spent(100, '2026-01-01T00:00:00.000Z'),
      spent(99, '2027-01-01T00:00:00.000Z'),
    ],
    kind: { kind: 'out-of-usage', resetsAt: '2026-01-02T00:00:00.000Z' },
  },
  {
    name: 'with only one family’s allowance spent',
    status: { kind: 'signed-in' },
    usage: [{ ...spent(100), family: 'Opus' }],
    kind: { kind: 'failed', message: expect.any(String) },
  },
  { name: 'with its usage unknown', status: { kind: 'signed-in' }, kind: { kind: 'failed', message: expect.any(String) } },
])('Claude: $name', async ({ kind, status, usage }) => {
  const claude = { id: 'claude', type: 'claude-account', apiKey: '', cacheIdentifier: 'claude' } as AIProviderConfig
  // `give` returns the function that undoes it, so the connection is gone when the test ends.
  onTestFinished(accountConnections['claude-account'].from(() => [claude]).give())
  // A row without `usage` rejects, which `checkClaude` treats like an empty list of windows.
  const reads = { status: async () => status, usage: async () => usage ?? Promise.reject(new Error('Unknown')) }
  expect(await checkClaude(new AbortController().signal, reads)).toEqual(kind)
})

test('a Claude model whose own allowance is spent is not the one that is asked, if there is another', () => {
  const [opus, sonnet] = ['Claude Opus 5', 'Claude Sonnet 5'].map((name) => ({ ...listedModel(name), name }))
  // The family is searched for in the model's name without regard to case, so `Opus` rules out
  // `Claude Opus 5`. If that leaves no model, the choice falls back to the full list and the
  // provider decides.
  const choose = unspentModel([{ ...spent(100), family: 'Opus' }])
  expect(choose([opus, sonnet])).toBe(sonnet)
  expect(choose([opus])).toBe(opus)
})

/**
 * Builds an error with the fields that the classifier reads. A string body is kept as it is, so a
 * row can hold text that isn't JSON.
 */
const refused = (body: unknown, statusCode = 429) =>
  Object.assign(new Error('Refused'), { responseBody: typeof body === 'string' ? body : JSON.stringify(body), statusCode })
// The first three rows show what becomes of `resets_at`: epoch seconds are converted, a string is
// passed on, and a number beyond the range of dates is dropped while the state stays. The 403 row
// shows that a refused permission isn't taken for a lost sign-in, and the last that a thrown value
// needn't be an Error.
test.each([
  [
    refused({ error: { code: 'usage_limit_reached', resets_at: 1767225600 } }),
    { state: 'out-of-usage', resetsAt: '2026-01-01T00:00:00.000Z' },
  ],
  [refused({ error: { code: 'usage_limit_reached', resets_at: 'tomorrow' } }), { state: 'out-of-usage', resetsAt: 'tomorrow' }],
  [refused({ error: { code: 'usage_limit_reached', resets_at: 1e300 } }), { state: 'out-of-usage' }],
  [refused({ error: { code: 'plan_not_eligible' } }), { state: 'not-eligible' }],
  [refused('<html>', 401), { state: 'signed-out' }],
  [refused({ error: { type: 'permission_error' } }, 403), { state: 'unknown', message: 'Refused' }],
  ['odd', { state: 'unknown', message: 'odd' }],
])('a failed check says what the person can do: %#', (error, check) => expect(readAccountCheckFailure(error)).toEqual(check))
