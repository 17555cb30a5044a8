/*
 * Checks which failed turns are held until the computer is online again, which then run once more,
 * and which are given up. Every test starts offline, with a test provider and a running
 * `retryHeldUpTurns`, kept in the shared `turns`, `isOffline` and `stop`. `become` changes the
 * connection, `fail` records a failed turn without running one, and `reopen` replaces `turns` and
 * `stop` as a restart would.
 */
import { cpSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { MessageError } from '@tesselwick/workspace/lib/session-message/message.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startProvider, type Provider, type Reply } from '../../../tests/provider/start-provider.ts'
import { publisher } from '../../base/publisher.ts'
import { openTurns, userMessage, type TurnsOptions } from '../session/turns.fixture.ts'
import { forgetHeldUpTurn, heldUpTurnOf, isComputerOffline, retryHeldUpTurns } from './held-up-turns.ts'

const LOST: MessageError = { kind: 'api-call', classification: 'transient', message: 'fetch failed', shouldRetry: true }

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
let isOffline: boolean
let stop: () => void
/**
 * Keeps the new stop function, so `afterEach` and `reopen` end the follower that was started last.
 */
const start = ({ workspaceConfig }: Pick<typeof turns.actor, 'workspaceConfig'> = turns.actor) =>
  (stop = retryHeldUpTurns({ workspaceConfig, workspaceRef: turns.actor }))
beforeEach(async () => {
  isOffline = true
  const takeBack = isComputerOffline.from(() => isOffline).give()
  turns = await openTurns(await startProvider())
  start()
  return async () => {
    takeBack()
    await turns.close()
  }
})
afterEach(() => stop())

const become = (status: 'offline' | 'online') => {
  // Must change before the event goes out, because the follower asks for the state when it hears
  // the event.
  isOffline = status === 'offline'
  publisher.publish('network.status.updated', null)
}
const heldUp = () => heldUpTurnOf(turns.chatId)?.state

/** Closes the app and opens it again. If it died, it finds what was on the disk just before. */
async function reopen(options: TurnsOptions, hasDied = false) {
  const { chatId, deviceId, provider, sessionId } = turns
  const root = hasDied ? `${turns.root}-found` : turns.root
  // Copied before `stop` and `close`, so nothing that they write gets into the copy.
  if (hasDied) cpSync(turns.root, root, { recursive: true })
  stop()
  await turns.actor.close()
  turns = await openTurns(provider, { again: { deviceId, of: { chatId, sessionId }, root }, ...options })
  // The test's provider counts as one elsewhere.
  start({ workspaceConfig: { ...turns.actor.workspaceConfig, getAIProviderConfigs: () => [] } })
}

/** Records a turn that failed, as if it had just ended. */
async function fail(error: MessageError, connection = 'far away') {
  const { chatId, model, sessionId } = turns
  unwrap(await ChatWrites.saveMessageWithParts(userMessage(turns, 'Hello'), chatId))
  const now = new Date()
  // `isUnanswered` looks this id up among the provider configs. An id without a config counts as a
  // server elsewhere, so a missing connection can explain the failure.
  const aiGatewayModel = { uri: model.uri, params: { provider: 'openai-compatible', providerConfigId: connection } }
  const metadata = { aiGatewayModel, createdAt: now, error, finishedAt: now, sessionId }
  unwrap(await ChatWrites.saveMessageWithParts({ id: StoreId.newMessageId(), role: 'assistant', metadata, parts: [] }, chatId))
  // Comes after both saves, because the follower answers it by reading the last message of the
  // session.
  publisher.publish('session.done', { id: chatId, sessionId })
  await wait(50)
}

test('a turn that failed without a connection runs again once, even after a restart', async () => {
  await fail(LOST)
  expect(heldUp()).toBe('offline')
  // Stopping drops the follower's store and its list of retried turns, so the state after `start`
  // can only come from what was saved.
  stop()
  start()
  expect(heldUp()).toBe('offline')
  turns.provider.answer('Hi')
  become('online')
  // Already true here, because `runAgain` marks the turn before it first waits for anything.
  expect(heldUp()).toBe('trying-again')
  await vi.waitFor(async () => expect(textForMessage((await turns.transcript()).at(-1)!)).toBe('Hi'))
  await turns.rest()
  // A second loss of the connection must start nothing, since the turn was forgotten before it ran
  // again.
  become('offline')
  become('online')
  await wait(50)
  expect(turns.actor.sessionsOf(turns.chatId)).toEqual([])
  expect(heldUp()).toBeUndefined()
})

/**
 * A part that never arrives keeps a reply open, so its turn is still under way when the app
 * closes.
 */
const endless = new Promise<never>(() => {})
test.each<[string, string, Reply]>([
  ['is sent once there is one', 'before the first word', { parts: [endless] }],
  ['is sent once there is one', 'between two attempts', { parts: [''], stream: { dropAt: 0 } }],
  ['waits for the person', 'in the middle of the reply', { parts: ['Let me see. ', endless] }],
])('a message without a connection %s if the app was closed or died %s', async (then, _, reply) => {
  const isSent = then.startsWith('is sent')
  for (const hasDied of [false, true]) {
    // With a minute between attempts, a turn whose stream was dropped is still waiting for its
    // next attempt when the app closes.
    await reopen({ limits: { baseLLMRetryDelayMs: 60_000 } })
    turns.provider.forget()
    // 'Hi' is left for a second request, so a transcript that ends with it shows that the turn ran
    // again.
    turns.provider.answer(reply, 'Hi')
    await turns.say('Hello')
    await turns.provider.request(0)
    // The words of an unfinished reply are kept every two seconds.
    await wait(isSent ? 500 : 2500)
    await reopen({}, hasDied)
    become('online')
    await wait(500)
    await turns.rest()
    expect(textForMessage((await turns.transcript()).at(-1)!) === 'Hi').toBe(isSent)
    become('offline')
  }
})

test('a server that was only out of reach is tried again if the computer turns out to be offline', async () => {
  isOffline = false
  await fail(LOST)
  // The turn is kept, but with `wasOffline` false, which `heldUpTurnOf` doesn't report.
  expect(heldUp()).toBeUndefined()
  become('offline')
  expect(heldUp()).toBe('offline')
})

test.each<[string, () => Promise<unknown> | void]>([
  ['the person leaves it', () => forgetHeldUpTurn(turns.chatId)],
  ['the chat is archived', () => ChatWrites.setting(turns.chatId, turns.sessionId, { field: 'archived', value: true })],
  [
    'half an hour has passed',
    () => {
      // 31 minutes is past the limit of 30, so the look that `become` sets off drops the turn. It
      // must stay dropped after the clock is back.
      const later = Date.now() + 31 * 60_000
      const clock = vi.spyOn(Date, 'now').mockReturnValue(later)
      become('offline')
      clock.mockRestore()
    },
  ],
])('a turn does not run again once %s', async (_, end) => {
  await fail(LOST)
  await end()
  await wait(50)
  expect(heldUp()).toBeUndefined()
  become('online')
  await wait(50)
  expect(turns.actor.sessionsOf(turns.chatId)).toEqual([])
})

test.each<[string, MessageError, string | undefined]>([
  ['a server on this computer', LOST, 'tests'],
  ['an answer of the provider', { ...LOST, statusCode: 503 }, undefined],
])('the failure of %s has nothing to do with the connection', async (_, error, connection) => {
  // Without a connection given, `fail` uses its default, so only the status code sets the second
  // case apart from a failure that is held up.
  await fail(error, connection)
  expect(heldUp()).toBeUndefined()
})
