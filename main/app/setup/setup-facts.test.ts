/*
 * Checks the facts on which setup and the launch depend: whether an account gives usable AI,
 * whether a test build used the workspace, and what a change of version means. Account checks are
 * passed in as functions, so a test decides their outcome and when they end. The chat tests write
 * real session logs to a temporary folder, and the version tests are tables of cases.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { ConnectOutcome } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { logFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { APP_VERSION } from '../launch/build.ts'
import { checkRecentVersionBump, launchOutcome } from '../start/version-change.ts'
import { createSetupAccountAnswers } from './account-answers.ts'
import { hasChatOfTestBuild, isTestBuild, workspaceHasChats } from './test-builds.ts'

const account = (type: 'chatgpt-account' | 'claude-account' | 'openai', id: string = type) => ({ id: id as AIProviderConfigId, type })

test('an account counts until a check finds that its plan cannot be used, and keys always count', async () => {
  const outcomes: Record<string, ConnectOutcome> = {
    one: { kind: 'no-plan' },
    two: { kind: 'failed', message: '' },
    claude: { kind: 'signed-out' },
  }
  const asked: string[] = []
  const answers = createSetupAccountAnswers({
    // Claude's check comes without an account id, so the default records it as `claude` and not as
    // `claude-account`.
    check: async (provider, id = provider) => (asked.push(id), outcomes[id]),
    onChange() {},
  })
  const [one, two, claude] = [account('chatgpt-account', 'one'), account('chatgpt-account', 'two'), account('claude-account')]
  expect([answers.hasUsableAI([]), answers.hasUsableAI([one])]).toEqual([false, true])
  await answers.checkAll([one, two, claude, account('openai')])
  const usable = [[one], [two], [claude], [one, claude], [one, account('openai')]].map((configs) => answers.hasUsableAI(configs))
  // In order: no plan, a failed check, signed out, two unusable accounts together, and an unusable
  // one beside a key. A failure proves nothing about the plan, so `two` still counts.
  expect(usable).toEqual([false, true, false, false, true])
  // The failed check isn't remembered.
  await answers.checkAll([one, two, claude])
  // The first round skips the key. The second asks only about `two`, because the outcomes of the
  // others are kept.
  expect(asked).toEqual(['one', 'two', 'claude', 'two'])
})

test('the check after a sign-in takes precedence over one from the launch that ends later', async () => {
  const late = Promise.withResolvers<ConnectOutcome>()
  const answers = createSetupAccountAnswers({ check: () => late.promise, onChange() {} })
  const configs = [account('claude-account')]
  const checked = answers.checkAll(configs)
  // A canceled sign-in says nothing about the plan, and must not keep the outcome after it from
  // counting.
  answers.noteCheck({ configs, outcome: { kind: 'canceled' }, provider: 'claude' })
  answers.noteCheck({ configs, outcome: { kind: 'no-plan' }, provider: 'claude' })
  // The launch's check ends last and says `ready`. If it replaced the newer outcome, the account
  // would count as usable.
  late.resolve({ kind: 'ready' })
  await checked
  expect(answers.hasUsableAI(configs)).toBe(false)
})

test('a version shows whether it was a test build', () => {
  const versions = [
    '1.9.3',
    '2.0.0-rc.1',
    '2.3.0-beta.2',
    '2.0.0-alpha',
    '2.0.0',
    '2.3.0-rc.1',
    '3.0.0-beta.1',
    '2.0.1-alpha',
    '2.1.0-beta',
    '2.0',
    'x',
  ]
  // The first four are below 2 or a prerelease of 2.0.0 itself. `2.0.1-alpha` and `2.1.0-beta`
  // fail because later versions need `beta.` with the dot, and `2.0` and `x` don't parse.
  expect(versions.filter(isTestBuild)).toEqual(versions.slice(0, 4))
})

test('a workspace was used by a test build if that created a chat in it', () => {
  const chats = mkdtempSync(path.join(tmpdir(), 'chats-'))
  onTestFinished(() => rmSync(chats, { recursive: true }))
  expect([workspaceHasChats(chats), hasChatOfTestBuild(chats), workspaceHasChats(path.join(chats, 'none'))]).toEqual([false, false, false])
  const write = (chat: string, app: string, parent?: string) => {
    const [device, id] = [newDeviceId(), StoreId.newSessionId()]
    const at = new Date().toISOString()
    // `parent` is left out unless given, because only a session without one tells which build
    // created the chat.
    const header = { t: 'session', at, seq: 1, format: 1, app, chat, createdAt: at, device, id, ...(parent && { parent }) }
    mkdirSync(path.join(chats, chat), { recursive: true })
    writeFileSync(path.join(chats, chat, logFileName(id, device)), `${JSON.stringify(header)}\nmore`)
  }
  write('2026-10-14-plans-x1', '2.4.0')
  // This session has a parent, so its 1.0.0 is passed over and the chat counts as created by
  // 2.4.0.
  write('2026-10-14-plans-x1', '1.0.0', StoreId.newSessionId())
  // When run from source, the version is below every release's.
  write('2026-10-12-first-x0', APP_VERSION)
  expect([workspaceHasChats(chats), hasChatOfTestBuild(chats)]).toEqual([true, false])
  write('2026-10-13-older-x2', '2.0.0-rc.1')
  expect(hasChatOfTestBuild(chats)).toBe(true)
})

// The columns are the running version, the one launched before and the one whose installation was
// requested. Any newer version counts as asked for, even 2.5.0 when 3.0.0 was requested. `beta.11`
// is newer than `beta.2`, so numbers aren't compared as text.
test.each([
  ['2.0.0', '1.0.0', '2.0.0', { kind: 'updated', asked: true, from: '1.0.0' }],
  ['2.5.0', '2.0.0', '3.0.0', { kind: 'updated', asked: true, from: '2.0.0' }],
  ['1.0.0', '1.0.0', '2.0.0', { kind: 'install-failed', to: '2.0.0' }],
  ['2.0.0', '2.0.0-beta.11', undefined, { kind: 'updated', asked: false, from: '2.0.0-beta.11' }],
  ['2.0.0-beta.11', '2.0.0-beta.2', undefined, { kind: 'updated', asked: false, from: '2.0.0-beta.2' }],
  ['1.0.0', '2.0.0', undefined, { kind: 'none' }],
  ['1.0.0', 'nightly', 'x', { kind: 'none' }],
])('launching %s after %s, with %s requested', (current, previous, requested, outcome) => {
  expect(launchOutcome({ current, previous, ...(requested !== undefined && { requested }) })).toEqual(outcome)
})

// Only going from a prerelease to a release greets, even though 2.0.0 is lower than 2.0.1-beta.1.
test.each([
  ['2.0.1-beta.1', '2.0.0', 1],
  ['2.0.0', '2.0.0', 0],
  ['2.0.1-beta.2', '2.0.1-beta.1', 0],
])('from %s to %s, people who tested the app are welcomed %s times', (lastLaunchedVersion, version, times) => {
  const greetTesters = vi.fn<() => void>()
  const change = vi.fn<() => void>()
  checkRecentVersionBump({ greetTesters, isReleased: true, state: { all: () => ({ lastLaunchedVersion }), change }, version })
  expect(greetTesters).toHaveBeenCalledTimes(times)
  // The version is stored and the request cleared in each case, whether or not anyone was greeted.
  expect(change).toHaveBeenCalledWith({ installRequested: undefined, lastLaunchedVersion: version })
})
