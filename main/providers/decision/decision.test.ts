/*
 * Runs the asking of decision models against an HTTP server on this computer, which stands in for
 * the workspace server and answers from a queue that the tests fill. Request paths and mocked
 * activity entries show who was asked and how it ended. The pause after a failure is module state
 * that outlasts a test, so later tests first move the fake clock past it.
 */
import { mkdtempSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { call } from '@orpc/server'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { accountConnections } from '../configurations/account-configurations.ts'
import { giveKeyProtector } from '../../base/keys/key-protector.fixture.ts'
import { setConnectionEnabled } from '../configurations/provider-configs-store.ts'
import { forgetWorkspaceServerPort, setWorkspaceServerPort } from '../server/server-url.ts'
import { askDecisionModel, decisionModelAvailable } from './ask-decision-model.ts'
import { decision } from './procedures.ts'

const rows: { status: string }[] = []
// Vitest hoists this above the imports. That works because `rows` is read only when an entry is
// recorded, by which time it exists.
vi.mock('@tesselwick/workspace/lib/activity/requests/record-activity.ts', () => ({
  recordActivity: (_: unknown, entry: { status: string }) => rows.push(entry),
}))

const config = (type: 'openrouter' | 'tesselwick' | 'openai') => ({ id: type, type }) as unknown as AIProviderConfig
/**
 * The kind that is asked first comes last here, so the order seen in the tests can't stem from
 * this list.
 */
const both = [config('tesselwick'), config('openai'), config('openrouter')]
const body = { state: { search: 'tax' }, questions: { a: { type: 'noul', instructions: 'Is it?' } } } as const
const good = { answers: { a: { noul: 0.9 } }, model: 'served', usage: { input_tokens: 7 } }
/** The responses to the next requests, in order. */
let answers: [status: number, body: unknown][]
let asked: string[]

const server = createServer((request, response) => {
  asked.push(request.url?.split('/')[2] ?? '')
  const [status, answer] = answers.shift() ?? [500, 'x'.repeat(1000)]
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(answer))
})
beforeEach(async () => {
  // Only the clocks are fake, so that real requests to the server still run their course.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  rows.length = 0
  asked = []
  await new Promise<void>((listening) => void server.listen(0, '127.0.0.1', listening))
  setWorkspaceServerPort((server.address() as AddressInfo).port)
})
afterEach(() => {
  vi.useRealTimers()
  forgetWorkspaceServerPort((server.address() as AddressInfo).port)
  server.closeAllConnections()
  server.close()
})
const ask = (signal?: AbortSignal) => askDecisionModel({ activity: { purpose: 'test' }, body, configs: both, signal })

test('if a provider fails, the next one is asked, and an unknown model is replaced by another', async () => {
  // The 503 ends the attempts with `openrouter` after its first model. The 404 further down moves
  // on to its second model instead.
  answers = [
    [503, 'busy'],
    [200, good],
  ]
  expect(await ask()).toMatchObject({ provider: 'tesselwick', response: good })
  expect(asked).toEqual(['openrouter', 'tesselwick'])
  expect(rows.map(({ status }) => status)).toEqual(['failed', 'finished'])
  answers = [
    [404, 'unknown'],
    [200, good],
  ]
  expect((await ask())?.provider).toBe('openrouter')
})

test('if all have failed, nobody is asked for a minute, unless the question was the problem', async () => {
  // Three refusals are needed: two for the models of `openrouter`, one for that of `tesselwick`. A
  // 400 blames the question, so no pause begins.
  answers = [
    [400, 'what?'],
    [400, 'what?'],
    [400, 'what?'],
  ]
  await expect(ask()).rejects.toThrow('No provider answered:')
  expect(decisionModelAvailable(both)).toBe(true)
  answers = []
  const error = await ask().catch((thrown: Error) => thrown)
  // Two failures are joined, each quoting only the first 300 of over 1,000 characters.
  expect((error as Error).message.length).toBeLessThan(900)
  expect(decisionModelAvailable(both)).toBe(false)
  expect(await ask()).toBeUndefined()
  // The date goes back a day, yet 60,001 ms are enough to end the pause of 60,000, because
  // `performance.now()` measures it.
  vi.setSystemTime(Date.now() - 86_400_000)
  vi.advanceTimersByTime(60_001)
  expect(decisionModelAvailable(both)).toBe(true)
  expect(decisionModelAvailable([config('openai')])).toBe(false)
})

test('a canceled call does not wait for the next provider', async () => {
  vi.advanceTimersByTime(600_000)
  answers = []
  // The signal is aborted beforehand, so `fetch` rejects without sending anything, and the
  // rethrown error keeps `tesselwick` from being tried.
  await expect(ask(AbortSignal.abort())).rejects.toThrow('abort')
  expect([asked, rows.map(({ status }) => status)]).toEqual([[], ['stopped']])
})

test('a connection that is switched off is not asked', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'decision-'))
  setWorkspaceConfig({ userDataDir: folder, workspaceMachineDir: folder } as WorkspaceConfig)
  giveKeyProtector()
  const platform = config('tesselwick')
  onTestFinished(accountConnections.tesselwick.from(() => [platform]).give())
  vi.advanceTimersByTime(1_200_000)
  const isAvailable = () => call(decision.available, undefined, { context: {} as ProcedureContext })
  expect(await isAvailable()).toBe(true)
  // Neither store contains this connection, so its id goes into the encrypted store's list, which
  // relies on the key protector given above.
  setConnectionEnabled(platform.id, false)
  expect(await isAvailable()).toBe(false)
})
